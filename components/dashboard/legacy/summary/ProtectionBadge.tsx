import { Badge } from '@/components/ui';
import type { Protection } from '@/utils/dashboard/legacy/view';

const LOOKS = {
  offline: { label: '網路暫停', tone: 'quiet' },
  checking: { label: '檢查中', tone: 'quiet' },
  verifying: { label: '驗證中', tone: 'doubtful' },
  protected: { label: '已保護', tone: 'good' },
  exposed: { label: '已暴露', tone: 'bad' },
} as const;

export function ProtectionBadge({ protection }: { protection: Protection }) {
  return <Badge {...LOOKS[protection]} />;
}
