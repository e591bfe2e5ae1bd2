/*
 * Binds signing in, signing up and password resets, all through looks.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('auth');

export const signIn = looks('signIn');
export const signUp = looks('signUp');
export const requestPasswordReset = looks('requestPasswordReset');
