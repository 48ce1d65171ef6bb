/** For what is under way and will end by itself. */
export const transit = { fill: '#0e8c9a', glow: '#5cc6d0', ink: '#0b6270', ground: '#f4fcfc', border: '#a9dde2' };

/** For what takes no taps yet. */
export const notReady = { fill: '#6d7c86', ink: '#55636d', ground: '#e9eef0', border: '#cfd8dd' };

export const exhaustedGrey = '#65737d';

export const glowColors = { calm: undefined, passing: transit.glow, trouble: '#f0a63c', out: '#a7b4bf' };
