import { anyRecord } from '@/common/records/schema';
import { jsonOf, recall, remember } from '@/src/quarn-client/remembered';
import { type OrganizationState, useBrimletOrganizationStore } from './organization';
import { type ProjectState, useProjectStore } from './project';
import { type UserState, useBrimletUserStore } from './user';

interface Remembered {
  user: UserState;
  organization: OrganizationState;
  project: ProjectState;
}

const KEY = 'brimlet-account';

/** Puts the stores back to what they held last time, if that was the same user. */
export function recallAccount(userId: string): boolean {
  const account = recall(KEY, jsonOf(anyRecord())) as Remembered | null;
  if (account?.user?.id !== userId) return false;
  useBrimletUserStore.setState(account.user);
  useBrimletOrganizationStore.setState(account.organization);
  useProjectStore.setState(account.project);
  return true;
}

export const forgetAccount = () => remember(KEY, null);

function rememberAccount(): void {
  const user = useBrimletUserStore.getState();
  if (!user.id) return;
  // Functions of the stores don't survive the way through JSON.
  remember(KEY, {
    user,
    organization: useBrimletOrganizationStore.getState(),
    project: useProjectStore.getState(),
  });
}

if (typeof window !== 'undefined') {
  for (const store of [useBrimletUserStore, useBrimletOrganizationStore, useProjectStore]) {
    store.subscribe(rememberAccount);
  }
}
