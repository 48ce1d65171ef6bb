/** A browser has no such button: its own "back" goes through the router. */
export function onHardwareBack(): () => void {
  return () => undefined;
}
