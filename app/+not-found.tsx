export { IndexRoute as default } from '@/components/shell/IndexRoute';
