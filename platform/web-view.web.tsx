import type { EmbeddedPage as NativeEmbeddedPage } from './web-view';

export type { EmbeddedPageProps } from './web-view';

export const EmbeddedPage: typeof NativeEmbeddedPage = null;
