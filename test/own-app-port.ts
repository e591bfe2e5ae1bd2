import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { preferredAppPort } from '@/quarn/daemon/apps/app-port';

/** Whoever listens here, so far above an app's port, has claimed that one for its tests. */
const CLAIMS = 10_000;

/**
 * The id of an app whose port no other test on this computer is given. All apps share a hundred of them, and each home folder
 * hands them out for itself: of two that start at one moment, one would find its port taken.
 */
export async function appWithOwnPort(): Promise<string> {
  for (;;) {
    const id = randomUUID();
    const claim = createServer()
      .unref()
      .listen(preferredAppPort(id) + CLAIMS, '127.0.0.1');
    const isOurs = await once(claim, 'listening').then(
      () => true,
      () => false,
    );
    if (isOurs) return id;
  }
}
