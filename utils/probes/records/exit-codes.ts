/** The numbers by which reports tell how a transfer ended; they are curl's. */
export const EXIT_CODES = {
  complete: 0,
  other: 1,
  dns: 6,
  connection: 7,
  httpError: 22,
  timeout: 28,
  tls: 35,
  receive: 56,
};
