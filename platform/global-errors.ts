export type GlobalErrorHandler = (error: unknown, isFatal?: boolean) => void;

export interface WindowError {
  message: string;
  filename: string;
  lineno: number;
  colno: number;
}

declare const ErrorUtils: {
  getGlobalHandler(): GlobalErrorHandler | undefined;
  setGlobalHandler(handler: GlobalErrorHandler): void;
};

/** The script runtime's handler of uncaught errors; null where errors reach the window instead. */
export const runtimeErrors: {
  /** Puts a handler in place and returns the one before it. */
  replaceHandler(handler: GlobalErrorHandler): GlobalErrorHandler | null;
} | null = {
  replaceHandler: (handler) => {
    const previous = ErrorUtils.getGlobalHandler() ?? null;
    ErrorUtils.setGlobalHandler(handler);
    return previous;
  },
};

/** Errors that reach the browser's window, and a place that outlives the page; null on a phone. */
export const windowErrors: {
  onError(listener: (error: WindowError) => void): () => void;
  onUnhandledRejection(listener: (reason: unknown) => void): () => void;
  /** Keeps a text at once; may throw when the browser refuses. */
  keep(key: string, text: string): void;
} | null = null;
