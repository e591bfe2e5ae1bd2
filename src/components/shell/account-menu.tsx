'use client';

import { Activity, BookOpen, Coins, LogOut, MessageCircle, RotateCw, Settings } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import type { UnsavedKind } from '@/common/channels/shell';
import { textOf } from '@/common/daemon/json.pure';
import { leaveQuestion } from '@/common/text/leave-question.pure';
import { initialsFor } from '@/common/text/title-case.pure';
import { getOrganizationCredit } from '@/src/actions/usage';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { signOut, useAuth } from '@/src/auth/auth-context';
import { openExternalUrl } from '@/src/components/common/open-links';
import { ConfirmDialog, cn, Spinner, useBusy } from '@/src/components/kit';
import {
  Menu,
  MenuChoices,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
} from '@/src/components/kit/popover';
import { shortcutLabel } from '@/src/components/kit/shortcut';
import { THEME_PREFERENCES, useThemePreference } from '@/src/components/kit/theme';
import { OUTSIDE_PAGES } from '@/src/constants/outside-pages';
import { hasPage } from '@/src/constants/pages';
import { saveHeld } from '@/src/quarn-client/unsaved';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * A leading `v` of either case is cut because the menu puts its own in front: `V1.2.0` and `1.2.0`
 * both show as `v1.2.0`. Without a version the text is empty, and the row is left out.
 */
const VERSION = (process.env.NEXT_PUBLIC_BRIMLET_VERSION || '').replace(/^v/i, '');

/**
 * Logging out can take two steps. logOut first has the held work saved and signs out if nothing
 * stands in the way; otherwise it fills `unsaved`, which brings up LeaveDialog, and that one signs
 * out after a confirmation.
 */
export function AccountMenu({ collapsed }: { collapsed: boolean }) {
  const router = useRouter();
  const { user } = useAuth();
  const stored = useBrimletUserStore();
  const [open, setOpen] = useState(false);
  // With `||` an empty name falls through to the next source, which `??` would not allow. 'You'
  // doubles as the mark for an unknown name: the trigger then says Account, and the avatar takes
  // its initials from the email if there is one.
  const name = stored.full_name || textOf(user?.user_metadata.full_name) || 'You';
  const email = stored.email || user?.email || '';
  // Gives back a handler and doesn't navigate yet, so that `go('/contact')` can be written right
  // into the markup without pushing a route while rendering.
  const go = (href: string) => () => router.push(href);
  const [unsaved, setUnsaved] = useState<readonly UnsavedKind[]>([]);
  const [leaving, logOut] = useBusy(async () => {
    // Files that are being written wait in this window until their owner is back.
    const left = (await saveHeld()).filter((what) => what !== 'files');
    // The menu has to have given the focus back by then: it is where the dialog returns it to.
    await new Promise((done) => setTimeout(done));
    // A list of nothing but 'files' has been filtered to an empty one by now and signs out at
    // once. Any other kind is kept for the dialog, and the session goes on until its owner has
    // agreed.
    if (left.length > 0) setUnsaved(left);
    else await signOut();
  });

  // LeaveDialog stands beside MenuContent, not inside it, and hangs on `unsaved` alone, so it can
  // be there after the menu has closed.
  return (
    <Menu open={open} onOpenChange={setOpen}>
      <MenuTrigger
        aria-label={collapsed ? (leaving ? 'Logging out…' : 'Account') : undefined}
        className={cn(
          'bm-focus mx-3 mt-1 mb-3 flex h-10 shrink-0 items-center gap-2.5 rounded-md px-1.5 text-left transition-colors hover:bg-accent data-[state=open]:bg-accent',
          collapsed && 'w-9 justify-center px-0',
        )}
      >
        {leaving ? (
          <Spinner label={collapsed ? undefined : 'Logging out…'} />
        ) : (
          <Avatar name={name === 'You' ? email || name : name} image={stored.image_url} />
        )}
        {collapsed || leaving ? null : (
          <span className="min-w-0 flex-1 truncate font-medium">
            {name === 'You' ? null : <span className="sr-only">Account: </span>}
            {name === 'You' ? 'Account' : name}
          </span>
        )}
      </MenuTrigger>
      <MenuContent side="top" className="w-64">
        <div className="px-2 pt-1.5 pb-2">
          <p className="truncate font-medium">{name}</p>
          <p className="truncate text-muted-foreground text-xs">{email}</p>
          <Credit open={open} />
        </div>
        <MenuSeparator />
        <MenuItem onSelect={go('/settings/general')} shortcut={shortcutLabel(',')}>
          <Settings /> Settings
        </MenuItem>
        {hasPage('/settings/credits') ? (
          <MenuItem onSelect={go('/settings/credits')}>
            <Coins /> Credits usage
          </MenuItem>
        ) : null}
        <MenuItem onSelect={go('/settings/daemon-monitor')}>
          <Activity /> Daemon monitor
        </MenuItem>
        <MenuSeparator />
        <Appearance />
        <MenuSeparator />
        {OUTSIDE_PAGES.documentation ? (
          <MenuItem onSelect={() => openExternalUrl(OUTSIDE_PAGES.documentation)}>
            <BookOpen /> Documentation
          </MenuItem>
        ) : null}
        {hasPage('/contact') ? (
          <MenuItem onSelect={go('/contact')}>
            <MessageCircle /> Contact us
          </MenuItem>
        ) : null}
        {VERSION ? (
          <div
            role="note"
            aria-label={`Brimlet version ${VERSION}`}
            className="flex justify-between px-2 py-1.5 text-faint text-xs"
          >
            <span>Version</span>
            <span>v{VERSION}</span>
          </div>
        ) : null}
        <MenuSeparator />
        <MenuItem disabled={leaving} onSelect={() => void logOut()}>
          <LogOut /> Log out
        </MenuItem>
      </MenuContent>
      {unsaved.length > 0 ? <LeaveDialog unsaved={unsaved} onClose={() => setUnsaved([])} /> : null}
    </Menu>
  );
}

