import * as Notifications from 'expo-notifications';

/** The data record that the sender attached to a notification; outside input. */
export type PushListener = (data: unknown) => void;

async function projectToken(projectId: string): Promise<string> {
  return (await Notifications.getExpoPushTokenAsync({ projectId })).data;
}

/** Push notifications; null where the platform has none. */
export const push: {
  /** Asks the member when that is still possible. Resolves to whether notifications are allowed. */
  requestPermission(): Promise<boolean>;
  /** Whether they are allowed already; never asks. */
  hasPermission(): Promise<boolean>;
  /** The token that reaches this installation for the given project. */
  projectToken(projectId: string): Promise<string>;
  /** Called when the device's own token changed; ask for the project token again. */
  onTokenRotated(listener: () => void): () => void;
  onTapped(listener: PushListener): () => void;
  onReceived(listener: PushListener): () => void;
  /** Shows notifications that arrive while the app is open. */
  showInForeground(): void;
} | null = {
  requestPermission: async () => (await Notifications.requestPermissionsAsync()).granted,
  hasPermission: async () => (await Notifications.getPermissionsAsync()).granted,
  projectToken,
  onTokenRotated: (listener) => {
    const subscription = Notifications.addPushTokenListener(() => listener());
    return () => subscription.remove();
  },
  onTapped: (listener) => {
    const subscription = Notifications.addNotificationResponseReceivedListener((response) =>
      listener(response.notification.request.content.data),
    );
    return () => subscription.remove();
  },
  onReceived: (listener) => {
    const subscription = Notifications.addNotificationReceivedListener((notification) =>
      listener(notification.request.content.data),
    );
    return () => subscription.remove();
  },
  showInForeground: () =>
    Notifications.setNotificationHandler({
      handleNotification: async () => ({
        shouldShowBanner: true,
        shouldShowList: true,
        shouldPlaySound: true,
        shouldSetBadge: false,
      }),
    }),
};
