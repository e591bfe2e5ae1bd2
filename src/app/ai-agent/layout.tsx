export { default } from '@/src/app/settings/layout';
