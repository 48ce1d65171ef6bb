export { AuthLayout as default } from '@/components/account/AuthLayout';
