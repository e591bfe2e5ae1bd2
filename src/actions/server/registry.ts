import * as account from './account';
import * as auth from './auth';

/** What pages may call, by family. A function exported there is one that any page can run. */
export const ACTIONS = { account, auth };
