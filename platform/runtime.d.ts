/** What the phone's script engine offers beyond the language and the screen framework's own types. */
declare class TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
}

declare class TextDecoder {
  constructor(label?: string, options?: { fatal?: boolean });
  decode(bytes?: Uint8Array | ArrayBuffer, options?: { stream?: boolean }): string;
}

declare function requestIdleCallback(work: () => void, options?: { timeout: number }): number;
declare function cancelIdleCallback(handle: number): void;

declare function queueMicrotask(work: () => void): void;
