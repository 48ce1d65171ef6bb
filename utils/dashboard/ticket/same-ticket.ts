/** Ends that lie so close together are taken for those of one ticket. */
const SAME_TICKET_SLACK_MS = 5_000;

/** Whether a ticket ends no later than the one before, give or take. Of an unknown end nobody can say. */
export const endsNoLater = (expiresAt: number | null, previous: number | null): boolean =>
  expiresAt !== null && previous !== null && expiresAt - previous <= SAME_TICKET_SLACK_MS;

export const endsTogether = (expiresAt: number | null, previous: number | null): boolean =>
  endsNoLater(expiresAt, previous) && endsNoLater(previous, expiresAt);
