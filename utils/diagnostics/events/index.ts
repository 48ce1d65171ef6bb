export { announceYoutubeStillBroken } from './announce';
export {
  emitDiagnosticEvent,
  subscribeDiagnosticEvent,
  type DiagnosticEvent,
  type DiagnosticEventPayload,
} from './diagnostic-event-bus';
