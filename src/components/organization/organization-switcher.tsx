'use client';

import { Check, ChevronsUpDown } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useEffect, useState } from 'react';
import { getAllUserOrganizations } from '@/src/actions/organizations';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useAuth } from '@/src/auth/auth-context';
import { cn } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '@/src/components/kit/popover';
import { enterOrganization, useBrimletOrganizationStore } from '@/src/stores/organization';
import { switchOrganization } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** The user's organizations, read again each time the list is opened. */
export function useOrganizationList(open: boolean) {
  const router = useRouter();
  const { user } = useAuth();
  const stored = useBrimletUserStore(({ id }) => id);
  // The id in the store comes first, then that of the signed-in user. If both are missing it is
  // '', which keeps the read below from starting.
  const userId = stored || user?.id || '';
  // The key is null while the list is closed or no user is known, and opening turns it into a real
  // one. The user's id is part of the key, so the lists of two accounts aren't mixed up.
  const { data, loading, error, reload } = useCloudRead(
    open && userId ? `organizations?user=${userId}` : null,
    () => getAllUserOrganizations(userId),
    { about: { kind: 'account' } },
  );

  // It may have been renamed on another computer.
  useEffect(() => {
    // Taken from the store at the moment the list arrives and not subscribed to, so a mere change
    // of organization doesn't run this again with an older list.
    const current = data?.find(({ id }) => id === useBrimletOrganizationStore.getState().id);
    // Puts the freshly read record into the store, which is how a new name gets to the switcher.
    // If the active organization isn't in the list, the store is left as it was.
    if (current) enterOrganization(current);
  }, [data]);

  // The parameter's type is borrowed from `enterOrganization`, so a row of the list can be handed
  // on as it is.
  const selectOrganization = (organization: Parameters<typeof enterOrganization>[0]) => {
    // Not awaited: the page changes at once, while the switch may still be running.
    void switchOrganization(organization, userId);
    // The encoding keeps an id with a slash or a question mark within one part of the path.
    router.push(`/organization/${encodeURIComponent(organization.id)}/projects`);
  };
  // `organizations` is an array in any case, so an empty one may mean none, not read yet or not
  // readable. Callers have to look at `loading` and `failed` to tell these apart.
  return { organizations: data ?? [], loading, failed: error !== null, reload, selectOrganization };
}

/**
 * When collapsed, only the picture is left to see; the organization's name is still there as the
 * trigger's aria-label.
 */
export function OrganizationSwitcher({ collapsed }: { collapsed: boolean }) {
  const router = useRouter();
  const [open, setOpen] = useState(false);
  // The whole store is taken, not just a few fields, because `active` itself stands in as a row of
  // the list.
  const active = useBrimletOrganizationStore();
  const { id, name, logo_url } = active;
  // Passing `open` ties the read to the menu, so nothing is fetched while it is closed.
  const { organizations, loading, failed, selectOrganization } = useOrganizationList(open);
  // The active one is there at once, so that the keyboard begins at the list and not at what stands below.
  const listed = (loading || (failed && organizations.length === 0)) && id ? [active] : organizations;

  // While the list is read, or when that failed with nothing to show, `listed` holds just the
  // active organization. A failure with three organizations still at hand shows those three with
  // the note below them. “Loading…” and “No organizations” come up only when not even the active
  // one can be listed.
  return (
    <Menu open={open} onOpenChange={setOpen}>
      <MenuTrigger
        aria-label={name || 'Organization'}
        className={cn(
          'bm-focus mx-3 flex h-10 shrink-0 items-center gap-2 rounded-md px-1 text-left transition-colors hover:bg-accent data-[state=open]:bg-accent',
          collapsed && 'w-9 justify-center px-0',
        )}
      >
        {logo_url ? (
          // biome-ignore lint/performance/noImgElement: a small picture from the account's storage
          <img src={logo_url} alt="" className="size-7 shrink-0 rounded-md object-cover" />
        ) : (
          <BrimletMark size={28} className="shrink-0" />
        )}
        {collapsed ? null : (
          <>
            <span className="line-clamp-2 min-w-0 flex-1 break-words font-semibold leading-tight">
              {name || 'Brimlet'}
            </span>
            <ChevronsUpDown aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
          </>
        )}
      </MenuTrigger>
      <MenuContent className="w-60">
        {listed.map((organization) => (
          <MenuItem key={organization.id} onSelect={() => selectOrganization(organization)}>
            <span className="min-w-0 flex-1 truncate">{organization.name}</span>
            {organization.id === id ? <Check aria-label="Active" className="size-3.5 text-link" /> : null}
          </MenuItem>
        ))}
        {failed ? (
          <p className="px-2 py-1.5 text-faint">Your organizations can’t be read at the moment.</p>
        ) : listed.length === 0 ? (
          <p className="px-2 py-1.5 text-faint">{loading ? 'Loading…' : 'No organizations'}</p>
        ) : null}
        <MenuSeparator />
        <MenuItem onSelect={() => router.push('/organization')}>Manage organizations</MenuItem>
      </MenuContent>
    </Menu>
  );
}
