'use client';

import { useRouter } from 'next/navigation';
import { useEffect } from 'react';
import { signOut, useAuth } from '@/src/auth/auth-context';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { useBootstrapStore } from '@/src/stores/bootstrap';
import { HeroBackdrop } from './hero-backdrop';
import { SideSections } from './side-sections';
import { SignInCard } from './sign-in-card';

const FORM_REASONS = ['email-login-success', 'google-login-success'];

/** The first page of every window: on to the workspace for who is signed in, else the sign-in card. */
export function EntryPage({ storedSession }: { storedSession: boolean }) {
  const router = useRouter();
  const { status, session } = useAuth();
  const { status: loaded, reason, error, sessionEnded, bootstrap } = useBootstrapStore();
  const signedIn = status === 'authenticated' && session !== null;

  useEffect(() => {
    if (signedIn && loaded === 'idle') void bootstrap({ reason: 'app-start', session });
  }, [signedIn, loaded, session, bootstrap]);

  useEffect(() => {
    if (signedIn && loaded === 'ready') router.replace('/home');
  }, [signedIn, loaded, router]);

  useEffect(() => {
    if (signedIn && sessionEnded) void signOut();
  }, [signedIn, sessionEnded]);

  if (signedIn && loaded === 'ready') return <Waiting label="Taking you to your workspace..." />;
  const formGoesOn = signedIn && FORM_REASONS.includes(reason ?? '');
  // Before the page knows, the server's look at the cookies tells which of the two it will be.
  const checking = (status === 'checking' && storedSession) || signedIn;
  if (checking && !formGoesOn) {
    return (
      <Waiting label={error ? undefined : 'Checking your session...'}>
        {error ? (
          <div className="w-full max-w-md space-y-3">
            <ErrorNote
              reason={error}
              onRetry={() => session && void bootstrap({ reason: 'app-start', session, force: true })}
            />
            <Button variant="link" className="px-0" onClick={() => void signOut()}>
              Sign in with another account
            </Button>
          </div>
        ) : null}
      </Waiting>
    );
  }
  return (
    <div className="grid h-full min-h-[40rem] grid-cols-1 lg:grid-cols-[minmax(26rem,5fr)_7fr]">
      <main className="drag relative flex flex-col items-center justify-center px-8 py-16">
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

function Waiting({ label, children }: { label?: string; children?: React.ReactNode }) {
  return (
    <HeroBackdrop className="drag flex h-full flex-col items-center justify-center gap-5 px-8 pb-40">
      <BrimletMark size={48} />
      {label ? <Spinner label={label} className="text-base" /> : null}
      {children}
    </HeroBackdrop>
  );
}
