/** Every grant that changed how long the member's plan lasts. */
export { historyCard, type HistoryCard } from './card';
export { createHistoryFlow, type HistoryState } from './flow';
