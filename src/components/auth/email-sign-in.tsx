'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { emailProblem } from '@/common/text/email-address.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { requestPasswordReset, signIn } from '@/src/actions/auth';
import { Form } from '@/src/components/kit/field';
import { Spinner } from '@/src/components/kit/spinner';
import { LEAVING, useBusy } from '@/src/components/kit/use-busy';
import { enterApp } from './enter-app';
import {
  AuthField,
  BackToEmail,
  checkEmail,
  checkPassword,
  EmailField,
  FormError,
  LinkButton,
  SubmitButton,
} from './form-parts';

/**
 * Stands in only when messageOf yields an empty text for the failure; otherwise the failure's own
 * message is shown.
 */
const RESET_FAILED =
  'We couldn’t send the reset email. Please try again, or write to support if it keeps happening.';

/**
 * One form in two steps, both sent through submit: the first settles the address, the second the
 * password. The address belongs to the caller, while step, password and error live here and are
 * lost when the form leaves the page.
 */
export function EmailSignIn({
  email,
  onEmail,
  hasAccount,
}: {
  email: string;
  onEmail: (email: string) => void;
  /** The address is known to have an account, so only the password is left to ask for. */
  hasAccount: boolean;
}) {
  const [step, setStep] = useState<'email' | 'password'>(
    hasAccount && !checkEmail(email) ? 'password' : 'email',
  );
  const [password, setPassword] = useState('');
  const [error, setError] = useState<string | null>(null);

  const [signingIn, enter] = useBusy(async () => {
    try {
      const { session } = await signIn(email.trim(), password);
      // Thrown inside the try on purpose: an answer without a session ends in the catch below like
      // any other failure.
      if (!session) throw new Error('Sign in succeeded without an active session');
      // Must come before the toast. enterApp throws when the account can't be loaded, and it
      // dismisses all toasts at its end, so a welcome shown earlier would vanish at once.
      await enterApp(session, 'email-login-success');
      toast.success('Welcome back! You have been signed in successfully.');
      return LEAVING;
    } catch (failure) {
      const message = messageOf(failure) || 'Sign in failed';
      setError(message);
      toast.error(message);
    }
  });
  const submit = () => {
    // The address is checked in both steps, the password only in the second. There '' gives
    // 'Please enter your password', 'abc' gives the message about 6 characters, and 'abcdef' gives
    // null, so enter runs.
    const refusal =
      checkEmail(email) ??
      (step === 'email' ? null : password ? checkPassword(password) : 'Please enter your password');
    // Null is set too, which clears the message of an earlier attempt.
    setError(refusal);
    if (refusal) return;
    if (step === 'email') setStep('password');
    else void enter();
  };

  // Success and failure are told by toast alone; error stays as it was. While this runs a spinner
  // takes the place of the password field, but the typed password stays in state.
  const [resetting, requestReset] = useBusy(async () => {
    try {
      await requestPasswordReset(email.trim());
      toast.success(
        `A password reset email has been sent to your email: ${email.trim()}. Please check your email.`,
        { duration: 10_000, position: 'top-center' },
      );
    } catch (failure) {
      toast.error(messageOf(failure) || RESET_FAILED, { duration: 10_000 });
    }
  });
  const reset = () => {
    if (!email.trim()) return toast.error('Please enter your email', { duration: 3000 });
    // The address has so far passed only checkEmail, which asks for little more than an @, so it
    // gets a second check before a letter is requested.
    if (emailProblem(email)) {
      return toast.error('Please enter a valid email', { duration: 10_000 });
    }
    void requestReset();
  };

  return (
    <Form onSubmit={submit} noValidate className="flex flex-col gap-4">
      {step === 'email' ? (
        <EmailField email={email} onEmail={onEmail} />
      ) : (
        <>
          <BackToEmail
            email={email.trim()}
            onClick={() => {
              // The message belongs to the step being left. The password is kept for the way back.
              setError(null);
              setStep('email');
            }}
          />
          {resetting ? (
            <Spinner label="Sending reset email..." className="h-10" />
          ) : (
            <AuthField
              id="sign-in-password"
              label="Password"
              type="password"
              autoComplete="current-password"
              autoFocus
              value={password}
              onChange={(event) => setPassword(event.target.value)}
              aside={
                <LinkButton className="text-xs" onClick={reset}>
                  Forgot password?
                </LinkButton>
              }
            />
          )}
        </>
      )}
      <FormError error={error} />
      <SubmitButton busy={signingIn || resetting} busyLabel={resetting ? 'Sign In' : 'Signing in...'}>
        {step === 'email' ? 'Continue' : 'Sign In'}
      </SubmitButton>
    </Form>
  );
}
