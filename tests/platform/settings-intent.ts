/** A test's phone has every page of the system settings. */
export const openSettings = async (): Promise<void> => undefined;
export const openAppSettings = openSettings;
