import type { PlayedService } from '@/tests/fixtures/played-service';

/** He reads that he keeps the server that he had. */
const REFUSALS = /仍在原节点|已达上限|版本过旧/;

/** Follows which server the member picked last, until he is told that he doesn't get it. Null leaves it to the app. */
export function followPick(nodes: PlayedService['state']['nodes'], runningNodeName: () => string | undefined) {
  let picked: number | null = null;
  /** What the running tunnel was opened with. */
  let kept: number | null = null;
  /** The tunnel has been closed since, which may fail: the pick is for the next connect. */
  let isForLater = false;

  const running = () => nodes.list.find(({ displayName }) => displayName === runningNodeName())?.nodeId ?? null;

  return {
    pick(nodeId: number | null): void {
      if (picked === null || picked === running()) kept = picked;
      picked = nodeId;
      isForLater = false;
    },
    beginConnect(): void {
      kept = picked;
      isForLater = false;
    },
    beginStop: () => void (isForLater = true),
    hearToast(text: string): void {
      if (REFUSALS.test(text) && picked !== running()) picked = kept;
    },
    /** The node turns him away. */
    noteDenial(nodeId: number): void {
      if (picked === nodeId) picked = null;
      if (kept === nodeId) kept = null;
    },
    forget: () => void (picked = kept = null),
    /** Says so when the tunnel runs on another one. That of a protocol test, which may outlive it, has no name. */
    ignored(): string | null {
      const runs = running();
      if (picked === null || runs === null || picked === runs || isForLater) return null;
      return `${picked} was picked, and ${runs} runs`;
    },
  };
}
