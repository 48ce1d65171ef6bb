export { announceYoutubeStillBroken } from './announce';
export { emitDiagnosticEvent, subscribeDiagnosticEvent, type DiagnosticEventPayload } from './diagnostic-event-bus';
