export { REDACT_CHUNK_CHARS, redactInChunks } from './chunks';
export type { RedactionMode } from './keys';
export { isStagedErrorCode } from './staged-error-code';
export { redactLogText } from './text';
export { redactLogValue } from './value';
