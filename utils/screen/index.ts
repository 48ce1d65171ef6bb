export { isDialogOpen, noteOpenDialog } from './dialogs';
export type { Destination, ScreenFlow, ScreenGround, ScreenRouter } from './flow';
export { createStore, during, type Store } from './store';
export { oneWayOut } from './way-out';
