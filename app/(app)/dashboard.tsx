export { DashboardRoute as default } from '@/components/dashboard/route';
