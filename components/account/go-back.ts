import { type Href, router } from 'expo-router';

/** One screen back; a screen that was opened first of all has nothing behind it. */
export function goBackOr(instead: Href): void {
  if (router.canGoBack()) router.back();
  else router.replace(instead);
}
