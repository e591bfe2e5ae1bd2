'use client';

import { useRouter } from 'next/navigation';
import { useEffect } from 'react';
import { signOut, useAuth } from '@/src/auth/auth-context';
import { WaitingForCloud } from '@/src/components/common/waiting-for-cloud';
import { BrimletMark } from '@/src/components/kit/brand';
import { Button } from '@/src/components/kit/button';
import { cn } from '@/src/components/kit/cn';
import { ErrorNote } from '@/src/components/kit/error-note';
import { Spinner } from '@/src/components/kit/spinner';
import { prepareFrame } from '@/src/components/shell/frame';
import { useRetry } from '@/src/quarn-client/shared-read';
import { useBootstrapStore } from '@/src/stores/bootstrap';
import { HeroBackdrop } from './hero-backdrop';
import { SideSections } from './side-sections';
import { SignInCard } from './sign-in-card';

/**
 * The reasons that the sign-in forms hand to enterApp. While the account loads for one of these,
 * the page keeps the card on screen, so that the form which started it can still report a failure.
 */
const FORM_REASONS = ['email-login-success', 'google-login-success'];

/** The first page of every window: on to the workspace for who is signed in, else the sign-in card. */
export function EntryPage() {
  const router = useRouter();
  const { status, session } = useAuth();
  const { status: loaded, reason, error, sessionEnded, bootstrap } = useBootstrapStore();
  const signedIn = status === 'authenticated' && session !== null;

  // Starts a load from 'idle' only. After an error nothing is restarted here; that is left to
  // again, below.
  useEffect(() => {
    if (signedIn && loaded === 'idle') void bootstrap({ reason: 'app-start', session });
  }, [signedIn, loaded, session, bootstrap]);

  // Replaces the history entry instead of adding one, so going back from the workspace doesn't
  // land on this page.
  useEffect(() => {
    if (signedIn && loaded === 'ready') router.replace('/home');
  }, [signedIn, loaded, router]);

  // Gets the workspace route ready while somebody is still signing in, so the change of page has
  // less to wait for.
  useEffect(() => {
    router.prefetch('/home');
    prepareFrame();
  }, [router]);

  // An ended session is given up, not tried again: the retry below is switched off for the same
  // flag.
  useEffect(() => {
    if (sessionEnded) void signOut();
  }, [sessionEnded]);

  // Serves the automatic retry and the button of the error note alike. It does nothing without a
  // session, and passes force because the store is no longer idle by then.
  const again = () => session && void bootstrap({ reason: 'app-start', session, force: true });
  useRetry(signedIn && loaded === 'error' && !sessionEnded, again);

  // Comes before the check of the reason, so a sign-in through the forms also ends on this screen
  // until the route has changed.
  if (signedIn && loaded === 'ready') {
    return (
      <Waiting>
        <Spinner label="Taking you to your workspace..." className="text-base" />
      </Waiting>
    );
  }
  // A reason of null becomes '', which isn't in the list, so a plain start of the app waits here.
  // With 'email-login-success' this is passed over and the card below stays mounted.
  if (signedIn && !FORM_REASONS.includes(reason ?? '')) {
    // Without an error the load is pending or not yet begun; with one, the user can try again or
    // sign out to use another account.
    if (!error) return <CheckingSession />;
    return (
      <Waiting>
        <div className="w-full max-w-md space-y-3">
          <ErrorNote reason={error} onRetry={again} />
          <Button variant="link" className="px-0" onClick={() => void signOut()}>
            Sign in with another account
          </Button>
        </div>
      </Waiting>
    );
  }
  // While the page doesn't know yet, the stored cookies decide which of the two is seen.
  const checking = status === 'checking';
  // While checking, both views are rendered and their classes decide which is seen. The null keeps
  // the first place in the fragment, so the sign-in page isn't mounted anew once the status is
  // known, and what was typed in it survives.
  return (
    <>
      {checking ? (
        <div className="if-session h-full">
          <CheckingSession />
        </div>
      ) : null}
      <div className={cn('h-full', checking && 'if-no-session')}>
        <SignInPage />
      </div>
    </>
  );
}

/**
 * The side panel appears from the lg breakpoint up; below it the card has the whole width.
 */
function SignInPage() {
  return (
    <div className="grid h-full min-h-[40rem] grid-cols-1 lg:grid-cols-[minmax(26rem,5fr)_7fr]">
      <main className="relative flex flex-col items-center justify-center px-8 py-16">
        <div className="drag absolute inset-x-0 top-0 h-8" />
        <div className="mb-8 flex w-full max-w-[22.5rem] flex-col gap-4">
          <BrimletMark size={40} />
          <div>
            <h1 className="font-semibold text-2xl">Welcome to Brimlet</h1>
            <p className="mt-1 text-base text-muted-foreground">
              A team of AI agents, at work on your own computer.
            </p>
          </div>
        </div>
        <SignInCard />
      </main>
      <aside className="hidden p-3 pl-0 lg:block">
        <HeroBackdrop className="h-full rounded-xl px-14 py-16">
          <SideSections />
        </HeroBackdrop>
      </aside>
    </div>
  );
}

function CheckingSession() {
  return (
    <Waiting>
      <WaitingForCloud label="Checking your session..." />
    </Waiting>
  );
}

/**
 * The shared frame of the states in which no form is shown: checking, failed, and on the way to
 * the workspace.
 */
function Waiting({ children }: { children: React.ReactNode }) {
  return (
    <HeroBackdrop className="drag flex h-full flex-col items-center justify-center gap-5 px-8 pb-40">
      <BrimletMark size={48} />
      {children}
    </HeroBackdrop>
  );
}
