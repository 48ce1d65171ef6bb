import { BrandedDashboard } from '@/components/dashboard/BrandedDashboard';
import { useDashboard } from '@/hooks/useDashboard';

export default function DashboardScreen() {
  return <BrandedDashboard {...useDashboard()} />;
}
