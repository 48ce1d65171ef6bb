/** A public service that sends as many bytes as it is asked for. */
export const SPEED_TEST_HOST = 'speed.cloudflare.com';
