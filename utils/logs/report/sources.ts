interface ProbeArgs {
  nodeId: number;
  protocol: string;
}

/** What a report asks of services that know it, and so cannot be imported by it. */
interface ReportSources {
  /** Records what the dashboard shows at the moment. */
  fireManualReportUiSnapshot(): Promise<unknown>;
  /** What the last accepted content-plane probe was asked for. */
  getLastProbeArgs(): ProbeArgs | null;
  runContentPlaneProbe(args: ProbeArgs & { trigger: 'manual' }): Promise<{ stale?: boolean }>;
  getLastContentPlaneProbeSnapshot(): { summary: { videoPlayback?: unknown } | null; recordedAt: number };
  runPreflightDiagnostic(phase: 'post-vpn'): Promise<unknown>;
}

export const sources: ReportSources = {
  fireManualReportUiSnapshot: async () => undefined,
  getLastProbeArgs: () => null,
  runContentPlaneProbe: async () => ({ stale: true }),
  getLastContentPlaneProbeSnapshot: () => ({ summary: null, recordedAt: 0 }),
  runPreflightDiagnostic: async () => undefined,
};

/** Called at start by the services that have something to add. */
export function provideReportSources(provided: Partial<ReportSources>): void {
  Object.assign(sources, provided);
}
