export { recordComponentCrash } from './component';
export { installErrorHandlers } from './handlers';
export { isRecoverableFetchResponseRangeError } from './recoverable';
