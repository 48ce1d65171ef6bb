export { LogsScreen as default } from '@/components/support/logs/LogsScreen';
