import { DEFAULT_CAPABILITY, ROLE_CAPABILITIES } from '@/quarn/daemon/context/role-capabilities';
import { GATED_ACTIONS, NEVER_AUTO } from '@/quarn/daemon/server/approval-rules.pure';
import { sendData } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** Who of the team may do what, and what the owner is always asked about, for the page that shows it to them. */
export const handleAuthority: RouteHandler = async (_, response, { method, segments }) => {
  if (method !== 'GET' || segments.join('/') !== 'authority') return false;
  const roles = Object.entries(ROLE_CAPABILITIES).map(([id, capability]) => ({ id, ...capability }));
  sendData(response, {
    roles: roles.sort((a, b) => a.id.localeCompare(b.id)),
    gated: [...GATED_ACTIONS].sort(),
    alwaysAsk: [...NEVER_AUTO].sort(),
    unknownRole: DEFAULT_CAPABILITY,
  });
  return true;
};
