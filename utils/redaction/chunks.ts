export const REDACT_CHUNK_CHARS = 1_000_000;

function endOfChunk(text: string, from: number, chunk: number): number {
  if (text.length - from <= chunk) return text.length;
  const within = text.lastIndexOf('\n', from + chunk - 1);
  const newline = within >= from ? within : text.indexOf('\n', from + chunk);
  return newline < 0 ? text.length : newline + 1;
}

/** Whole lines, about `chunk` characters at a time; a longer line stays whole. */
export function* lineChunks(text: string, chunk: number): Generator<string> {
  for (let from = 0; from < text.length; ) {
    const to = endOfChunk(text, from, chunk);
    yield text.slice(from, to);
    from = to;
  }
}

/** Redacts a long text in pieces that end at line ends, which no rule looks across. */
export function redactInChunks(text: string, redact: (piece: string) => string, chunk = REDACT_CHUNK_CHARS): string {
  return text.length <= chunk ? redact(text) : Array.from(lineChunks(text, chunk), redact).join('');
}
