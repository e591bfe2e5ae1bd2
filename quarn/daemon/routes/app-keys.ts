import { passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passApp } from './apps';
import { placeOf } from './question-place';

/** The keys that an app was given. A new one ends the old one at once, also in the app that runs; so the owner is asked. */
export const handleAppKeys: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, appId, area, key, action, more] = segments;
  if (family !== 'apps' || !appId || area !== 'keys' || more) return false;
  const isList = method === 'GET' && !key;
  if (!isList && !(method === 'POST' && key && action === 'rotate')) return false;
  if (!(await passApp({ ...context, appId }))) return true;
  if (isList) return relay(context);

  if (await refuseUnreadableBody(context)) return true;
  const { environment } = await readFields(request);
  const where = typeof environment === 'string' && environment ? ` (${environment})` : '';
  const projectId = query.get('project') ?? undefined;
  const allowed = await passGate(context, {
    action: 'key.rotate',
    projectId,
    summary: `Rotate "${key}"${where} for this app`,
    where: placeOf(context, projectId, appId),
  });
  return allowed ? relay(context) : true;
};
