import { setTimeout as sleep } from 'node:timers/promises';
import { record, text } from '@/common/records/schema';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Call } from '@/quarn/daemon/server/types';

/** A question without a name is better than one that comes when its agent has given up. */
const PATIENCE_MS = 2_000;

/** An app or a project. */
const Named = record({ name: text() });

/** What a question is about, as its owner knows it: the name of an app, else that of its project. */
export const placeOfQuestion =
  ({ upstream }: Pick<Call, 'upstream'>, projectId: string | undefined, appId?: string | null) =>
  async (): Promise<string | undefined> => {
    const path = appId ? upstreamPath('apps', appId) : projectId && upstreamPath('projects', projectId);
    if (!path) return undefined;
    const found = await Promise.race([upstream.call({ path, reads: Named }), sleep(PATIENCE_MS)]);
    return found?.data?.name ?? undefined;
  };
