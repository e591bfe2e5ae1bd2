import { setTimeout as sleep } from 'node:timers/promises';
import { firstText, recordOf } from '@/common/daemon/json.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Call } from '@/quarn/daemon/server/types';

/** A question without a name is better than one that comes when its agent has given up. */
const PATIENCE_MS = 2_000;

/** What a question is about, as its owner knows it: the name of an app, else that of its project. */
export const placeOf =
  ({ upstream }: Pick<Call, 'upstream'>, projectId: string | undefined, appId?: string | null) =>
  async (): Promise<string | undefined> => {
    const path = appId ? upstreamPath('apps', appId) : projectId && upstreamPath('projects', projectId);
    if (!path) return undefined;
    const found = await Promise.race([upstream.call({ path }), sleep(PATIENCE_MS)]);
    return found?.ok ? firstText(recordOf(found.data).name) : undefined;
  };
