import type { DeviceRow, UserRow } from './rows';
import type { Store } from './store';
import { readJwt } from './tokens';

/** Who sends a request: a person's session, or a computer signed in to the bridge. */
export interface CloudCaller {
  user: UserRow;
  device: DeviceRow | null;
  /** The project of the bridge sign-in, else the one the user has open. */
  project: string | null;
  session: string | null;
}

export const bearer = (header: string | undefined) => /^Bearer\s+(\S+)$/i.exec(header ?? '')?.[1];

export const signingKey = (store: Store) =>
  store.setting('signing-key', () => Array.from({ length: 2 }, () => crypto.randomUUID()).join(''));

function callerOfBridge(store: Store, token: string): CloudCaller | null {
  const found = store.recognise<{ device: string; project: string }>('brt', token);
  const device = found && store.get('device', found.body.device);
  const user = device && store.get('user', found.owner);
  return user ? { user, device, project: found.body.project, session: null } : null;
}

export function callerOf(store: Store, token: string | undefined): CloudCaller | null {
  if (!token) return null;
  if (token.startsWith('brt_')) return callerOfBridge(store, token);
  const claims = readJwt(token, signingKey(store));
  const session = claims && store.get('session', claims.session_id);
  const user = session && store.get('user', claims.sub);
  return user ? { user, device: null, project: user.active_project_id, session: session.id } : null;
}
