import { pageActions } from './page-actions';
import type * as server from './server/account';

export const { loadAccount, rememberActive, updateUser } = pageActions<typeof server>('account');
