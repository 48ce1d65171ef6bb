export { AlwaysOnVpnGuideScreen as default } from '@/components/support/always-on/AlwaysOnVpnGuideScreen';
