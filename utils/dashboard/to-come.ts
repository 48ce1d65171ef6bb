/** The actions that have a place and no work yet. Whoever builds one moves it to its story. */
export interface ActionsToCome {
  offerAlwaysOnGuide(): void;
  openFeedback(): void;
  openNetworkTest(): void;
  scheduleQuickLoginEnablePrompt(): void;
  cancelQuickLoginEnablePrompt(): void;
  startVpnForRegion(region: number): Promise<void> | undefined;
  runVpnOperation(operation: () => Promise<void> | undefined): Promise<void> | undefined;
}

const comesLater = (): undefined => undefined;

export const actionsToCome = (): ActionsToCome => ({
  offerAlwaysOnGuide: comesLater,
  openFeedback: comesLater,
  openNetworkTest: comesLater,
  scheduleQuickLoginEnablePrompt: comesLater,
  cancelQuickLoginEnablePrompt: comesLater,
  startVpnForRegion: comesLater,
  runVpnOperation: comesLater,
});

/** The action for a control, or nothing while it has no work: the control is hidden then. */
export function offered<Action extends (...args: never[]) => unknown>(action: Action): Action | undefined {
  return (action as unknown) === comesLater ? undefined : action;
}
