export { A2_SITE_FAMILY_SUFFIXES } from '@/settings/content-probe';
export { EXIT_CODES } from './exit-codes';
export { fireProbeHeadersApplied, PAGE_HEADERS, PROBE_HEADERS, PROBE_USER_AGENT } from './headers';
export {
  CONTENT_PROBE_SITES,
  CONTROL_SITE_LABELS,
  LIGHT_PROBE_SITES,
  normalizeSiteFamily,
  PROBE_SITES,
  SYNTHETIC_ARTIFACT_SITE_LABELS,
} from './sites';
export type {
  ContentPlaneProbeArgs,
  ContentPlaneProbeSnapshot,
  ContentPlaneProbeSummary,
  ContentProbeSite,
  ContentProbeSiteResult,
  LoginProbeFields,
  ProbedNode,
  VideoFindings,
  VideoPlaybackResult,
} from './types';
