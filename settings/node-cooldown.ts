/** Fewest denials in one minute that keep members off a node for a while. */
export const MEMBER_NODE_COOLDOWN_DENIED_FLOOR = 5;
