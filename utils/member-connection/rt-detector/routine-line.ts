const COLOUR = '(?:\\u001b\\[[\\d;]*m)?';
const LEVEL = `(?:LogEntry\\{Level:\\d,Message:)?${COLOUR}(?:INFO|DEBUG)${COLOUR}\\[(\\d+)\\]`;
const CONNECTION_ID = `\\[${COLOUR}(\\d+)${COLOUR} [\\d.]+m?s\\]`;
const WHO = 'inbound/tun\\[tun-in\\]: inbound|outbound/([\\w-]+)\\[([\\w-]+)\\]: outbound';

/**
 * The two lines that the engine writes for every connection, read in one look: they are nearly all that the
 * detector gets on a good day, and none is a finding. Anything unusual makes a line not fit.
 * Groups: the uptime, the connection's number, and for a dial the protocol and the outbound's tag.
 */
export const ROUTINE_LINE = new RegExp(`^${LEVEL} ${CONNECTION_ID} (?:${WHO}) (?:packet )?connection to [^ ]+$`);
