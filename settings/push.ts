/** The push service's project that this build's tokens belong to. Without one the app asks for no push token. */
export const PUSH_PROJECT_ID: string = '';