function LeaveDialog({ unsaved, onClose }: { unsaved: readonly UnsavedKind[]; onClose: () => void }) {
  const { message, detail } = leaveQuestion(unsaved);
  // The sign-out is awaited, so this handler settles only once that has. Closing the dialog goes
  // through onClose instead, which empties `unsaved` and leaves the session alone.
  const leave = async () => {
    await signOut();
    return null;
  };
  return (
    <ConfirmDialog title="Log out?" action="Log out" onConfirm={leave} onClose={onClose}>
      <p className="text-muted-foreground">
        {message} {detail}
      </p>
    </ConfirmDialog>
  );
}

function Avatar({ name, image }: { name: string; image?: string | null }) {
  // A missing, null or empty image leads to the initials. Both forms are kept from screen readers,
  // since the trigger says the name as text, or has a label when collapsed.
  return image ? (
    // biome-ignore lint/performance/noImgElement: a small picture from the account's storage
    <img src={image} alt="" className="size-6.5 shrink-0 rounded-full object-cover" />
  ) : (
    <span
      aria-hidden="true"
      className="grid size-6.5 shrink-0 place-items-center rounded-full bg-secondary font-semibold text-2xs text-muted-foreground"
    >
      {initialsFor(name)}
    </span>
  );
}

/** What the organization's agents can still spend. */
function Credit({ open }: { open: boolean }) {
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  // There is a key only while the menu is open and an organization is known. The organization's id
  // is part of it, so a switch to another one changes the key and doesn't leave the old credit
  // standing under the same name.
  const { data, loading, refreshing, reload } = useCloudRead(
    open && organizationId ? `usage/credit ${organizationId}` : null,
    () => getOrganizationCredit(organizationId),
    { about: { kind: 'usage' } },
  );
  // Tested by its type further down, not by its truth: a credit of 0 has to read `0 credits` and
  // not `Credits unavailable`.
  const credit = data?.available_credit;
  // Either kind of reading turns the icon and locks the button. Only `loading` changes the text,
  // and only while there is no number, so a known credit stays in view during a refresh.
  const busy = loading || refreshing;
  return (
    <div className="mt-1.5 flex items-center justify-between text-muted-foreground text-xs">
      <span>
        {typeof credit === 'number'
          ? `${credit.toLocaleString()} credits`
          : loading
            ? 'Reading credits…'
            : 'Credits unavailable'}
      </span>
      <MenuItem
        aria-label="Refresh credits"
        title="Refresh credits"
        disabled={busy || !organizationId}
        onSelect={(event) => {
          // Choosing an entry would otherwise close the menu, and with it take away the key of the
          // very read that is started here.
          event.preventDefault();
          reload();
        }}
        className="size-5 justify-center p-0"
      >
        <RotateCw aria-hidden="true" className={cn('size-3', busy && 'animate-spin')} />
      </MenuItem>
    </div>
  );
}

function Appearance() {
  // No copy of the choice is kept here: what is marked is what the hook holds.
  const { preference, setPreference, hint } = useThemePreference();
  return (
    <div className="px-2 py-1.5">
      <p className="mb-1.5 text-faint text-xs">Appearance</p>
      <MenuChoices
        label="Appearance"
        value={preference}
        onChange={setPreference}
        options={THEME_PREFERENCES}
      />
      {hint ? <p className="mt-1.5 text-faint text-xs">{hint}</p> : null}
    </div>
  );
}
