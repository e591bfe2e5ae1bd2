/*
 * Checks an address and a password, and draws the fields, messages and buttons from which the
 * sign-in and sign-up forms are built. A check returns the text of its refusal, or null when there
 * is none, so a form can chain checks with ?? and pass the outcome to FormError. Nothing here
 * keeps state: values, errors and busy flags come in as props, and changes go back through
 * callbacks.
 */
import { ArrowLeft } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '@/src/components/kit/button';
import { cn } from '@/src/components/kit/cn';
import { ErrorNote } from '@/src/components/kit/error-note';
import { Input, Label } from '@/src/components/kit/field';

/** What both forms ask of an address before they go on. */
export function checkEmail(email: string): string | null {
  // Trimmed first, so a few spaces count as no address.
  if (!email.trim()) return 'Please enter your email';
  // Only an @ is asked for: 'jane' is refused, 'jane@home' goes on.
  return email.includes('@') ? null : 'Please enter a valid email';
}

/**
 * Counts the password as typed, spaces included: 'abcde' is refused with 5, 'abcdef' passes with
 * 6.
 */
export function checkPassword(password: string): string | null {
  return password.length < 6 ? 'Password must be at least 6 characters' : null;
}

/**
 * The id ties the label to the input, so it must be unique on the page. The other props are spread
 * last: a className given by the caller replaces the default one and isn't merged with it.
 */
export function AuthField({
  id,
  label,
  aside,
  ...rest
}: ComponentProps<'input'> & { id: string; label: string; aside?: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center justify-between">
        <Label htmlFor={id}>{label}</Label>
        {aside}
      </div>
      <Input id={id} className="h-10 px-3 text-base" {...rest} />
    </div>
  );
}

/**
 * Rendering on the server has no document; the typeof test makes this false there instead of
 * throwing.
 */
const isOnTabs = () =>
  typeof document !== 'undefined' && Boolean(document.activeElement?.matches('[role=tab]'));

/** With it both forms begin; only one of them is on the page. */
export function EmailField({ email, onEmail }: { email: string; onEmail: (email: string) => void }) {
  return (
    <AuthField
      id="email"
      label="Email"
      type="email"
      autoComplete="email"
      // Arrows on the tabs above look at both forms first.
      autoFocus={!isOnTabs()}
      placeholder="jane@example.com"
      value={email}
      onChange={(event) => onEmail(event.target.value)}
    />
  );
}

/** The way back to the address, with the address itself in it. */
export function BackToEmail({ email, onClick }: { email: string; onClick: () => void }) {
  return (
    <button
      type="button"
      aria-label={`← Change the address ${email}`}
      title="Change the address"
      onClick={onClick}
      className="bm-focus -mx-1.5 flex h-7 max-w-full items-center gap-1.5 self-start rounded-sm px-1.5 text-muted-foreground hover:bg-accent hover:text-foreground"
    >
      <ArrowLeft aria-hidden="true" className="size-4 shrink-0" />
      <span className="truncate">{email}</span>
    </button>
  );
}

/**
 * While busy, the label gives way to busyLabel and the button shows as loading. Its type lets
 * Enter in a field submit the form too.
 */
export function SubmitButton({
  busy,
  busyLabel,
  children,
}: {
  busy: boolean;
  busyLabel: string;
  children: ReactNode;
}) {
  return (
    <Button type="submit" size="lg" className="w-full text-base" loading={busy}>
      {busy ? busyLabel : children}
    </Button>
  );
}

export function FormError({ error }: { error: string | null }) {
  return error ? <ErrorNote compact reason={error} className="text-xs [&_svg]:mt-0.5" /> : null;
}

/**
 * Defaults to type button, because a plain button inside a form, such as 'Forgot password?' in the
 * sign-in form, would submit it.
 */
export function LinkButton({ className, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn('bm-focus rounded-sm font-medium text-link hover:underline', className)}
      {...rest}
    />
  );
}
