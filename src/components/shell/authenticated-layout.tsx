'use client';

import { usePathname, useRouter } from 'next/navigation';
import { type ReactNode, useEffect } from 'react';
import { toast } from 'sonner';
import { signOut, useAuth } from '@/src/auth/auth-context';
import { ApprovalCenterProvider } from '@/src/components/approvals/approval-center';
import { loadResolvedApps } from '@/src/components/common/resolved-apps';
import { WaitingForCloud } from '@/src/components/common/waiting-for-cloud';
import { Button, ErrorNote } from '@/src/components/kit';
import { isQuarnVisible } from '@/src/constants/features';
import { useRetry } from '@/src/quarn-client/shared-read';
import { useBootstrapStore } from '@/src/stores/bootstrap';
import { useDesktopShellStore } from '@/src/stores/shell';
import { useSubAgentStore } from '@/src/stores/sub-agents';
import { BrimletShell } from './brimlet-shell';
import { RequestNotices } from './request-notices';
import { WorkflowTriggers } from './workflow-triggers';

/** It was ended elsewhere: this computer is signed out too, and its owner is told why. */
function endSession(): void {
  toast.info('Your session has ended. Sign in again to go on.');
  void signOut();
}

/** The signed-in frame around a page. Whoever isn't signed in goes to the first page. */
export function AuthenticatedLayout({
  children,
  hideShellHeader = false,
  hideShellBloom = false,
}: {
  children: ReactNode;
  hideShellHeader?: boolean;
  hideShellBloom?: boolean;
}) {
  const router = useRouter();
  const path = usePathname();
  const { status, session } = useAuth();
  const { status: loaded, error, sessionEnded, bootstrap } = useBootstrapStore();
  // Fits `/quarn` and what lies below it, but not a path such as `/quarns`.
  const hidden = !isQuarnVisible() && /^\/quarn(\/|$)/.test(path);

  useEffect(() => {
    void useDesktopShellStore.persist.rehydrate();
    void loadResolvedApps();
  }, []);

  useEffect(() => {
    if (loaded === 'ready') void useSubAgentStore.getState().loadAgents();
  }, [loaded]);

  useEffect(() => {
    if (status === 'signed-out') {
      // Read at this moment and not subscribed to, so a change of `loggingOut` alone doesn't run
      // the effect again. A frame that was ready while nobody was logging out means that the
      // session ended elsewhere; in the other cases the owner is led to the first page without a
      // message.
      const { status: shown, loggingOut } = useBootstrapStore.getState();
      if (shown === 'ready' && !loggingOut) endSession();
      // Only 'idle' starts the first load: the effect runs again with each change of `loaded`, and
      // without this check it would start another load after an error.
      router.replace('/');
    } else if (session && loaded === 'idle') void bootstrap({ reason: 'app-start', session });
  }, [status, session, loaded, bootstrap, router]);

  useEffect(() => {
    // The bootstrap store can report the end as well. Leaving the page is then up to the effect
    // above, once the status is 'signed-out'.
    if (sessionEnded) endSession();
  }, [sessionEnded]);

  useEffect(() => {
    if (hidden) router.replace('/home');
  }, [hidden, router]);

  // The effect above doesn't start from 'error', so a new try has to come from here, by the button
  // or by useRetry. Without a session it does nothing.
  const again = () => session && void bootstrap({ reason: 'app-start', session, force: true });
  useRetry(loaded === 'error' && !sessionEnded, again);

  if (loaded === 'error') {
    return (
      <div className="drag grid h-full place-items-center p-8">
        <div className="w-full max-w-md space-y-3">
          <h1 className="font-semibold text-lg">Couldn't load your project</h1>
          <ErrorNote reason={error} />
          <div className="flex gap-2">
            <Button size="sm" onClick={again}>
              Try again
            </Button>
            <Button size="sm" variant="ghost" onClick={() => void signOut()}>
              Log out
            </Button>
          </div>
        </div>
      </div>
    );
  }
  // Everything has to hold before the page is mounted, so `children` and the parts beside the
  // shell can count on a loaded project and a session. A hidden page waits here too until the path
  // has changed to `/home`.
  if (loaded !== 'ready' || status !== 'authenticated' || hidden) {
    return (
      <div className="drag grid h-full place-items-center">
        <WaitingForCloud label={loaded === 'loading' ? 'Loading your project…' : undefined} />
      </div>
    );
  }
  return (
    <ApprovalCenterProvider>
      <BrimletShell hideHeader={hideShellHeader} hideBloom={hideShellBloom}>
        {children}
      </BrimletShell>
      <WorkflowTriggers />
      <RequestNotices />
    </ApprovalCenterProvider>
  );
}
