/*
 * Checks which permissions limitPages grants, through both handlers that it sets on a fake
 * session. The fake calls each handler as soon as it is set and collects the answers.
 */
import { expect, test } from 'vitest';
import type { Session } from '@/desktop/runtime';
import { limitPages } from './page-permissions';

const OWN = 'http://localhost:3055';
const PREVIEW = 'http://localhost:3001';

test.each([
  ['media', `${OWN}/home`, '', true],
  ['notifications', `${OWN}/home`, '', true],
  ['media', `${PREVIEW}/`, '', false],
  ['geolocation', 'https://shop.example/', '', false],
  ['clipboard-read', `${OWN}.example/`, '', false],
  ['fullscreen', `${PREVIEW}/`, '', true],
  ['local-network-access', `${PREVIEW}/`, '', true],
  ['usb', 'about:srcdoc', '', false],
  ['openExternal', `${PREVIEW}/`, 'https://shop.example/help', true],
  ['openExternal', `${PREVIEW}/`, 'mailto:jane@example.com', true],
  ['openExternal', `${PREVIEW}/`, 'ms-settings:privacy', false],
  ['openExternal', `${OWN}/home`, 'vscode://file/etc/passwd', false],
  ['openExternal', `${OWN}/home`, undefined, false],
])('%s for %s %s: %s', (permission, requestingUrl, externalURL, allowed) => {
  const answers: boolean[] = [];
  const session = {
    setPermissionRequestHandler(ask: (...asked: unknown[]) => void) {
      ask(null, permission, (answer: boolean) => answers.push(answer), { requestingUrl, externalURL });
    },
    setPermissionCheckHandler(check: (...asked: unknown[]) => boolean) {
      // Told with its address in one case, with its origin in the other.
      const origin = URL.canParse(requestingUrl) ? new URL(requestingUrl).origin : '';
      // For openExternal the request handler judges the address to open, while the check handler
      // would say yes to the app's own page whatever the address.
      if (permission !== 'openExternal') answers.push(check(null, permission, origin, {}));
    },
  };
  limitPages(session as unknown as Session, OWN);
  // As a set, the answers shrink to one value only if both handlers agree.
  expect(new Set(answers)).toEqual(new Set([allowed]));
});
