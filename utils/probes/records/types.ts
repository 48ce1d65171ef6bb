/** The node whose tunnel is measured. */
export interface ProbedNode {
  nodeId: number;
  protocol: string;
}

export interface ContentPlaneProbeArgs extends ProbedNode {
  trigger: 'first-connect' | 'manual';
  vlessFbGoogleVideoRouteExperiment?: boolean;
}

/** A page to fetch, and what it takes for it to count as the real one. */
export interface ContentProbeSite {
  readonly label: string;
  readonly url: string;
  /** Global, so that every match counts: never use it with `test`, which keeps its position. */
  readonly keyword: RegExp;
  readonly minKeywordCount: number;
  readonly minBytes: number;
  /** The statuses that count as an answer; without it, 200 to 299. */
  readonly acceptHttpCodes?: readonly number[];
  readonly binaryBody?: boolean;
}

/** What stood between a visitor and the page, for the sites that put up a login wall. */
export interface LoginProbeFields {
  loginProbeClass?: string;
  loginProbeSubClass?: string;
  loginProbeDetectedVia?: 'status' | 'final_url' | 'body' | 'clean';
  loginProbeRedirectHost?: string;
}

export interface ContentProbeSiteResult extends LoginProbeFields {
  label: string;
  url: string;
  /** The verdict. */
  ok: boolean;
  /** Why the site failed. */
  error?: string;
  /** How the transport ended: "ok" says only that the page arrived. */
  failmode: string;
  /** What a bot challenge replaced in `failmode`. */
  raw_failmode?: string;
  httpCode?: number;
  /** Bytes of an image, UTF-16 units of a text. */
  bodyBytes?: number;
  keywordHits?: number;
  elapsedMs: number;
  finalUrl?: string;
  redirected?: boolean;
  /** The phrases of a bot challenge that stand in the page's beginning. */
  body_keywords_detected?: string[];
  body_first_chunk_bytes?: number;
  body_sample_b64?: string;
  playability_signal?: 'none';
  /** Set by a full run: the result counts in no verdict on video. */
  diagnostic_only_not_verdict?: boolean;
}

export interface VideoPlaybackResult {
  url: string;
  videoPlayable: boolean;
  elapsedMs: number;
  failmode: string;
  error: string;
}

/** What a run that reached its end knows about video. */
export interface VideoFindings {
  videoPass: number;
  videoFail: number;
  videoTotal: number;
  videoArtifactExcluded: number;
  videoPlayback: VideoPlaybackResult;
  segment_reachable_any: boolean | null;
  sustained_kbps: number | null;
  first_frame_rendered_any: boolean | null;
}

export interface ContentPlaneProbeSummary extends ProbedNode, Partial<VideoFindings> {
  trigger: ContentPlaneProbeArgs['trigger'];
  total: number;
  pass: number;
  fail: number;
  elapsedMs: number;
  /** The run took too long, the app left the screen meanwhile, or its tunnel went. */
  stale: boolean;
  results: ContentProbeSiteResult[];
  /** Only on a run whose tunnel went, which has no results: whether a switch was the cause. */
  switchSuppressed?: boolean;
}

export interface ContentPlaneProbeSnapshot {
  summary: ContentPlaneProbeSummary | null;
  /** 0 before the first. */
  recordedAt: number;
}
