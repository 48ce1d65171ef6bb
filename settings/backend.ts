/** Brand id of a build whose native part names none. */
export const BUILT_IN_BRAND_ID = 'veltrane';

/** How long one request of the JSON client may take, unless its path or its caller says otherwise. */
export const API_DEFAULT_TIMEOUT_MS = 15_000;
/**
 * The same for a renewal of the tokens. The backend spends the refresh token when the request arrives, so one that is cut
 * off may cost the sign-in. Nobody waits this long: callers go on, and the new tokens are stored when they come.
 */
export const TOKEN_REFRESH_TIMEOUT_MS = 30_000;
/** The same for the requests that the app's start waits for. */
export const API_BOOTSTRAP_GET_TIMEOUT_MS = 8_000;
/** The same for telemetry, which may be lost. */
export const API_TELEMETRY_TIMEOUT_MS = 2_500;

/** After a change, the backend's other answers may be as old as this. */
export const ANSWER_LAG_MS = 60_000;
