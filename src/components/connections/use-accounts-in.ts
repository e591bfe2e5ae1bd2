'use client';

import { getAllUserConnections } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { accountsIn } from './connections.pure';

/** The project's accounts in one app, and what is wrong with them; nothing while that isn't known. */
export function useAccountsIn(projectId: string, toolkit: string | undefined) {
  const { data } = useCloudRead(
    toolkit ? `composio/connections?project=${projectId}` : null,
    () => getAllUserConnections(projectId),
    { about: { kind: 'connections', of: { projectId } } },
  );
  return toolkit && data ? accountsIn(toolkit, data) : { accounts: [], problem: null };
}
