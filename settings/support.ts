/** Customer support's chat account, as members read it, and the link that opens it. */
export const SUPPORT_TG_HANDLE = '@veltrane_support';
export const SUPPORT_TG_URL = 'https://chat.veltrane.test/support';
