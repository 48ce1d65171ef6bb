import { createQueue } from '@/platform/in-order';

let credentialGeneration = 0;
let credentialOpSeq = 0;
const credentialOpChain = createQueue();

/** Quick sign-in is being switched on or off: whatever was meant for the credential before gives way. */
export function beginGeneration(): void {
  credentialGeneration += 1;
}

/** Returns a check of whether quick sign-in has been switched on or off since now. */
export function watchGeneration(): () => boolean {
  const generation = credentialGeneration;
  return () => credentialGeneration !== generation;
}

/** Runs a write of the credential after those queued before. A later write supersedes it, and so does a new generation. */
export function queueCredentialWrite(write: (isSuperseded: () => boolean) => Promise<void>): Promise<void> {
  const hasMoved = watchGeneration();
  const seq = ++credentialOpSeq;
  return credentialOpChain(() => write(() => hasMoved() || seq !== credentialOpSeq));
}
