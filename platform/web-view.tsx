import type { ReactElement } from 'react';
import { WebView } from 'react-native-webview';

export interface EmbeddedPageProps {
  uri: string;
  /** Answers whether the page, or a frame inside it, may go to an address. It is asked about every one. */
  allowNavigation: (url: string, isTopFrame: boolean) => boolean;
  /** Runs in the page once it has loaded. */
  injectedScript?: string;
  /** Texts that the page posts; outside input. */
  onMessage?: (text: string) => void;
  onLoadEnd?: () => void;
  onError?: () => void;
}

/** A web page inside the app; null where the platform has no such view. */
export const EmbeddedPage: ((props: EmbeddedPageProps) => ReactElement) | null = (props) => (
  <WebView
    source={{ uri: props.uri }}
    // Without this the view hands other schemes to whatever app wants them, and asks nobody.
    originWhitelist={['*']}
    // Android leaves the frame out, whatever the types say; an address of unknown place gets the stricter rule.
    onShouldStartLoadWithRequest={({ url, isTopFrame }) => props.allowNavigation(url, isTopFrame !== false)}
    setSupportMultipleWindows={false}
    {...(props.injectedScript !== undefined && { injectedJavaScript: props.injectedScript })}
    {...(props.onMessage && {
      onMessage: ({ nativeEvent }: { nativeEvent: { data: string } }) => props.onMessage?.(nativeEvent.data),
    })}
    {...(props.onLoadEnd && { onLoadEnd: props.onLoadEnd })}
    {...(props.onError && { onError: props.onError })}
  />
);
