let lane: string | null = null;

/** The road that the connection took, such as "member-v3". */
export function setConnectionLane(value: string): void {
  lane = value;
}

export function getConnectionLane(): string | null {
  return lane;
}
