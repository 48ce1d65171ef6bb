import type { ReactElement } from 'react';
import { WebView } from 'react-native-webview';

export interface EmbeddedPageProps {
  uri: string;
  /** Answers whether the page, or a frame inside it, may go to an address. It is asked about all but `uri`. */
  allowNavigation: (url: string, isTopFrame: boolean) => boolean;
  /** Runs in every page once it has loaded. */
  injectedScript: string;
  /** Texts that the page posts; outside input. */
  onMessage: (text: string) => void;
  /** Lies over the page until it has loaded. */
  loadingView: ReactElement;
  /** A page did not load, or the system ended the process that drew it. Only a new view shows one again. */
  onError: () => void;
}

/** A web page inside the app; null where the platform has no such view. */
export const EmbeddedPage: ((props: EmbeddedPageProps) => ReactElement) | null = (props) => (
  <WebView
    testID="embeddedPage"
    source={{ uri: props.uri }}
    // Without this the view hands other schemes to whatever app wants them, and asks nobody.
    originWhitelist={['*']}
    // Android leaves the frame out, whatever the types say; an address of unknown place gets the stricter rule.
    onShouldStartLoadWithRequest={({ url, isTopFrame }) => props.allowNavigation(url, isTopFrame !== false)}
    setSupportMultipleWindows={false}
    javaScriptEnabled
    domStorageEnabled
    injectedJavaScript={props.injectedScript}
    onMessage={({ nativeEvent }) => props.onMessage(nativeEvent.data)}
    startInLoadingState
    renderLoading={() => props.loadingView}
    onError={props.onError}
    onRenderProcessGone={props.onError}
  />
);
