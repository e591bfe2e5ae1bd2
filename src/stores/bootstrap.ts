import { create } from 'zustand';
import type { Account } from '@/common/records/account';
import { loadAccount } from '@/src/actions/account';
import { CloudError } from '@/src/actions/cloud-error';
import { connectComputer } from '@/src/auth/connect-computer';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { forgetApps } from '@/src/quarn-client/last-apps';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { belongTo, haveArrived, isArriving } from '@/src/quarn-client/remembered-person';
import { enterOrganization, useBrimletOrganizationStore } from './organization';
import { pinProject, useProjectStore } from './project';
import { forgetAccount, recallAccount } from './remembered-account';
import { useBrimletUserStore } from './user';

export type BootstrapReason = 'app-start' | 'email-login-success' | 'google-login-success';
type BootstrapStatus = 'idle' | 'loading' | 'ready' | 'error';

interface BootstrapState {
  status: BootstrapStatus;
  reason: BootstrapReason | null;
  /** For the user. */
  error: string | null;
  /** The cloud no longer knows the session. */
  sessionEnded: boolean;
  loggingOut: boolean;
  /** Fills the stores for the signed-in user; answers the status it came to. */
  bootstrap: (options: {
    reason: BootstrapReason;
    session: { user: { id: string } };
    /** Also when one is under way or done. */
    force?: boolean;
  }) => Promise<BootstrapStatus>;
  /** Called ahead of signing out, so that no page takes the missing session for a fault. */
  beginLogout: () => void;
  reset: () => void;
}

const START = { status: 'idle', reason: null, error: null, sessionEnded: false, loggingOut: false } as const;

let running: Promise<BootstrapStatus> | null = null;

/** What the app needs to know about the signed-in user before it can show the frame. */
export const useBootstrapStore = create<BootstrapState>()((set, get) => ({
  ...START,

  async bootstrap({ reason, session, force = false }) {
    if (running && !force) return running;
    if (get().status === 'ready' && !force) return 'ready';
    belongTo(session.user.id);
    const remembered = isArriving() ? null : recallAccount(session.user.id);
    if (remembered) {
      fillStores(remembered);
      // The frame stands at once with what was true last time; the cloud's answer follows.
      set({ ...START, status: 'ready', reason });
    } else {
      set({ ...START, status: 'loading', reason });
    }
    const run = load(session.user.id, remembered !== null).then((outcome) => {
      if (running !== run) return get().status;
      running = null;
      if (get().loggingOut) return get().status;
      set(outcome);
      return outcome.status;
    });
    running = run;
    return remembered ? 'ready' : run;
  },

  beginLogout: () => set({ loggingOut: true }),

  reset() {
    running = null;
    forgetAccount();
    forgetApps();
    useBrimletUserStore.getState().clearUserStore();
    useBrimletOrganizationStore.getState().clearOrganizationStore();
    useProjectStore.getState().clearProjectStore();
    belongTo(null);
    clearSharedReads();
    set(START);
  },
}));

type Outcome = Pick<BootstrapState, 'status' | 'error' | 'sessionEnded'>;

async function load(userId: string, standing: boolean): Promise<Outcome> {
  const ready: Outcome = { status: 'ready', error: null, sessionEnded: false };
  const open = useProjectStore.getState().id;
  try {
    const account = await loadAccount(open);
    // Whoever opened another project meanwhile stays there.
    if (useProjectStore.getState().id === open) fillStores(account);
    const project = useProjectStore.getState();
    await pinProject(project);
    const connected = connectComputer(userId, project.id).finally(haveArrived);
    // The first time, the pages would ask a daemon that nobody signed in yet.
    if (!standing) await connected;
    void quarnApi()
      ?.ensureCli()
      .catch(() => {});
    return ready;
  } catch (error) {
    haveArrived();
    const failure = error instanceof CloudError ? error : null;
    if (failure?.status === 401) return { status: 'error', error: failure.message, sessionEnded: true };
    if (standing) return ready;
    return {
      status: 'error',
      error: failure?.message ?? 'Unable to initialize the desktop app',
      sessionEnded: false,
    };
  }
}

function fillStores({ user, organization, project }: Account): void {
  const { id, email, full_name, image_url } = user;
  useBrimletUserStore.getState().updateUserStore({ id, email, full_name, image_url });
  if (organization) enterOrganization(organization);
  if (project) useProjectStore.getState().updateProjectStore(project);
  else useProjectStore.getState().clearProjectStore();
}
