export { CommercePage } from './CommercePage';
export { CommerceRoute } from './CommerceRoute';
export { FactRow } from './FactRow';
export { LoadingState, StateCard } from './PageState';
export { PlanIcon } from './PlanIcon';
export { Price } from './Price';
export { openSupportChat, PurchaseNotice } from './PurchaseNotice';
