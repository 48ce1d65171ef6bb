/** A test's phone has every page of the system settings, and the member is back from it at once. */
export const openSettings = async (): Promise<void> => undefined;
export const openAppSettings = openSettings;
