import { recordOf } from '@/common/daemon/json.pure';
import { type GateQuestion, passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { placeOf } from './question-place';

/** Where the cloud answers what doesn't lie under the project's payments. */
const ACCOUNT_PARTS = ['GET status', 'POST account-link', 'POST account-session'];
const OWN_PARTS = ['GET overview', 'POST enable', 'PATCH mode'];

/**
 * The payments that a project's apps take from their customers. Turning them on, and charging real customers, is for
 * the owner to allow.
 */
export const handlePayments: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, part = '', kind, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'payments' || more) return false;
  const verb = `${method} ${part}`;
  const isAccountPart = ACCOUNT_PARTS.includes(verb);
  const isKnown = kind
    ? verb === 'GET resources'
    : isAccountPart || OWN_PARTS.includes(verb) || verb === 'POST account';
  if (!isKnown) return false;
  if (method !== 'GET' && (await refuseUnreadableBody(context))) return true;

  const query = pickQuery(context.query, 'mode', 'limit');
  const question = method === 'GET' ? undefined : questionFor(verb, await readFields(request));
  const where = placeOf(context, projectId);
  if (question && !(await passGate(context, { ...question, projectId, where }))) return true;
  if (isAccountPart) {
    return relay(context, {
      path: upstreamPath('project-payment', projectId, part),
      query,
    });
  }
  if (verb !== 'POST account') return relay(context, { query });
  const body = (sent: unknown) => ({ ...recordOf(sent), project_id: projectId });
  return relay(context, { path: '/project-payment', query, body });
};

/** What the owner is asked before it happens; nothing for what charges nobody. */
function questionFor(
  verb: string,
  { country, email, environment, mode }: Record<string, unknown>,
): GateQuestion | undefined {
  const enable = { action: 'payment.enable', details: { country, email } } as const;
  if (verb === 'POST enable') return { ...enable, summary: 'Enable Stripe payments for this project' };
  if (verb === 'POST account') return { ...enable, summary: 'Create a Stripe account for this project' };
  // However it is written: the cloud may read it more kindly than this does.
  if (verb !== 'PATCH mode' || String(mode).trim().toLowerCase() !== 'live') return undefined;
  const financialImpact = 'Real customers can be charged after live mode is enabled.';
  const where = typeof environment === 'string' && environment ? environment : 'this app';
  return {
    action: 'payment.live',
    summary: `Enable LIVE payments for ${where}`,
    details: { financialImpact },
  };
}
