import { systemClock, type Clock, type Timer } from '@/utils/common/clock';
import { readTunnelAlive } from '@/utils/tunnel/alive';
import { vedo } from '@/utils/tunnel/engine';
import { fetchPublicIPSnapshot } from './snapshot';

/** Shown while no address is known. */
export const NO_PUBLIC_IP = '--';
const RETRIES = 2;
const RETRY_MS = 3_000;
/** A fresh tunnel gets so long before it is asked. */
const SETTLE_MS = 5_000;
const TUNNEL_THERE = ['connecting', 'connected', 'started', 'disconnecting'];

/** The screen may show no tunnel while one runs, as that of the protocol test does. An unknown state is none. */
const isTunnelThere = async (): Promise<boolean> =>
  (await readTunnelAlive())?.isRunning ?? TUNNEL_THERE.includes(await vedo().getStatus());

export interface PublicIpState {
  ip: string;
  isLoading: boolean;
  /** The last load gave up. */
  error: boolean;
}

/** Keeps the address that a screen shows, from one tunnel to the next. */
export class PublicIpReading {
  private state: PublicIpState = { ip: NO_PUBLIC_IP, isLoading: true, error: false };
  private connected: boolean | null = null;
  private timer: Timer | null = null;
  /** Moves when a load is no longer wanted, whose answer may still come. */
  private load = 0;

  constructor(
    private readonly onChange: (state: PublicIpState) => void,
    private readonly clock: Clock = systemClock,
  ) {}

  readonly getState = (): PublicIpState => this.state;

  /** Takes notice of the tunnel. What was learned without it does not count as its address. */
  follow(connected: boolean): void {
    const isFresh = connected && this.connected === false;
    if (this.connected === connected) return;
    this.stop();
    this.connected = connected;
    if (isFresh) {
      this.change({ isLoading: true });
      this.after(SETTLE_MS, this.refetch);
    } else {
      this.refetch();
    }
  }

  readonly refetch = (): void => void this.run(0);

  /** A single try. */
  readonly refetchOnce = (): void => void this.run(RETRIES);

  /** The tunnel has a new exit, whose address a `refetch` will ask for. What the old one told no longer counts. */
  readonly forget = (): void => {
    this.cancelTimer();
    this.load += 1;
    this.change({ isLoading: true, error: false });
  };

  /** Drops what is under way; the next `follow` begins anew. */
  stop(): void {
    this.connected = null;
    this.cancelTimer();
    this.load += 1;
  }

  private async run(retry: number): Promise<void> {
    const load = ++this.load;
    this.change({ isLoading: true, error: false });
    const isConnected = this.connected === true;
    const isHidden = !isConnected && (await isTunnelThere());
    if (load !== this.load) return;
    // The answer would be the address of that tunnel's exit, shown as the phone's own.
    if (isHidden) return this.after(RETRY_MS, () => void this.run(retry));
    const ip = await fetchPublicIPSnapshot(isConnected);
    if (load !== this.load) return;
    if (ip !== null) this.change({ ip, isLoading: false });
    else if (retry < RETRIES) this.after(RETRY_MS, () => void this.run(retry + 1));
    else this.change({ ip: NO_PUBLIC_IP, error: true, isLoading: false });
  }

  private change(change: Partial<PublicIpState>): void {
    this.state = { ...this.state, ...change };
    this.onChange(this.state);
  }

  private after(delayMs: number, work: () => void): void {
    this.cancelTimer();
    this.timer = this.clock.setTimer(work, delayMs);
  }

  private cancelTimer(): void {
    if (this.timer !== null) this.clock.clearTimer(this.timer);
    this.timer = null;
  }
}
