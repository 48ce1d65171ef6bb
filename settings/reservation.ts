/** The service's community chat. */
export const RESERVATION_URL = 'https://chat.veltrane.test/community';
