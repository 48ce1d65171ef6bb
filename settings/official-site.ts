/** The official web site, unless a published list names one that is reachable. */
export const OFFICIAL_SITE_ORIGIN = 'https://www.veltrane.test';
