/** Only the browser build has a door for developers and tests. A phone's brand is that of its native part. */
export function openDoor(): void {
  // Nothing of the door may reach the Android bundle.
}
