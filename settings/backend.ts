/** Brand id of a build whose native part names none. */
export const BUILT_IN_BRAND_ID = 'veltrane';

/** How long one request of the JSON client may take, unless its path or its caller says otherwise. */
export const API_DEFAULT_TIMEOUT_MS = 15_000;
