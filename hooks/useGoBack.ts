import { type Href, router, useNavigation } from 'expo-router';

/** One screen back; a screen that was opened first of all has nothing behind it and leads on to `instead`. */
export function useGoBack(instead: Href): () => void {
  const navigation = useNavigation();
  return () => {
    // The second tap of two quick ones comes from a screen that is leaving already.
    if (!navigation.isFocused()) return;
    if (router.canGoBack()) router.back();
    else router.replace(instead);
  };
}
