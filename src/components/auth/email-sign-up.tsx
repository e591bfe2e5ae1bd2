'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { signUp } from '@/src/actions/auth';
import { trackUserSignedUp } from '@/src/analytics/analytics';
import { Form, useBusy } from '@/src/components/kit';
import {
  AuthField,
  BackToEmail,
  checkEmail,
  checkPassword,
  EmailField,
  FormError,
  SubmitButton,
} from './form-parts';

/**
 * Both steps share one submit: the first only checks the address and opens the details, the second
 * creates the account. Nothing is sent to signUp before the second.
 */
export function EmailSignUp({
  email,
  onEmail,
  onSuccess,
  onSignIn,
}: {
  email: string;
  onEmail: (email: string) => void;
  /** Leads on to the other form; this one starts anew when it is next shown. */
  onSuccess: () => void;
  onSignIn: () => void;
}) {
  const [step, setStep] = useState<'email' | 'details'>('email');
  const [fullName, setFullName] = useState('');
  const [password, setPassword] = useState('');
  const [again, setAgain] = useState('');
  const [error, setError] = useState<string | null>(null);

  // Reached in two ways: signUp answers that the address is taken, or it fails with a message that
  // says so. Name and address stay, both passwords are emptied, and the toast offers the way to
  // the other form.
  const taken = () => {
    setPassword('');
    setAgain('');
    toast.warning('An account with this email already exists. Please sign in instead.', {
      action: { label: 'Sign in', onClick: onSignIn },
    });
  };

  const [busy, submit] = useBusy(async () => {
    // The first refusal wins: address, then equality, then length. 'abcdef' and 'abcdeg' don't
    // match; 'abc' twice matches but is too short. Two empty passwords match as well and are
    // refused for their length.
    const refusal =
      checkEmail(email) ??
      (step === 'email' ? null : password === again ? checkPassword(password) : "Passwords don't match");
    setError(refusal);
    if (refusal) return;
    // Ends the run here, so the address step never reaches signUp.
    if (step === 'email') return setStep('details');

    try {
      // A name of nothing but spaces trims to '' and is passed as undefined, not as an empty name.
      const account = await signUp(email.trim(), password, fullName.trim() || undefined);
      // Has to return before the two calls below, or a taken address would be counted as a new
      // sign-up and lead on to the note about a letter.
      if (account.taken) return taken();
      trackUserSignedUp({ provider: 'email' });
      onSuccess();
    } catch (failure) {
      // Failures of the call go to a toast; error holds only what the checks above refused.
      const message = messageOf(failure) || 'Sign up failed';
      // 'User already registered' and 'account already exists' both count as a taken address; any
      // other text is shown as it is.
      if (/already (registered|exists)/.test(message)) taken();
      else toast.error(message);
    }
  });

  return (
    <Form onSubmit={submit} noValidate className="flex flex-col gap-4">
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
          <AuthField
            id="sign-up-name"
            label="Full Name"
            autoComplete="name"
            autoFocus
            placeholder="Jane Doe"
            value={fullName}
            onChange={(event) => setFullName(event.target.value)}
          />
          <AuthField
            id="sign-up-password"
            label="Password"
            type="password"
            autoComplete="new-password"
            placeholder="At least 6 characters"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
          <AuthField
            id="sign-up-again"
            label="Confirm Password"
            type="password"
            autoComplete="new-password"
            placeholder="Confirm your password"
            value={again}
            onChange={(event) => setAgain(event.target.value)}
          />
        </>
      )}
      <FormError error={error} />
      <SubmitButton busy={busy} busyLabel="Creating account...">
        {step === 'email' ? 'Continue' : 'Create Account'}
      </SubmitButton>
    </Form>
  );
}
