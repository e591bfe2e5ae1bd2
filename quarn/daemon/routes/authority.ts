import { DEFAULT_CAPABILITY, ROLE_CAPABILITIES } from '@/common/agents/role-capabilities';
import { GATED_ACTIONS } from '@/common/daemon/gated-actions.pure';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** Who of the team may do what, and what the owner is always asked about, for the page that shows it to them. */
export const authorityRoutes = routes({
  'GET /authority'({ response }) {
    const roles = Object.entries(ROLE_CAPABILITIES).map(([id, capability]) => ({ id, ...capability }));
    const actions = Object.entries(GATED_ACTIONS).sort(([a], [b]) => (a < b ? -1 : 1));
    sendData(response, {
      roles: roles.sort((a, b) => a.id.localeCompare(b.id)),
      gated: actions.map(([action]) => action),
      alwaysAsk: actions.filter(([, { auto }]) => !auto).map(([action]) => action),
      unknownRole: DEFAULT_CAPABILITY,
    });
  },
});
