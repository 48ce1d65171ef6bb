import { provideEngine } from '@/utils/tunnel/engine';
import { vedo } from '.';

/** Hands the engine session to the services. Called once, when the root layout loads. */
export function joinEngine(): void {
  provideEngine(() => vedo);
}
