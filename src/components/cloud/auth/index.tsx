'use client';

import { Cloud, KeyRound, MonitorSmartphone, Plus, UserRound, Users } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { EndUser, EndUserSession, SignInOwner, SignIn as SignInState } from '@/common/records/end-user';
import { OutsidePage } from '@/common/records/outside-page';
import { listOf } from '@/common/records/schema';
import { shortDate, userAge } from '@/common/text/relative-time.pure';
import { useViewMode } from '@/src/components/cloud/database/view-mode-toggle';
import type { TableViewMode } from '@/src/components/cloud/table-schema.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  ConfirmDialog,
  cn,
  EmptyState,
  ErrorNote,
  Spinner,
  StatusPill,
  useBusy,
  useBusyWith,
  useScrolledTo,
} from '@/src/components/kit';
import { toldChange } from '@/src/components/records/cloud-calls';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { SignInProvidersList } from './sign-in-providers';
import { AddUserDialog, ResetPasswordDialog } from './user-dialogs';
import { type RowAction, UserLines, UserTable } from './user-list';

/** How people sign in to a project's apps, and who does. */
export function CloudAuthPanel({ projectId, isAdvanced }: { projectId: string; isAdvanced?: boolean }) {
  // Decides between the offer to turn sign-in on and the full panel. TurnOn gets this read's
  // reload, so a successful change brings a new answer, and that answer switches the view.
  const state = useQuarnFetch(to('/projects/:projectId/auth', { projectId }), { reads: SignInState });
  if (state.loading) return <Spinner label="Reading who can sign in…" />;
  // Tests the data, not the error: if a reload fails while the hook still holds an earlier answer,
  // the panel stays instead of giving way to the error.
  if (!state.data) return <ErrorNote reason={state.error?.message} onRetry={state.reload} />;
  return state.data.enabled ? (
    <SignIn projectId={projectId} isAdvanced={isAdvanced} />
  ) : (
    <TurnOn projectId={projectId} onDone={state.reload} />
  );
}

export default CloudAuthPanel;

function TurnOn({ projectId, onDone }: { projectId: string; onDone: () => void }) {
  const [busy, turnOn] = useBusy(async () => {
    const path = to('/projects/:projectId/auth', { projectId });
    const change = askDaemon({ path, method: 'PATCH', body: { enabled: true } });
    const { problem } = await toldChange(change, { failed: 'Sign-in couldn’t be turned on.' });
    // After a failure the state isn't read again, and the button stays for another try.
    if (!problem) onDone();
  });
  return (
    <EmptyState
      icon={<Users />}
      title="Nobody signs in yet"
      action={
        <Button size="sm" onClick={turnOn} loading={busy}>
          Turn on sign-in
        </Button>
      }
    >
      Turned on, your apps can offer accounts, and you see here who has one.
    </EmptyState>
  );
}

type Tab = 'users' | 'sessions' | 'providers';

