/** The actions that have a place and no work yet. Whoever builds one moves it to its story. */
export interface ActionsToCome {
  scheduleQuickLoginEnablePrompt(): void;
  cancelQuickLoginEnablePrompt(): void;
  startVpnForRegion(region: number): Promise<void> | undefined;
  runVpnOperation(operation: () => Promise<void> | undefined): Promise<void> | undefined;
}

const comesLater = (): undefined => undefined;

export const actionsToCome = (): ActionsToCome => ({
  scheduleQuickLoginEnablePrompt: comesLater,
  cancelQuickLoginEnablePrompt: comesLater,
  startVpnForRegion: comesLater,
  runVpnOperation: comesLater,
});
