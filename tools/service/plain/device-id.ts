import { pattern, string } from 'superstruct';

/** The name that the native part gives a device. A fingerprint or a short id is none. */
export const deviceId = pattern(string(), /^android-[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
