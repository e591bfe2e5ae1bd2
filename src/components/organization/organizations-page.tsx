'use client';

import { MoreHorizontal, Plus } from 'lucide-react';
import { useState } from 'react';
import type { Organization } from '@/common/records/account';
import {
  createOrganization,
  deleteOrganization,
  getAllUserOrganizations,
  updateOrganization,
} from '@/src/actions/organizations';
import { createNamed } from '@/src/actions/sent-once';
import {
  Button,
  ErrorNote,
  Field,
  Form,
  IconButton,
  Input,
  Modal,
  PageHeading,
  Skeleton,
  StatusPill,
  useTry,
} from '@/src/components/kit';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '@/src/components/kit/popover';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useBrimletUserStore } from '@/src/stores/user';
import { useOrganizationList } from './organization-switcher';

/**
 * The kind tells whether there is an organization to work on: 'new' has none, the other two must
 * bring one. Checking `kind` is therefore enough for the type checker to allow access to it.
 */
type Editing = { kind: 'new' } | { kind: 'rename' | 'delete'; organization: Organization };

/** The organizations the user belongs to, and what can be done to them. */
export function OrganizationsPage() {
  // Used only to mark the row of the active organization.
  const current = useBrimletOrganizationStore(({ id }) => id);
  // Always true, because the list is the page itself and not a menu that opens. Through this hook
  // the page also refreshes the active organization in the store and opens the one that is
  // clicked.
  const { organizations, loading, failed, reload, selectOrganization } = useOrganizationList(true);
  // Null means no dialog. It is mounted only while this is set, so each opening begins with fresh
  // state and the right name in the field.
  const [editing, setEditing] = useState<Editing | null>(null);

  // The skeleton is shown only while there are no rows, so a reload doesn't make the list jump.
  // After a failed read, rows that are still known stay below the error note. The button that
  // opens an organization and its menu are siblings, so using the menu doesn't open the
  // organization.
  return (
    <div className="mx-auto w-full max-w-5xl px-8 pb-16">
      <PageHeading title="Organizations" className="pb-5">
        <Button size="sm" onClick={() => setEditing({ kind: 'new' })}>
          <Plus /> New organization
        </Button>
      </PageHeading>
      {loading && organizations.length === 0 ? <Skeleton className="h-14 w-full rounded-lg" /> : null}
      {failed ? (
        <ErrorNote
          reason="Your organizations can’t be read at the moment."
          onRetry={reload}
          className="mb-4"
        />
      ) : null}
      <ul className="divide-y rounded-lg border bg-raised empty:hidden">
        {organizations.map((organization) => (
          <li key={organization.id} className="flex items-center gap-2 pr-3">
            <button
              type="button"
              onClick={() => selectOrganization(organization)}
              className="bm-focus flex min-w-0 flex-1 items-center gap-3 rounded-lg px-4 py-3.5 text-left"
            >
              <span className="min-w-0">
                <span className="flex items-center gap-2 font-medium">
                  <span className="truncate">{organization.name}</span>
                  {organization.id === current ? <StatusPill label="Current" tone="accent" /> : null}
                </span>
                {organization.description ? (
                  <span className="block truncate text-muted-foreground text-xs">
                    {organization.description}
                  </span>
                ) : null}
              </span>
            </button>
            <Menu>
              <MenuTrigger asChild>
                <IconButton size="xs" label={`Options for ${organization.name}`}>
                  <MoreHorizontal />
                </IconButton>
              </MenuTrigger>
              <MenuContent align="end">
                <MenuItem onSelect={() => setEditing({ kind: 'rename', organization })}>Rename</MenuItem>
                <MenuItem variant="destructive" onSelect={() => setEditing({ kind: 'delete', organization })}>
                  Delete
                </MenuItem>
              </MenuContent>
            </Menu>
          </li>
        ))}
      </ul>
      {editing ? <OrganizationDialog editing={editing} onClose={() => setEditing(null)} /> : null}
    </div>
  );
}

/**
 * One dialog for creating, renaming and deleting. `editing.kind` picks the title, the button and
 * the call; the clearing and closing afterwards are the same for all three.
 */
function OrganizationDialog({ editing, onClose }: { editing: Editing; onClose: () => void }) {
  // Null only for a new organization, which is why it is read with `?.` below.
  const known = editing.kind === 'new' ? null : editing.organization;
  const userId = useBrimletUserStore(({ id }) => id);
  // The starting value is taken at mount only, so the dialog relies on being mounted anew for each
  // organization. When deleting there is no field, and this stays the saved name.
  const [name, setName] = useState(known?.name ?? '');
  // If a call in here rejects, the lines after it are skipped: the dialog stays open, keeps the
  // typed name and shows `error`.
  const [busy, run, error] = useTry(known?.name ?? 'New organization', async () => {
    if (editing.kind === 'new')
      await createNamed({ name: name.trim() }, createOrganization, () => getAllUserOrganizations(userId));
    else if (editing.kind === 'delete') await deleteOrganization(editing.organization.id);
    else {
      // The name that comes back is used from here on, not the typed one, so the store holds what
      // was really saved.
      const { id, name: saved } = await updateOrganization(editing.organization.id, { name: name.trim() });
      // Read after the wait, so the check below goes by the organization that is active now and
      // not by the one at the last render.
      const store = useBrimletOrganizationStore.getState();
      // The store knows only the active organization. Without this check, renaming another one
      // would put its name on the active one.
      if (store.id === id) store.updateOrganizationStore({ name: saved });
    }
    // Has to come after the change: if the shared reads were dropped earlier, they could be filled
    // again with the old list in the meantime.
    clearSharedReads();
    // Sets `editing` back to null on the page, which unmounts this dialog.
    onClose();
  });

  const deleting = editing.kind === 'delete';
  // Blocks deleting the active organization, since nothing in this dialog moves the store on to
  // another one. It changes the text and closes the button, and has no effect on the other two
  // kinds.
  const isCurrent = useBrimletOrganizationStore(({ id }) => id) === known?.id;
  // All three titles are built at each render, also for a new organization where `known` is null;
  // hence the `?.`. Only the one for the current kind is shown.
  const title = { new: 'New organization', rename: 'Rename organization', delete: `Delete ${known?.name}?` };
  const action = { new: 'Create', rename: 'Save', delete: 'Delete organization' };
  // Creating and renaming can be sent by the button or by the form, which repeats the checks for a
  // blank name and a running call. Deleting draws no form, so it can't be set off by Enter in a
  // field, only by the button.
  return (
    <Modal
      title={title[editing.kind]}
      width="narrow"
      busy={busy}
      onClose={onClose}
      action={
        <Button
          size="sm"
          variant={deleting ? 'destructive' : 'default'}
          disabled={busy || !name.trim() || (deleting && isCurrent)}
          onClick={run}
        >
          {action[editing.kind]}
        </Button>
      }
    >
      {deleting ? (
        <p className="text-muted-foreground">
          {isCurrent
            ? 'You are in this organization now. Open another one first.'
            : 'Only an organization without projects can be deleted.'}
        </p>
      ) : (
        <Form onSubmit={() => name.trim() && !busy && run()}>
          <Field label="Name">
            {(control) => (
              <Input
                {...control}
                autoFocus
                maxLength={120}
                value={name}
                onChange={(event) => setName(event.target.value)}
              />
            )}
          </Field>
        </Form>
      )}
      {error ? <ErrorNote reason={error} className="mt-3" /> : null}
    </Modal>
  );
}
