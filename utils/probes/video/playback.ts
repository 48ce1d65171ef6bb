/*
 * Carries one playback URL from request to finished result. The target is described first and the
 * start reported, then the download runs, and its outcome is classified and merged with the route
 * and the reply into one row. That row goes both to the closing report and to the caller. Pool
 * URLs without a signature take a shortcut that builds a similar row with no request.
 */
import { deriveExitIpClassFromLeg, getCurrentChosenLegTag } from '@/utils/probes/native';
import { EXIT_CODES, type ProbedNode } from '@/utils/probes/records';
import { loggableHostOf } from '@/utils/probes/signed-urls';
import {
  classifyBodyMarker,
  decodeBodyTextForClassification,
  encodeBodySampleBase64,
  filterResponseHeadersForC3,
  shouldSuppressBodySampleForPii,
} from '@/utils/probes/site';
import { classifyAxisAOutcome } from './classify';
import { download, exitCodeOf, type Download } from './download';
import { reportPlaybackStart, reportUnsentProbe } from './playback-markers';
import { urlHasSigParam } from './playback-url';
import type { DataPlaneReadiness } from './readiness';
import type { UrlSource, VideoplaybackProbeResult } from './types';

/**
 * The text check sees only the first 8 KiB, though the body may be a whole MiB.
 */
const CLASSIFIED_BYTES = 8192;

/** What the probes of one run share. */
export interface PlaybackRun extends ProbedNode {
  readiness: DataPlaneReadiness;
  /** Of the tunnel that is measured. */
  signal: AbortSignal;
}

interface PlaybackTarget {
  url: string;
  urlSource: UrlSource;
  signedUrlAgeSeconds?: number;
}

/**
 * Whether a target is signed is read from the URL's text and not from `urlSource`, so the two are
 * independent.
 */
function describeTarget(target: PlaybackTarget) {
  const signed = urlHasSigParam(target.url);
  return { ...target, host: loggableHostOf(target.url), signed, sigParamPresent: signed };
}

/**
 * Reads the leg that is current at the time of the call. For a sent probe that is after the
 * download, so a switch of legs meanwhile shows the later one.
 */
function describeWay({ nodeId }: ProbedNode) {
  const chosenLegTag = getCurrentChosenLegTag();
  const exitIpClass = deriveExitIpClassFromLeg(chosenLegTag);
  // The pool does not tell which node minted a URL.
  return { chosenLegTag, exitIpClass, probeNodeId: nodeId, mintingNodeId: 'none', nodeMatch: false } as const;
}

function describeReply(url: string, outcome: Download) {
  // Without a head there is no `httpCode` at all; the reports take its absence as a sign that
  // nothing answered.
  if (outcome.failed && outcome.phase === 'head') return { bodyBytes: 0, exitCode: exitCodeOf(outcome) };
  const headers = filterResponseHeadersForC3(outcome.head);
  const head = { httpCode: outcome.head.status, responseHeadersFiltered: headers };
  // The status survives a broken body, as in 206 with exit code 56, but bytes that had arrived are
  // not counted.
  if (outcome.failed) {
    const bodyReadPath = outcome.timedOut || outcome.kind === 'aborted' ? 'aborted' : 'text_failed';
    return { ...head, bodyBytes: 0, exitCode: exitCodeOf(outcome), bodyReadPath, bodyMarkerClass: 'unknown' } as const;
  }
  const body = outcome.value;
  const piiSuppressed = shouldSuppressBodySampleForPii(url);
  // A reply with status 400 or above was still received in full, so its size and marker class are
  // kept beside the HTTP error code. An empty body with a 2xx status counts as complete.
  return {
    ...head,
    bodyBytes: body.length,
    exitCode: head.httpCode >= 400 ? EXIT_CODES.httpError : EXIT_CODES.complete,
    bodyReadPath: body.length === 0 ? 'no_body' : 'text_ok',
    bodySampleB64: piiSuppressed ? undefined : encodeBodySampleBase64(body),
    bodyMarkerClass: classifyBodyMarker({
      bodyBytes: body.length,
      bodyTextLower: decodeBodyTextForClassification(body, CLASSIFIED_BYTES).toLowerCase(),
      headersLower: headers,
      piiSuppressed,
      httpStatus: head.httpCode,
    }),
  } as const;
}

/** Asks one playback URL for its first MiB, as a player would. Never rejects. */
export async function probeOneVideoplaybackUrl(
  given: PlaybackTarget,
  run: PlaybackRun,
): Promise<VideoplaybackProbeResult> {
  const target = describeTarget(given);
  // Must come before the wait, as it fires the start marker and hands out the attempt's closing
  // report.
  const reportEnd = reportPlaybackStart(target, run, run.readiness);
  const outcome = await download(target.url, run.signal);
  const failmode = classifyAxisAOutcome(outcome, target.signed);
  const result = {
    ...target,
    ...describeWay(run),
    ...describeReply(target.url, outcome),
    durationMs: outcome.elapsedMs,
    failmode,
    segmentReachable: failmode === 'signed_video_ok',
  };
  reportEnd(result, outcome);
  return result;
}

/** A URL of the pool without a signature is not asked: its refusal would read as a block. */
export function rejectUnsignedUrl(url: string, node: ProbedNode): VideoplaybackProbeResult {
  // The exit code says complete although nothing was sent; `urlSource` "invalid" is what sets such
  // a row apart from a real download.
  const result: VideoplaybackProbeResult = {
    ...describeTarget({ url, urlSource: 'invalid' }),
    ...describeWay(node),
    bodyBytes: 0,
    durationMs: 0,
    exitCode: EXIT_CODES.complete,
    failmode: 'cdn_reach_fail',
    segmentReachable: false,
  };
  reportUnsentProbe(result, node);
  return result;
}
