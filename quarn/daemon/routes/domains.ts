import type { GatedActionId } from '@/common/daemon/gated-actions.pure';
import { domainNameOf } from '@/common/text/web-address.pure';
import { passGate } from '@/quarn/daemon/server/approvals';
import { relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { placeOfQuestion } from './question-place';

/** The names under which an app answers: those its owner bought, and the one Brimlet gives it. */
export const domainRoutes = routes({
  'GET /projects/:projectId/web-apps/:appId/domains': relayed(),
  'POST /projects/:projectId/web-apps/:appId/domains/:domain/check': relayed(),

  // What changes where customers find the app; its owner is asked first.
  'POST /projects/:projectId/web-apps/:appId/domains': asked(
    'domain.set',
    (domain) => `Use ${domain} for this app`,
  ),
  'POST /projects/:projectId/web-apps/:appId/domains/:domain/primary': asked(
    'domain.primary',
    (domain) => `Make ${domain} the main address of this app`,
  ),
  'DELETE /projects/:projectId/web-apps/:appId/domains/:domain': asked(
    'domain.remove',
    (domain) => `Remove ${domain}; customers no longer reach the app there`,
  ),
  'POST /projects/:projectId/web-apps/:appId/deployments/publish': asked(
    'publish.subdomain',
    (name) => `Publish this app at the public address "${name}"`,
    'hostname',
  ),
});

type DomainCall = Call<'projectId' | 'appId'> & { readonly domain?: string };

/** Passes it on once the owner allows it. The name stands in the path or in a field of the body. */
function asked(action: GatedActionId, summary: (name: string) => string, field = 'domain') {
  return async (call: DomainCall): Promise<void> => {
    const { method, projectId, appId, domain } = call;
    const fields = method === 'POST' ? await sentFields(call) : {};
    const name = String(domain ?? fields[field] ?? '');
    const added = action === 'domain.set' ? domainNameOf(name) : undefined;
    // The owner isn't asked about what can't be.
    if (action === 'domain.set' && !added) {
      throw new Refusal(`"${name}" isn't a domain. Write it like cakes.example.com.`);
    }
    if (action === 'publish.subdomain' && /[^a-z0-9.-]/i.test(name)) {
      throw new Refusal(`"${name}" can't be an address. Use letters, digits and hyphens, like cake-shop.`);
    }
    const question = { action, projectId, summary: summary(name) };
    if (!(await passGate(call, { ...question, where: placeOfQuestion(call, projectId, appId) }))) return;
    await relay(call, added ? { body: { ...fields, domain: added } } : undefined);
  };
}
