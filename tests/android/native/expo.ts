/*
 * Builds the `expo` global that Expo's libraries look for, with a table of played native modules,
 * and returns the means by which a test reads or changes the phone's state. The members are
 * gathered in one table, each module gets an event source, and `nativeModule` makes of it what the
 * app sees. Secrets, shared files and the notification emitter serve both the modules and the
 * returned object, so a test sees what the app stored and can reach the app's listeners.
 */
import { randomFillSync, randomUUID } from 'node:crypto';
import type { ExpoConfig } from 'expo/config';
import { EventEmitter } from './event-emitter';
import type { Runtime } from './runtime';

/** Their libraries ask for them as they load, but the app has no business with them. */
const UNUSED = `
  ExpoBackgroundNotificationTasksModule ExpoBadgeModule ExpoNotificationCategoriesModule ExpoNotificationChannelManager
  ExpoNotificationChannelGroupManager ExpoNotificationPresenter ExpoNotificationScheduler ExpoNotificationsHandlerModule
  ExpoPushTokenManager ExpoRouter ExpoUI
`.trim().split(/\s+/);

/**
 * `isReadable` is asked at each read, so a switch takes effect at once; writing and deleting do
 * not ask it and work even while reading fails.
 */
function secureStore({ answer, spend }: Runtime, secrets: Map<string, string>, isReadable: () => boolean) {
  const read = (key: string) => {
    if (!isReadable()) throw new Error(`Could not decrypt the value for key '${key}'`);
    // No error for a key that is absent: it gives `undefined`.
    return secrets.get(key);
  };
  const write = (key: string, change: () => void) =>
    answer(() => {
      // A deletion is charged as a storage write as well.
      spend('storage writes', key);
      change();
    });
  return {
    AFTER_FIRST_UNLOCK: undefined,
    getValueWithKeyAsync: (key: string) => answer(() => read(key)),
    setValueWithKeyAsync: (value: string, key: string) => write(key, () => secrets.set(key, value)),
    deleteValueWithKeyAsync: (key: string) => write(key, () => secrets.delete(key)),
  };
}

/** Expo's modules, with those that have a file of their own as `further`. A module that is not named is not there. */
export function playExpo(runtime: Runtime, config: ExpoConfig, further: Record<string, object>) {
  const { answer, copy, nativeModule, define } = runtime;
  const secrets = new Map<string, string>();
  let canReadSecrets = true;
  const notifications = new EventEmitter();
  // Bound, since the emitter keeps its listeners in a private field and would throw if called with
  // the module as `this`.
  const emit = notifications.emit.bind(notifications);
  /** The addresses of the files that the share sheet was opened with. */
  const shared: string[] = [];

  // Later entries win: a module in `further` replaces an empty one of the same name, but is itself
  // replaced by one written out below.
  const members: Record<string, object> = {
    ...Object.fromEntries(UNUSED.map((name) => [name, {}])),
    ...further,
    ExponentConstants: { manifest: JSON.stringify(config), executionEnvironment: 'bare', appOwnership: null },
    ExpoApplication: { applicationId: config.android?.package, androidId: 'a1b2c3d4e5f60718' },
    ExpoAsset: { downloadAsync: (name: string) => answer(() => `file:///data/cache/${name}`) },
    ExpoClipboard: { isPasteButtonAvailable: false, setStringAsync: () => answer(() => true) },
    ExpoCrypto: { randomUUID, getRandomValues: (bytes: Uint8Array) => randomFillSync(bytes) },
    ExpoCryptoAES: { EncryptionKey: class {}, SealedData: class {} },
    ExpoDevice: {
      // A name that no request header can carry as it is.
      deviceName: '小明的手机',
      brand: 'played',
      manufacturer: 'Played',
      modelName: 'Played 1',
      osVersion: '15',
      platformApiLevel: 35,
    },
    ExpoLinking: { getLinkingURL: () => null },
    ExpoLocalAuthentication: { getEnrolledLevelAsync: () => answer(() => 3) },
    ExpoLocalization: {
      getLocales: () => copy([{ languageTag: 'zh-CN' }]),
      getCalendars: () => copy([{ timeZone: 'Asia/Shanghai' }]),
    },
    ExpoNotificationPermissionsModule: {
      getPermissionsAsync: () => answer(() => ({ granted: false, status: 'denied', canAskAgain: true })),
    },
    ExpoNotificationsEmitter: { getLastNotificationResponse: () => null, clearLastNotificationResponse() {}, emit },
    ExpoSecureStore: secureStore(runtime, secrets, () => canReadSecrets),
    ExpoSharing: { shareAsync: (uri: string) => answer(() => void shared.push(uri)) },
    ExpoUpdates: {
      isEnabled: false,
      isUsingEmbeddedAssets: true,
      shouldDeferToNativeForAPIMethodAvailabilityInDevelopment: false,
      checkAutomatically: 'NEVER',
      channel: '',
      runtimeVersion: '',
      updateId: null,
      commitTime: null,
      manifest: null,
      manifestString: null,
      localAssets: copy({}),
      initialContext: copy({}),
    },
    NotificationsServerRegistrationModule: { getRegistrationInfoAsync: () => answer(() => null) },
  };

  const modules: Record<string, object> = {};
  for (const [name, own] of Object.entries(members)) {
    // Only the notifications module gets the emitter that `notify` uses; each of the others gets
    // its own, on which nothing here emits.
    const events = name === 'ExpoNotificationsEmitter' ? notifications : new EventEmitter();
    const addListener = events.addListener.bind(events);
    // The spread takes own properties only, so a module in `further` must not keep its members on
    // a prototype. Its `addListener`, if it has one, gives way to this one.
    modules[name] = nativeModule(name, { ...own, addListener });
  }

  define({
    expo: {
      modules,
      EventEmitter,
      NativeModule: class extends EventEmitter {},
      SharedObject: class extends EventEmitter {},
      SharedRef: class extends EventEmitter {},
      uuidv4: randomUUID,
      getViewConfig: () => copy({ validAttributes: {}, directEventTypes: {} }),
    },
  });
  return {
    secrets,
    shared,

    /** While the phone's key cannot be used, the secrets are there and cannot be read. */
    setSecretsReadable: (isReadable: boolean) => void (canReadSecrets = isReadable),

    /** A notification comes, or is tapped. Any other app can cause the same with an intent of its own. */
    notify(event: 'received' | 'tapped', data: object): void {
      const notification = { date: runtime.clock.now(), request: { content: { data } } };
      // A tap wraps the same notification once more: its data lies at
      // `notification.request.content.data`, while for 'received' it lies at
      // `request.content.data`.
      const given = event === 'received' ? notification : { notification };
      const name = event === 'received' ? 'onDidReceiveNotification' : 'onDidReceiveNotificationResponse';
      runtime.later(() => notifications.emit(name, copy(given)));
    },
  };
}
