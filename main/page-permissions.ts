import type { Session } from '@/desktop/runtime';
import { isExternalAddress } from './window-open.pure';

/** What a framed page may do without a question: apps that are looked at need it, and it leads nowhere else. */
const FRAMED: ReadonlySet<string> = new Set([
  'fullscreen',
  'pointerLock',
  'clipboard-sanitized-write',
  'storage-access',
  'top-level-storage-access',
  'loopback-network',
  'local-network',
  'local-network-access',
]);

/** The runtime grants whatever a page asks for, unless it is told otherwise. */
export function limitPages(session: Session, ownOrigin: string): void {
  const may = (permission: string, page = '') =>
    FRAMED.has(permission) || (URL.canParse(page) && new URL(page).origin === ownOrigin);
  session.setPermissionRequestHandler((_page, permission, answer, details) => {
    // The system starts a program for it, whoever asks.
    if (permission === 'openExternal')
      answer('externalURL' in details && isExternalAddress(details.externalURL));
    else answer(may(permission, details.requestingUrl));
  });
  session.setPermissionCheckHandler((_page, permission, origin) => may(permission, origin));
}
