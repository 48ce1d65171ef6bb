export { KEY_WORDS, type RedactionMode } from './keys';
export { isStagedErrorCode } from './staged-error-code';
export { REDACT_CHUNK_CHARS, redactInChunks, redactLogText, redactLongLogText } from './text';
export { redactLogValue } from './value';
