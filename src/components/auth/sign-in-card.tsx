'use client';

import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { useBusy } from '@/src/components/kit';
import { Button } from '@/src/components/kit/button';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit/tabs';
import { CANCELLED, signInThroughBrowser } from './browser-sign-in';
import { EmailSignIn } from './email-sign-in';
import { EmailSignUp } from './email-sign-up';
import { enterApp } from './enter-app';
import { LinkButton } from './form-parts';
import { GoogleMark } from './google-mark';

/**
 * These values are also those of the tab triggers and contents below. The cast in onValueChange
 * hides a mismatch from the type checker, so change them together.
 */
type Tab = 'sign-in' | 'sign-up';

/**
 * Owns what has to outlive a switch between the two forms: the address, whether it is known to
 * have an account, and where a letter went. Passwords stay inside the forms and go with them.
 */
export function SignInCard() {
  const [tab, setTab] = useState<Tab>('sign-in');
  // Both forms show the same address: who picks the wrong one needn't type it again.
  const [email, setEmail] = useState('');
  // EmailSignIn reads this only when it mounts, so it has to be right at the moment its tab opens.
  const [hasAccount, setHasAccount] = useState(false);
  /** Where the letter went that has to be opened first. */
  const [letterTo, setLetterTo] = useState<string | null>(null);

  // Every change of tab goes through here, so that both states change in one render.
  // show('sign-in', true) opens the form at the password for a valid address; a click on a tab
  // leaves known false, and the form starts at the address.
  const show = (next: Tab, known = false) => {
    setHasAccount(known);
    setTab(next);
  };
  // Follows a sign-up that went through. The note about the letter stays through later changes of
  // tab, since nothing sets letterTo back; a further sign-up replaces the address in it.
  const signedUp = () => {
    toast.info('Please verify your email before signing in.', { duration: 7000 });
    setLetterTo(email.trim());
    show('sign-in', true);
  };

  return (
    <div className="w-full max-w-[22.5rem]">
      <GoogleSignIn />
      <div className="my-5 flex items-center gap-3 text-faint text-xs before:h-px before:flex-1 before:bg-border after:h-px after:flex-1 after:bg-border">
        or
      </div>
      <Tabs value={tab} onValueChange={(next) => show(next as Tab)}>
        <TabsList variant="segmented" aria-label="Account" className="mb-5">
          <TabsTrigger value="sign-in">Sign In</TabsTrigger>
          <TabsTrigger value="sign-up">Sign Up</TabsTrigger>
        </TabsList>
        <TabsContent value="sign-in">
          {letterTo ? (
            <p role="status" className="mb-4 rounded-md bg-muted px-3 py-2 text-muted-foreground">
              We sent an email to <b className="break-words font-medium text-foreground">{letterTo}</b>. Open
              the link in it, then sign in here.
            </p>
          ) : null}
          <EmailSignIn email={email} onEmail={setEmail} hasAccount={hasAccount} />
          <p className="mt-5 text-center text-muted-foreground">
            Don’t have an account? <LinkButton onClick={() => show('sign-up')}>Sign up</LinkButton>
          </p>
        </TabsContent>
        <TabsContent value="sign-up">
          <EmailSignUp
            email={email}
            onEmail={setEmail}
            onSuccess={signedUp}
            onSignIn={() => show('sign-in', true)}
          />
          <p className="mt-5 text-center text-muted-foreground">
            Already have an account? <LinkButton onClick={() => show('sign-in')}>Sign in</LinkButton>
          </p>
        </TabsContent>
      </Tabs>
    </div>
  );
}

/**
 * Signs in by way of the system's browser and then joins the same path as the email form, through
 * enterApp.
 */
function GoogleSignIn() {
  // A ref, because the cancel link and the cleanup on unmount must both reach the attempt under
  // way, and changing it needs no render.
  const attempt = useRef<AbortController | null>(null);
  // Whoever signed in by email meanwhile isn't to be taken to another account.
  useEffect(() => () => attempt.current?.abort(), []);

  const [busy, start] = useBusy(async () => {
    // A new controller for each attempt: an aborted signal stays aborted, so a used one would call
    // off the next attempt at once.
    const controller = new AbortController();
    attempt.current = controller;
    try {
      const tokens = await signInThroughBrowser(controller.signal);
      // Before the toast, since enterApp dismisses whatever toasts are open.
      await enterApp(tokens, 'google-login-success');
      toast.success('Welcome! You have been signed in with Google.');
    } catch (failure) {
      const message = messageOf(failure) || 'Google sign-in failed';
      // An attempt that was called off also ends in this catch. The user needs no error for that,
      // so this one message is passed over in silence.
      if (message !== CANCELLED) toast.error(message);
    }
  });

  return (
    <div>
      <Button
        variant="outline"
        size="lg"
        className="w-full text-base"
        onClick={start}
        loading={busy}
        icon={<GoogleMark />}
      >
        {busy ? 'Signing in...' : 'Continue with Google'}
      </Button>
      {busy ? (
        <p className="mt-2 text-center text-muted-foreground text-xs">
          Go on in your browser, or <LinkButton onClick={() => attempt.current?.abort()}>cancel</LinkButton>.
        </p>
      ) : null}
    </div>
  );
}
