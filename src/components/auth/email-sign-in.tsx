'use client';

import { type FormEvent, useState } from 'react';
import { toast } from 'sonner';
import { requestPasswordReset, signIn } from '@/src/actions/auth';
import { Spinner } from '@/src/components/kit/spinner';
import { enterApp } from './enter-app';
import {
  BackToEmail,
  checkEmail,
  checkPassword,
  EmailField,
  FormError,
  FormField,
  LinkButton,
  SubmitButton,
} from './form-parts';

const RESET_FAILED =
  'We couldn’t send the reset email. Please try again, or write to support if it keeps happening.';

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
  const [busy, setBusy] = useState<'signing-in' | 'resetting' | null>(null);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const refusal =
      checkEmail(email) ??
      (step === 'email' ? null : password ? checkPassword(password) : 'Please enter your password');
    setError(refusal);
    if (refusal) return;
    if (step === 'email') return setStep('password');

    setBusy('signing-in');
    try {
      const { session } = await signIn(email.trim(), password);
      if (!session) throw new Error('Sign in succeeded without an active session');
      await enterApp(session, 'email-login-success');
      toast.success('Welcome back! You have been signed in successfully.');
    } catch (failure) {
      const message = (failure as Error).message || 'Sign in failed';
      setError(message);
      toast.error(message);
      setBusy(null);
    }
  };

  const reset = async () => {
    if (!email.trim()) return toast.error('Please enter your email', { duration: 3000 });
    if (!/^\S+@\S+\.\S+$/.test(email.trim())) {
      return toast.error('Please enter a valid email', { duration: 10_000 });
    }
    setBusy('resetting');
    try {
      await requestPasswordReset(email.trim());
      toast.success(
        `A password reset email has been sent to your email: ${email.trim()}. Please check your email.`,
        { duration: 10_000, position: 'top-center' },
      );
    } catch (failure) {
      toast.error((failure as Error).message || RESET_FAILED, { duration: 10_000 });
    } finally {
      setBusy(null);
    }
  };

  return (
    <form onSubmit={submit} noValidate className="flex flex-col gap-4">
      {step === 'email' ? (
        <EmailField email={email} onEmail={onEmail} />
      ) : (
        <>
          <BackToEmail
            email={email.trim()}
            onClick={() => {
              setError(null);
              setStep('email');
            }}
          />
          {busy === 'resetting' ? (
            <Spinner label="Sending reset email..." className="h-10" />
          ) : (
            <FormField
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
      <SubmitButton busy={busy !== null} busyLabel={busy === 'resetting' ? 'Sign In' : 'Signing in...'}>
        {step === 'email' ? 'Continue' : 'Sign In'}
      </SubmitButton>
    </form>
  );
}