function SignIn({ projectId, isAdvanced }: { projectId: string; isAdvanced?: boolean }) {
  // Both lists are read at once, whichever tab is open: the tab buttons show their counts, and the
  // sessions need the users to put names to their user ids.
  const users = useQuarnFetch(to('/projects/:projectId/auth/users', { projectId }), {
    reads: listOf(EndUser),
  });
  const sessions = useQuarnFetch(to('/projects/:projectId/auth/sessions', { projectId }), {
    reads: listOf(EndUserSession),
  });
  const [tab, setTab] = useState<Tab>('users');
  const [mode, toggle] = useViewMode(isAdvanced);
  const [isAdding, add] = useState(false);
  // Reads both lists again, since an action in one can alter the other: signing a user out
  // everywhere starts in the users tab but ends entries of the sessions tab.
  const reload = () => {
    users.reload();
    sessions.reload();
  };
  return (
    <div className="space-y-4">
      <div className="flex flex-wrap items-center gap-2">
        <div className="flex gap-1">
          <AuthTabButton
            active={tab === 'users'}
            onClick={() => setTab('users')}
            icon={<UserRound />}
            label="Users"
            count={users.data?.length}
          />
          <AuthTabButton
            active={tab === 'sessions'}
            onClick={() => setTab('sessions')}
            icon={<MonitorSmartphone />}
            label="Signed in"
            count={sessions.data?.length}
          />
          <AuthTabButton
            active={tab === 'providers'}
            onClick={() => setTab('providers')}
            icon={<KeyRound />}
            label="Providers"
          />
        </div>
        <Ownership projectId={projectId} />
        {tab === 'users' ? (
          <>
            {toggle}
            <Button size="sm" onClick={() => add(true)}>
              <Plus aria-hidden="true" />
              Add user
            </Button>
          </>
        ) : null}
      </div>
      {tab === 'users' ? (
        <Read of={users} loading="Reading the users…">
          {(all) => <UserSection projectId={projectId} users={all} mode={mode} onChanged={reload} />}
        </Read>
      ) : null}
      {tab === 'sessions' ? (
        <Read of={sessions} loading="Reading who is signed in…">
          {(all) => (
            <Sessions projectId={projectId} sessions={all} users={users.data ?? []} onChanged={reload} />
          )}
        </Read>
      ) : null}
      {tab === 'providers' ? <SignInProvidersList projectId={projectId} /> : null}
      {isAdding ? <AddUserDialog projectId={projectId} onClose={() => add(false)} onAdded={reload} /> : null}
    </div>
  );
}

/**
 * Renders one read in its possible states. An error and data can appear together, the note above
 * the older list; an error alone replaces the spinner, and the spinner stands for neither. An
 * empty list is truthy and reaches children, so each section words its own empty state.
 */
