import { pageActions } from './page-actions';
import type * as server from './server/auth';

export const { signIn, signUp, requestPasswordReset } = pageActions<typeof server>('auth');
