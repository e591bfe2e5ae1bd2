/*
 * Binds the account actions by name, each of them through looks.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('account');

export const loadAccount = looks('loadAccount');
export const rememberActive = looks('rememberActive');
export const updateUser = looks('updateUser');
