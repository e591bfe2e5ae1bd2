/*
 * Draws the users of a project in two layouts, a table and a compact list, from the same props.
 * Both put an avatar, a verified pill and an actions menu in each row, and both keep no state: the
 * caller supplies the users, says which one is busy and builds the actions for each user. Choosing
 * a menu item runs the callback that came with it, so requests and dialogs belong to the caller.
 * Blank names and emails are passed through `trimmed`, with a dash or another field standing in.
 */
import { Ellipsis } from 'lucide-react';
import type { EndUser } from '@/common/records/end-user';
import { shortDate, userAge } from '@/common/text/relative-time.pure';
import {
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
  StatusPill,
} from '@/src/components/kit';
import { initialOf, isVerified, trimmed } from './auth-text.pure';

/**
 * One entry of a row's menu. The label is also the React key, so two actions of the same user must
 * not share one.
 */
export interface RowAction {
  label: string;
  /**
   * Gives the entry the destructive look and a separator above it. It doesn't move the entry.
   */
  isDestructive?: boolean;
  onSelect: () => void;
}

/** What can be done with one row; what can't be taken back stands last, on its own. */
function RowActionsMenu({
  busy,
  of,
  actions,
}: {
  /**
   * Disables the trigger, so the menu can't be opened while something is being done to this user.
   */
  busy: boolean;
  /** Whose row it is. */
  of: string;
  /**
   * Shown in the order given: whoever builds the list has to put the destructive action last.
   */
  actions: readonly RowAction[];
}) {
  return (
    <Menu>
      <MenuTrigger asChild>
        <IconButton size="sm" disabled={busy} title="Actions" label={`Actions: ${of}`}>
          <Ellipsis aria-hidden="true" />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        {actions.map(({ label, isDestructive, onSelect }) => (
          <div key={label}>
            {isDestructive ? <MenuSeparator /> : null}
            <MenuItem variant={isDestructive ? 'destructive' : 'default'} onSelect={onSelect}>
              {label}
            </MenuItem>
          </div>
        ))}
      </MenuContent>
    </Menu>
  );
}

/**
 * Shared by both layouts, so the caller can swap one for the other without changing what it
 * passes.
 */
interface UsersProps {
  users: readonly EndUser[];
  /**
   * The id of the user being worked on, or null for none. It holds a single id, so at most one
   * user's menu is disabled at a time.
   */
  busy: string | null;
  /**
   * Called for each user on every render, so it should be cheap and free of side effects.
   */
  actionsOf: (user: EndUser) => readonly RowAction[];
}

/**
 * Shows the user's picture, or an initial if there is none. Both are hidden from screen readers,
 * by the empty `alt` or by `aria-hidden`, because the name or email stands beside them as text.
 */
function Avatar({ user }: { user: EndUser }) {
  // Common to both forms, so a row keeps its height and alignment with or without a picture.
  const look = 'size-8 shrink-0 rounded-full';
  // biome-ignore lint/performance/noImgElement: it lies at any address
  if (user.image) return <img src={user.image} alt="" loading="lazy" className={`${look} object-cover`} />;
  return (
    <span
      aria-hidden="true"
      className={`${look} grid place-items-center bg-primary-soft font-medium text-link text-xs`}
    >
      {initialOf(user)}
    </span>
  );
}

/**
 * `isVerified` decides, not a field read here, so the table and the list can't disagree about a
 * user.
 */
function VerifiedPill({ user }: { user: EndUser }) {
  return isVerified(user) ? (
    <StatusPill tone="success" label="Verified" />
  ) : (
    <StatusPill label="Unverified" />
  );
}

/**
 * The wide layout; it scrolls sideways when it doesn't fit. The menu is named after the email, or
 * the id if that is blank: a user 'u1' without an email gets "Actions: u1".
 */
export function UserTable({ users, busy, actionsOf }: UsersProps) {
  return (
    <div className="overflow-x-auto rounded-lg border bg-surface">
      <table aria-label="Users" className="w-full text-left text-sm">
        <thead>
          <tr className="border-b text-faint text-xs [&>th]:px-4 [&>th]:py-2 [&>th]:font-medium">
            <th scope="col">User</th>
            <th scope="col">Email</th>
            <th scope="col">Joined</th>
            <th aria-label="Actions" />
          </tr>
        </thead>
        <tbody className="divide-y">
          {users.map((user) => (
            <tr key={user.id} className="hover:bg-accent/60 [&>td]:px-4 [&>td]:py-2">
              <td>
                <span className="flex items-center gap-3">
                  <Avatar user={user} />
                  <span className="min-w-0">
                    <span className="block truncate font-medium">{trimmed(user.name) ?? '—'}</span>
                    <span
                      className="block truncate text-muted-foreground text-xs"
                      title={user.email ?? undefined}
                    >
                      {trimmed(user.email) ?? '—'}
                    </span>
                  </span>
                </span>
              </td>
              <td>
                <VerifiedPill user={user} />
              </td>
              <td title={user.createdAt ?? undefined} className="text-muted-foreground tabular-nums">
                {shortDate(user.createdAt)}
              </td>
              <td className="text-right">
                <RowActionsMenu
                  busy={busy === user.id}
                  of={trimmed(user.email) ?? user.id}
                  actions={actionsOf(user)}
                />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * The narrow layout, with name and pill above, email and joining date below. Without a name the
 * email moves up and so appears twice. A missing `createdAt` is filtered out along with its
 * separator: with neither email nor date the second line is just a dash.
 */
export function UserLines({ users, busy, actionsOf }: UsersProps) {
  return (
    <ul aria-label="Users" className="divide-y rounded-lg border bg-surface">
      {users.map((user) => (
        <li key={user.id} className="flex items-center gap-3 px-4 py-2.5">
          <Avatar user={user} />
          <div className="min-w-0 flex-1">
            <p className="flex items-center gap-2 font-medium text-sm">
              <span className="truncate">{trimmed(user.name) ?? trimmed(user.email) ?? '—'}</span>
              <VerifiedPill user={user} />
            </p>
            <p className="truncate text-muted-foreground text-xs">
              {[trimmed(user.email) ?? '—', user.createdAt && `joined ${userAge(user.createdAt)}`]
                .filter(Boolean)
                .join(' · ')}
            </p>
          </div>
          <RowActionsMenu
            busy={busy === user.id}
            of={trimmed(user.email) ?? user.id}
            actions={actionsOf(user)}
          />
        </li>
      ))}
    </ul>
  );
}
