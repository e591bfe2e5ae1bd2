import type { GatedActionId } from '@/common/daemon/gated-actions.pure';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { placeOf } from './question-place';

/** The names under which an app answers: those its owner bought, and the one Brimlet gives it. */
export const handleDomains: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, appId, part, name, action, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'web-apps' || !appId || more) return false;

  const isNamed = part === 'deployments' && name === 'publish' && !action;
  const verb = isNamed ? `${method} publish` : [method, name && ':domain', action].filter(Boolean).join(' ');
  const ask = ASKED[verb];
  const isFree = verb === 'GET' || verb === 'POST :domain check';
  if (!(part === 'domains' || isNamed) || !(ask || isFree)) return false;
  if (method === 'POST' && (await refuseUnreadableBody(context))) return true;
  if (ask) {
    const fields = method === 'POST' ? await readFields(request) : {};
    const summary = ask.summary(String((isNamed ? fields.hostname : (name ?? fields.domain)) ?? ''));
    const where = placeOf(context, projectId, appId);
    if (!(await passGate(context, { action: ask.action, projectId, summary, where }))) return true;
  }
  return relay(context);
};

/** What changes where customers find an app; the owner is asked first. */
const ASKED: Partial<Record<string, { action: GatedActionId; summary: (domain: string) => string }>> = {
  POST: { action: 'domain.set', summary: (domain) => `Use ${domain} for this app` },
  'POST :domain primary': {
    action: 'domain.primary',
    summary: (domain) => `Make ${domain} the main address of this app`,
  },
  'DELETE :domain': {
    action: 'domain.remove',
    summary: (domain) => `Remove ${domain}; customers no longer reach the app there`,
  },
  'POST publish': {
    action: 'publish.subdomain',
    summary: (name) => `Publish this app at the public address "${name}"`,
  },
};
