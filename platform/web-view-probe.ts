import { TurboModuleRegistry, UIManager } from 'react-native';

export type NativeWebViewState = 'ok' | 'no_module' | 'no_view' | 'probe_throw';

/** Whether this build has the embedded web view. Asks without loading it, which throws where it is missing. */
export function nativeWebViewState(): NativeWebViewState {
  try {
    if (!TurboModuleRegistry.get('RNCWebViewModule')) return 'no_module';
    return UIManager.hasViewManagerConfig('RNCWebView') ? 'ok' : 'no_view';
  } catch {
    return 'probe_throw';
  }
}
