import type { NativeWebViewState } from './web-view-probe';

export type { NativeWebViewState };

export function nativeWebViewState(): NativeWebViewState {
  return 'no_module';
}
