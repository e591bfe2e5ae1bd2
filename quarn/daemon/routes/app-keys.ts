import { passGate } from '@/quarn/daemon/server/approvals';
import { relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { placeOfQuestion } from './question-place';

/** The keys that an app was given. A new one ends the old one at once, also in the app that runs; so the owner is asked. */
export const appKeyRoutes = routes({
  'GET /apps/:appId/keys': relayed(),
  'POST /apps/:appId/keys/:key/rotate': rotate,
});

async function rotate(call: Call<'POST /apps/:appId/keys/:key/rotate'>): Promise<void> {
  const { query, appId, key } = call;
  const fields = await sentFields(call);
  const { environment } = fields;
  const where = typeof environment === 'string' && environment ? ` (${environment})` : '';
  const projectId = query.get('project') ?? undefined;
  const allowed = await passGate(call, {
    action: 'key.rotate',
    projectId,
    summary: `Rotate "${key}"${where} for this app`,
    where: placeOfQuestion(call, projectId, appId),
  });
  if (allowed) await relay(call);
}
