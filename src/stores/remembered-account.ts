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
  try {
    const account = JSON.parse(localStorage.getItem(KEY) ?? 'null') as Remembered | null;
    if (account?.user?.id !== userId) return false;
    useBrimletUserStore.setState(account.user);
    useBrimletOrganizationStore.setState(account.organization);
    useProjectStore.setState(account.project);
    return true;
  } catch {
    return false;
  }
}

export function forgetAccount(): void {
  localStorage.removeItem(KEY);
}

function remember(): void {
  const user = useBrimletUserStore.getState();
  if (!user.id) return;
  const account = {
    user,
    organization: useBrimletOrganizationStore.getState(),
    project: useProjectStore.getState(),
  };
  try {
    // Functions of the stores don't survive the way through JSON.
    localStorage.setItem(KEY, JSON.stringify(account));
  } catch {
    // The next start reads the cloud first.
  }
}

if (typeof window !== 'undefined') {
  for (const store of [useBrimletUserStore, useBrimletOrganizationStore, useProjectStore]) {
    store.subscribe(remember);
  }
}
