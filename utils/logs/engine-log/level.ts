/** The engine's own numbering: the lower, the graver. */
const LEVELS: Readonly<Record<string, number>> = { panic: 0, fatal: 1, error: 2, warn: 3, info: 4, debug: 5, trace: 6 };

export const WARN_LEVEL = 3;
export const INFO_LEVEL = 4;

const NAMES = Object.keys(LEVELS).join('|');
const BRACKETED = new RegExp(`\\[(${NAMES})\\]`);
const BARE = new RegExp(`(?:^|\\s)(${NAMES})(?=\\[\\d+\\]|\\s)`);
const COLOURS = /\u001b?\[[\d;]+m|\u001b\[m/g;

interface EngineLogLine {
  level: number;
  message: string;
}

export function withoutColours(text: string): string {
  return text.replace(COLOURS, '');
}

/** The level that a line in lower case and without colours names, if any. */
export function levelOf(text: string): number | null {
  const name = (BRACKETED.exec(text) ?? BARE.exec(text))?.[1];
  return name === undefined ? null : (LEVELS[name] ?? null);
}

/** Level and text of a line of the engine's own log, or null when it names no level. */
export function parseSingboxStderrLine(line: string): EngineLogLine | null {
  const message = withoutColours(line);
  const level = levelOf(message.toLowerCase());
  return level === null ? null : { level, message };
}
