export { BRAND_FEATURES, FLAGS, type BrandFlags } from './flags';
export { appVersion, brandDisplayName, brandMeta, brandMismatch, versionLabel } from './meta';
