type Listener = () => boolean;

const listeners: Listener[] = [];

/**
 * A browser has no such button: its own "back" goes through the router. Browser tests press one with
 * `globalThis.veltraneBack()`, which answers false when a phone would leave the app's screen.
 */
Object.assign(globalThis, { veltraneBack: () => listeners.some((listener) => listener()) });

export function onHardwareBack(listener: Listener): () => void {
  listeners.unshift(listener);
  return () => void listeners.splice(listeners.indexOf(listener), 1);
}
