export { DeviceManagementScreen as default } from '@/components/account/DeviceManagementScreen';
