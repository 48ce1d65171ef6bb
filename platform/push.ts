import * as Notifications from 'expo-notifications';
// For its effect: it tells the push service of a device token that changed while the app was closed.
import 'expo-notifications/build/DevicePushTokenAutoRegistration.fx';

/** The data record that the sender attached to a notification; outside input. */
export type PushListener = (data: unknown) => void;

/** The device's own token that was seen, and what asks for the project's token that goes with it. */
export interface SeenPushToken {
  deviceToken: string;
  askProjectToken(): Promise<string>;
}

/** The device's own token that was seen last. Reading it raises the event of a changed token, too. */
let deviceToken: unknown = null;

async function tokenOfProject(projectId: string, devicePushToken: Notifications.DevicePushToken): Promise<string> {
  return (await Notifications.getExpoPushTokenAsync({ projectId, devicePushToken })).data;
}

async function projectToken(projectId: string): Promise<string> {
  const own = await Notifications.getDevicePushTokenAsync();
  deviceToken = own.data;
  return tokenOfProject(projectId, own);
}

function onTapped(listener: PushListener): () => void {
  const tell = ({ notification }: Notifications.NotificationResponse) => {
    // The library keeps the last tap, and would tell it again to the next listener.
    Notifications.clearLastNotificationResponse();
    listener(notification.request.content.data);
  };
  const subscription = Notifications.addNotificationResponseReceivedListener(tell);
  let isHeard = true;
  queueMicrotask(() => {
    // The tap that started the app comes before anybody can listen.
    const first = isHeard ? Notifications.getLastNotificationResponse() : null;
    if (first) tell(first);
  });
  return () => {
    isHeard = false;
    subscription.remove();
  };
}

/** Push notifications; null where the platform has none. */
export const push: {
  /** Asks the member when that is still possible. Resolves to whether notifications are allowed. */
  requestPermission(): Promise<boolean>;
  /** Whether they are allowed already; never asks. */
  hasPermission(): Promise<boolean>;
  /** The token that reaches this installation for the given project. */
  projectToken(projectId: string): Promise<string>;
  /** Called when the device's own token changed, and also when it is first seen after a start. */
  onTokenRotated(projectId: string, listener: (seen: SeenPushToken) => void): () => void;
  /** Also told of the tap that started the app. */
  onTapped(listener: PushListener): () => void;
  onReceived(listener: PushListener): () => void;
  /** Shows notifications that arrive while the app is open. */
  showInForeground(): void;
} | null = {
  requestPermission: async () => (await Notifications.requestPermissionsAsync()).granted,
  hasPermission: async () => (await Notifications.getPermissionsAsync()).granted,
  projectToken,
  onTokenRotated: (projectId, listener) => {
    const subscription = Notifications.addPushTokenListener((own) => {
      if (own.data === deviceToken) return;
      deviceToken = own.data;
      listener({ deviceToken: String(own.data), askProjectToken: () => tokenOfProject(projectId, own) });
    });
    return () => subscription.remove();
  },
  onTapped,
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
        shouldPlaySound: false,
        shouldSetBadge: false,
      }),
    }),
};
