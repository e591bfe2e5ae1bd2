import { Account } from '@/common/records/account';
import { maybe } from '@/common/records/schema';
import { jsonOf, keepInBrowser, recall } from '@/src/quarn-client/remembered';
import { useBrimletOrganizationStore } from './organization';
import { useProjectStore } from './project';
import { useBrimletUserStore } from './user';

const KEY = 'brimlet-account';

/** What the stores held last time, if that was the same user. */
export function recallAccount(userId: string): Account | null {
  const account = recall(KEY, jsonOf(maybe(Account)));
  return account?.user.id === userId ? account : null;
}

export const forgetAccount = () => keepInBrowser(KEY, null);

function rememberAccount(): void {
  const user = useBrimletUserStore.getState();
  if (!user.id) return;
  // Functions of the stores don't survive the way through JSON.
  keepInBrowser(KEY, {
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
