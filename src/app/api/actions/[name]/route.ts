export { runAction as POST } from '@/src/actions/server/run-action';