function Read<T>({
  of: { data, error, reload },
  loading,
  children,
}: {
  of: { data: T | null; error: { message: string } | null; reload: () => void };
  loading: string;
  children: (data: T) => ReactNode;
}) {
  return (
    <>
      {error ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
      {data ? children(data) : error ? null : <Spinner label={loading} />}
    </>
  );
}

function AuthTabButton({
  active,
  onClick,
  icon,
  label,
  count,
}: {
  active: boolean;
  onClick: () => void;
  icon: ReactNode;
  label: string;
  /**
   * Undefined, as before the first answer and for the providers, shows no number; 0 is shown.
   */
  count?: number;
}) {
  return (
    <button
      type="button"
      aria-pressed={active}
      onClick={onClick}
      className={cn(
        'bm-focus inline-flex h-8 items-center gap-1.5 rounded-full px-3 font-medium text-muted-foreground text-sm hover:text-foreground [&_svg]:size-3.5',
        active && 'bg-muted text-foreground shadow-sm',
      )}
    >
      {icon}
      {label}
      {count === undefined ? null : <span className="text-faint text-xs tabular-nums">{count}</span>}
    </button>
  );
}

function AuthModeBadge({ mode }: { mode: SignInOwner | null }) {
  // A missing mode counts as self-hosted here too. Ownership renders the badge once its read has
  // data, so a read in progress doesn't pass for self-hosted.
  if (!mode?.neonManaged) return <StatusPill label="Self-hosted" />;
  // Any owner other than “user” is treated as Neon, which gives the warning tone and the longer
  // label.
  const isOwned = mode.ownedBy === 'user';
  const who = isOwned
    ? 'This project owns its Neon-managed auth provider.'
    : "Neon operates this project's auth provider until ownership is claimed.";
  // The tooltip puts the address below the explanation after a blank line; filtering first avoids
  // trailing blank lines when there is no address.
  return (
    <StatusPill
      tone={isOwned ? 'success' : 'warning'}
      title={[who, mode.baseUrl].filter(Boolean).join('\n\n')}
      icon={Cloud}
      label={`Neon-managed${isOwned ? '' : ' · Neon-owned'}`}
    />
  );
}

/** Who runs the sign-in, and the way to take it over. */
function Ownership({ projectId }: { projectId: string }) {
  // The error of this read isn't used: without data there is neither badge nor button, and the
  // tabs beside them go on working.
  const { data, reload } = useQuarnFetch(to('/projects/:projectId/auth/mode', { projectId }), {
    reads: SignInOwner,
  });
  const [busy, claim] = useBusy(async () => {
    const path = to('/projects/:projectId/auth/transfer-ownership', { projectId });
    // The useful result is the address of a page where the claim is finished, so isDone judges the
    // answer by its url and not merely by the request having gone through.
    const { reply, problem } = await toldChange(askDaemon({ path, method: 'POST', reads: OutsidePage }), {
      isDone: (answer) => Boolean(answer.url),
      done: 'Opening Neon to finish claiming your auth provider…',
      failed: 'Failed to start ownership transfer.',
    });
    if (problem) return;
    openExternalUrl(reply.data?.url);
    // Runs right after the page is opened and doesn't wait for the claim to be finished there, so
    // the answer can still name the old owner.
    reload();
  });
  return (
    <span className="mr-auto ml-2 flex items-center gap-2">
      {data ? <AuthModeBadge mode={data} /> : null}
      {data?.neonManaged && data.ownedBy !== 'user' ? (
        <Button size="xs" variant="outline" disabled={busy} onClick={claim}>
          Claim ownership
        </Button>
      ) : null}
    </span>
  );
}

/**
 * Wording by view mode, looked up as WORDS[mode]. Both entries need the same keys, and a further
 * mode would need an entry of its own. The functions take the name already resolved by nameOf.
 */
const WORDS = {
  simple: {
    revoke: 'Revoke sign-ins',
    revoked: (name: string) => `Signed out ${name} everywhere.`,
    notRevoked: 'Failed to revoke sign-ins.',
    remove: 'Remove',
    removed: (name: string) => `Removed ${name}.`,
    notRemoved: 'Failed to remove user.',
  },
  advanced: {
    revoke: 'Revoke all sessions',
    revoked: (name: string) => `Revoked all sessions for ${name}.`,
    notRevoked: 'Failed to revoke sessions.',
    remove: 'Delete user',
    removed: (name: string) => `Deleted ${name}.`,
    notRemoved: 'Failed to delete user.',
  },
};

/**
 * Lists the users and runs the actions on them. The row menus start a sign-out directly, while a
 * password reset or a removal first stores the user in state, which opens the matching dialog.
 */
function UserSection({
  projectId,
  users,
  mode,
  onChanged,
}: {
  projectId: string;
  users: readonly EndUser[];
  mode: TableViewMode;
  onChanged: () => void;
}) {
  const [busy, during] = useBusyWith();
  const [renewed, renew] = useState<EndUser | null>(null);
  const [marked, mark] = useState<EndUser | null>(null);
  // The list gets the shown part, and end is rendered right below it; the full users array is
  // still what decides whether the section is empty.
  const [shown, end] = useScrolledTo(users);
  const words = WORDS[mode];
  // Uses || so that an empty name falls through to the email, and an empty email to the given
  // word.
  const nameOf = ({ name, email }: EndUser, otherwise = 'user') => name || email || otherwise;
  // The common path of sign-out and removal. The request is already under way when its promise
  // arrives here: during ties it to the user's id for the busy state, toldChange adds the
  // messages, and the lists are read again if there was no problem.
  const told = async (id: string, change: Promise<ApiFetchResult>, done: string, failed: string) => {
    const { problem } = await during(id, toldChange(change, { done, failed }));
    if (!problem) onChanged();
  };
  const signOut = (user: EndUser) => {
    const path = to('/projects/:projectId/auth/users/:userId/revoke-sessions', {
      projectId,
      userId: user.id,
    });
    // Not awaited, as told itself deals with the outcome and the menu has nothing to wait for.
    void told(user.id, askDaemon({ path, method: 'POST' }), words.revoked(nameOf(user)), words.notRevoked);
  };
  const actionsOf = (user: EndUser): RowAction[] => [
    { label: 'Reset password', onSelect: () => renew(user) },
    { label: words.revoke, onSelect: () => signOut(user) },
    { label: words.remove, isDestructive: true, onSelect: () => mark(user) },
  ];
  // Stands below the hooks on purpose: React needs the same hooks in the same order on every
  // render, also when the list changes between empty and filled.
  if (users.length === 0)
    return (
      <EmptyState icon={<Users />} title="No users yet">
        Whoever signs up in one of your apps appears here.
      </EmptyState>
    );
  // Both components take the same props, so the mode merely swaps the layout. The capital letter
  // makes JSX treat the variable as a component.
  const List = mode === 'simple' ? UserLines : UserTable;
  return (
    <>
      <List users={shown} busy={busy} actionsOf={actionsOf} />
      {end}
      {renewed ? (
        <ResetPasswordDialog projectId={projectId} user={renewed} onClose={() => renew(null)} />
      ) : null}
      {marked ? (
        <ConfirmDialog
          title={mode === 'simple' ? 'Remove this user?' : `Delete ${nameOf(marked, 'this user')}?`}
          description={`${nameOf(marked, 'This user')} loses the account in your apps. This cannot be undone.`}
          action={words.remove}
          onClose={() => mark(null)}
          onConfirm={async () => {
            // Fills the success message for a user with neither name nor email: “Removed user.” in
            // the simple mode, “Deleted this user.” in the advanced one.
            const name = nameOf(marked, mode === 'simple' ? 'user' : 'this user');
            const path = to('/projects/:projectId/auth/users/:userId', { projectId, userId: marked.id });
            const removing = askDaemon({ path, method: 'DELETE' });
            // Not awaited either: the confirmation returns null while the delete is still running,
            // and the result is reported through told, so a failure doesn't appear inside the
            // dialog.
            void told(marked.id, removing, words.removed(name), words.notRemoved);
            return null;
          }}
        />
      ) : null}
    </>
  );
}

/**
 * Lists the sign-ins and ends single ones. The users come along solely to name the sessions, so
 * the list works without them.
 */
function Sessions({
  projectId,
  sessions,
  users,
  onChanged,
}: {
  projectId: string;
  sessions: readonly EndUserSession[];
  users: readonly EndUser[];
  onChanged: () => void;
}) {
  // Holds the id passed to during while its request runs; comparing it with the session's id
  // disables that one button.
  const [busy, during] = useBusyWith();
  const [shown, end] = useScrolledTo(sessions);
  const revoke = async ({ id }: EndUserSession) => {
    const path = to('/projects/:projectId/auth/sessions/:sessionId', { projectId, sessionId: id });
    const words = { done: 'Session revoked.', failed: 'Failed to revoke session.' };
    // The list is read again after a success, which is what takes the ended session off the
    // screen; nothing is removed locally beforehand.
    const { problem } = await during(id, toldChange(askDaemon({ path, method: 'DELETE' }), words));
    if (!problem) onChanged();
  };
  // Follows the hooks for the same reason as the empty check in UserSection.
  if (sessions.length === 0)
    return (
      <EmptyState icon={<MonitorSmartphone />} title="Nobody is signed in">
        Sign-ins of your apps’ users appear here, each with its device.
      </EmptyState>
    );
  return (
    <>
      <ul aria-label="Signed in" className="divide-y rounded-lg border bg-surface">
        {shown.map((session) => {
          // Finds nobody while the users are still being read, when that read failed, or when the
          // account isn't in the list. The row then says “Unknown user” and can still be signed
          // out, because revoking needs just the session's id.
          const user = users.find(({ id }) => id === session.userId);
          // The email goes first here, unlike in nameOf, where the name does. Empty strings are
          // skipped in both.
          const name = user?.email || user?.name || 'Unknown user';
          return (
            <li key={session.id} className="flex items-center gap-3 px-4 py-2.5">
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium text-sm">{name}</p>
                <p className="truncate text-muted-foreground text-xs" title={session.userAgent ?? undefined}>
                  {[
                    `since ${userAge(session.createdAt)}`,
                    `until ${shortDate(session.expiresAt)}`,
                    session.ipAddress,
                    session.userAgent,
                  ]
                    .filter(Boolean)
                    .join(' · ')}
                </p>
              </div>
              <Button
                size="sm"
                variant="outline"
                disabled={busy === session.id}
                aria-label={`Sign out: ${name}`}
                onClick={() => revoke(session)}
              >
                Sign out
              </Button>
            </li>
          );
        })}
      </ul>
      {end}
    </>
  );
}
