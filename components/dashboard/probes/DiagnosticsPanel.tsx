import { useEffect, useState } from 'react';

import { useSingleRun } from '@/hooks/useSingleRun';
import { systemClock } from '@/utils/common/clock';
import { every } from '@/utils/common/timers';
import { getLastContentPlaneProbeSnapshot, probeContentPlane } from '@/utils/probes/content';

import { PanelButton } from './PanelButton';
import { PanelCard, PanelNote } from './PanelCard';
import { SiteResults } from './SiteResults';

const ID = 'dashboard.diagnosticsPanel';
const FOLLOW_INTERVAL_MS = 10_000;
const UNTESTED = '尚未測試';

interface DiagnosticsPanelProps {
  /** The connected node; without one there is nothing to test again. */
  nodeId: number | null;
  protocol?: string;
  defaultExpanded?: boolean;
}

const read = () => ({ ...getLastContentPlaneProbeSnapshot(), now: Date.now() });

function formatRelative(recordedAt: number, now: number): string {
  if (recordedAt <= 0) return UNTESTED;
  if (now < recordedAt) return '剛剛';
  const seconds = Math.floor((now - recordedAt) / 1000);
  if (seconds < 60) return `${seconds} 秒前`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes} 分鐘前`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours} 小時前` : UNTESTED;
}

/** What the last content probe found, site by site, and a way to ask for another. */
export function DiagnosticsPanel({ nodeId, protocol = '', defaultExpanded = false }: DiagnosticsPanelProps) {
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const [{ summary, recordedAt, now }, setReading] = useState(read);
  const [isBusy, runAlone] = useSingleRun();
  const hasNode = nodeId !== null && nodeId > 0;

  useEffect(
    () => (isExpanded ? every(FOLLOW_INTERVAL_MS, () => setReading(read()), systemClock) : undefined),
    [isExpanded],
  );

  function toggle(): void {
    if (!isExpanded) setReading(read());
    setExpanded(!isExpanded);
  }

  async function retest(): Promise<void> {
    if (!hasNode) return;
    setReading((reading) => ({ ...reading, now: Date.now() }));
    await probeContentPlane({ nodeId, protocol, trigger: 'manual' });
    setReading(read());
  }

  const score = summary ? `${summary.pass}/${summary.total} 正常` : UNTESTED;
  return (
    <PanelCard
      isExpanded={isExpanded}
      onToggle={toggle}
      spokenName="網路體檢結果"
      summary={`${score} · ${formatRelative(recordedAt, now)}`}
      testID={ID}
      title="網路體檢結果"
    >
      {summary ? (
        <>
          <SiteResults sites={summary.results} testID={`${ID}.site`} />
          <PanelButton
            accessibilityLabel={isBusy ? '測試中' : '重新測試'}
            busy={isBusy}
            disabled={!hasNode || isBusy}
            label={isBusy ? '測試中…' : '重新測試'}
            onPress={() => void runAlone(retest)}
            quiet={!hasNode}
            testID={`${ID}.refresh`}
          />
        </>
      ) : (
        <PanelNote testID={`${ID}.empty`}>連線後會自動開始體檢測試各網站可用性,結果會顯示在這裡。</PanelNote>
      )}
    </PanelCard>
  );
}
