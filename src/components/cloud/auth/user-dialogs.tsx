'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import type { EndUser } from '@/common/records/end-user';
import { Checkbox, Field, Input } from '@/src/components/kit';
import { RETRY_NOTE } from '@/src/components/records/cloud-calls';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { trimmed } from './auth-text.pure';

/**
 * One text for both dialogs. Their checks compare the length with 8: seven characters are refused,
 * eight pass.
 */
const TOO_SHORT = 'Password must be at least 8 characters.';

/**
 * A controlled field without state of its own or any check: the value goes to the dialog as typed,
 * and the length is judged on submit. `new-password` tells the browser that this isn't a place for
 * a saved password.
 */
function PasswordField({
  label,
  value,
  onChange,
  focused,
}: {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /**
   * Set where the password is the only field. When a user is added, the email field takes the
   * focus instead.
   */
  focused?: boolean;
}) {
  return (
    <Field label={label}>
      {(control) => (
        <Input
          {...control}
          type="password"
          autoComplete="new-password"
          placeholder="At least 8 characters"
          autoFocus={focused}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </Field>
  );
}

/**
 * Creates a user with an email and a password. The inputs live in this component's state, so they
 * are gone once the parent unmounts it.
 */
export function AddUserDialog({
  projectId,
  onClose,
  onAdded,
}: {
  projectId: string;
  onClose: () => void;
  onAdded: () => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write, refuse } = useWrite(RETRY_NOTE);
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const [name, setName] = useState('');
  // Starts ticked: unless the box is cleared, the new user is posted as verified.
  const [emailVerified, setVerified] = useState(true);
  const add = async () => {
    // The checks run in order and stop at the first failure, so with both fields empty only the
    // email is asked for. No request is sent until both pass.
    if (!email.trim()) return refuse('Email is required.');
    if (password.length < 8) return refuse(TOO_SHORT);
    // Email and name are trimmed, the password is not: spaces in it count towards its length and
    // are sent. A name for which `trimmed` gives nothing is passed as undefined.
    const body = { email: email.trim(), password, name: trimmed(name) ?? undefined, emailVerified };
    const path = to('/projects/:projectId/auth/users', { projectId });
    // A failed write ends here, and the dialog stays open with its values for another try.
    if (!(await write(() => call({ path, method: 'POST', body }), 'Failed to add user.'))) return;
    toast.success('User added');
    // The parent hears of the new user before the dialog is closed, and neither call is made after
    // a failure.
    onAdded();
    onClose();
  };
  return (
    <EditorDialog
      title="Add user"
      width="narrow"
      busy={busy}
      problem={problem}
      submitLabel={busy ? 'Adding…' : 'Add user'}
      onSubmit={add}
      onClose={onClose}
    >
      <div className="space-y-3">
        <Field label="Email">
          {(control) => (
            <Input
              {...control}
              type="email"
              placeholder="ada@example.com"
              autoFocus
              value={email}
              onChange={({ target }) => setEmail(target.value)}
            />
          )}
        </Field>
        <PasswordField label="Password" value={password} onChange={setPassword} />
        <Field
          label={
            <>
              Name <span className="font-normal text-faint">(optional)</span>
            </>
          }
        >
          {(control) => (
            <Input
              {...control}
              placeholder="Full name"
              value={name}
              onChange={({ target }) => setName(target.value)}
            />
          )}
        </Field>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the box inside is its control */}
        <label className="flex items-center gap-2 text-sm">
          <Checkbox checked={emailVerified} onCheckedChange={(next) => setVerified(next === true)} />
          Mark email as verified
        </label>
      </div>
    </EditorDialog>
  );
}

/**
 * Sets a new password for an existing user without asking for the old one. The user's name, or
 * else the email, stands under the title to show whose password it is.
 */
export function ResetPasswordDialog({
  projectId,
  user,
  onClose,
}: {
  projectId: string;
  user: EndUser;
  onClose: () => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write, refuse } = useWrite(RETRY_NOTE);
  const [password, setPassword] = useState('');
  const save = async () => {
    // The same limit as for a new user, checked on the untrimmed value that is then sent.
    if (password.length < 8) return refuse(TOO_SHORT);
    const path = to('/projects/:projectId/auth/users/:userId/password', { projectId, userId: user.id });
    const send = () => call({ path, method: 'POST', body: { password } });
    // Only a successful write closes the dialog; otherwise the typed password stays in the field.
    if (!(await write(send, 'Failed to update password.'))) return;
    toast.success('Password updated');
    onClose();
  };
  return (
    <EditorDialog
      title="Reset password"
      description={trimmed(user.name) ?? trimmed(user.email) ?? undefined}
      width="narrow"
      busy={busy}
      problem={problem}
      submitLabel={busy ? 'Updating…' : 'Update password'}
      onSubmit={save}
      onClose={onClose}
    >
      <PasswordField label="New password" value={password} onChange={setPassword} focused />
    </EditorDialog>
  );
}
