export { SESSION_COOKIE } from '@/common/session-cookie';
