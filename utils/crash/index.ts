export { recordComponentCrash } from './component';
export { installErrorHandlers } from './handlers';
export { checkAndLogLastCrash, clearCrashInfo, getLastCrashInfo } from './last-crash';
export { isRecoverableFetchResponseRangeError } from './recoverable';
