/** How surely a lookup of the auth domain was seen leaving the tunnel, weakest first. */
const STRENGTHS = ['none', 'candidate', 'strong', 'strong_wrongowner'] as const;
type EscapeStrength = (typeof STRENGTHS)[number];

export interface A1EscapeSessionMax {
  escapeWorst: EscapeStrength | 'unobserved';
  ipClassWorst: string;
  observedCount: number;
}

const UNOBSERVED: A1EscapeSessionMax = { escapeWorst: 'unobserved', ipClassWorst: 'unobserved', observedCount: 0 };

let worst = UNOBSERVED;

const rank = (strength: A1EscapeSessionMax['escapeWorst']) => (strength === 'unobserved' ? -1 : STRENGTHS.indexOf(strength));

/** Keeps the strongest observation of the session, the newer one of two equals. */
export function recordA1EscapeObservation(strength: EscapeStrength, ipClass: string): void {
  const observedCount = worst.observedCount + 1;
  const isWorst = rank(strength) >= rank(worst.escapeWorst);
  worst = isWorst ? { escapeWorst: strength, ipClassWorst: ipClass, observedCount } : { ...worst, observedCount };
}

export function getA1EscapeSessionMax(): A1EscapeSessionMax {
  return { ...worst };
}

export function resetA1EscapeSessionMax(): void {
  worst = UNOBSERVED;
}
