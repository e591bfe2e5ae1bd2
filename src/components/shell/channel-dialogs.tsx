'use client';

import { Hash, MoreHorizontal, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import {
  ConfirmDialog,
  cn,
  ErrorNote,
  Form,
  Input,
  Modal,
  PrimaryAction,
  QuietAction,
  StatusDot,
  useTry,
} from '@/src/components/kit';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '@/src/components/kit/popover';
import { NavItem } from './nav-item';

/** One channel in a sidebar, with what can be done to it. */
export function ChannelInMenu({
  name,
  href,
  active,
  state,
  collapsed = false,
  onRename,
  onDelete,
}: {
  /**
   * Shown as the row's label and read out in the menu button's "Options for …" label, so rows with
   * different names can be told apart by a screen reader.
   */
  name: string;
  href: string;
  active: boolean;
  /** An agent is at work in it, or something there waits for the owner. */
  state: 'working' | 'waiting' | null;
  /**
   * When true the options menu isn't rendered at all, so a collapsed row offers no way to rename
   * or delete.
   */
  collapsed?: boolean;
  /**
   * Like `onDelete`, this only reports the choice. The row holds no dialog and changes no channel
   * itself.
   */
  onRename: () => void;
  onDelete: () => void;
}) {
  // The wrapper is the named group that the `/channel` classes react to, so hover or focus
  // anywhere in the row reveals the button. The menu lies over the right edge as a sibling of the
  // NavItem, which is why the status dot keeps a margin there.
  return (
    <div className="group/channel relative">
      <NavItem
        href={href}
        label={name}
        active={active}
        collapsed={collapsed}
        icon={<Hash aria-hidden="true" size={15} strokeWidth={1.75} className="shrink-0" />}
        trailing={
          state ? (
            <StatusDot status={state} size={6} className="mr-6" />
          ) : (
            // A long name makes room for the button while that shows.
            <span className="hidden w-3 shrink-0 group-focus-within/channel:block group-hover/channel:block group-has-data-[state=open]/channel:block" />
          )
        }
      />
      {collapsed ? null : (
        <Menu>
          <MenuTrigger
            aria-label={`Options for ${name}`}
            className={cn(
              'bm-focus absolute top-1 right-1 grid size-5.5 place-items-center rounded-sm text-muted-foreground opacity-0 hover:bg-secondary hover:text-foreground focus-visible:opacity-100 group-hover/channel:opacity-100 data-[state=open]:opacity-100',
            )}
          >
            <MoreHorizontal aria-hidden="true" className="size-3.5" />
          </MenuTrigger>
          <MenuContent>
            <MenuItem onSelect={onRename}>
              <Pencil /> Rename
            </MenuItem>
            <MenuItem variant="destructive" onSelect={onDelete}>
              <Trash2 /> Delete
            </MenuItem>
          </MenuContent>
        </Menu>
      )}
    </div>
  );
}

/** Creates a channel, or renames the one given. `onSave` answers what went wrong, if anything. */
export function ChannelDialog({
  channel,
  onSave,
  onClose,
}: {
  /**
   * Without a channel the dialog creates one. With it, the title, texts, button and starting name
   * switch to renaming.
   */
  channel?: { id: string; name: string };
  /**
   * Null means it worked and closes the dialog. A string is the reason for failure and leaves it
   * open.
   */
  onSave: (name: string) => Promise<string | null>;
  onClose: () => void;
}) {
  // Read once on mount: a channel that changes while the dialog is open doesn't overwrite what was
  // typed.
  const [name, setName] = useState(channel?.name ?? '');
  const [saving, save, error] = useTry(channel?.name ?? 'New channel', async () => {
    // The form's submit also ends here, so Enter gets past the disabled button. A name of blanks,
    // or a second Enter during a save, stops at this guard.
    if (!name.trim() || saving) return;
    // The field keeps the raw text; only the trimmed name is sent, so " design " is saved as
    // "design".
    const failure = await onSave(name.trim());
    if (!failure) onClose();
    // Handed back to `useTry`, while the dialog still stands with the typed name in place for
    // another attempt.
    return failure;
  });

  return (
    <Modal
      title={channel ? 'Rename channel' : 'New channel'}
      about={channel?.id}
      description={
        channel
          ? 'Only the name changes. Everything said here, and every task started from it, stays where it is.'
          : 'A place for one strand of work. Anything said here goes to your team, and tasks started from it come back here.'
      }
      width="narrow"
      busy={saving}
      onClose={onClose}
      footer={
        <>
          <QuietAction disabled={saving} onClick={onClose}>
            Cancel
          </QuietAction>
          <PrimaryAction loading={saving} disabled={!name.trim()} onClick={save}>
            {channel ? 'Save' : 'Create'}
          </PrimaryAction>
        </>
      }
    >
      <Form className="space-y-3" onSubmit={save}>
        <Input
          autoFocus
          aria-label="Channel name"
          placeholder="channel-name"
          maxLength={120}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        {error ? <ErrorNote reason={error} /> : null}
      </Form>
    </Modal>
  );
}

/**
 * Keeps no state: the deletion and the closing are both passed straight to ConfirmDialog, and the
 * caller supplies what they do.
 */
export const DeleteChannelDialog = ({
  name,
  onDelete,
  onClose,
}: {
  name: string;
  onDelete: () => Promise<string | null>;
  onClose: () => void;
}) => (
  <ConfirmDialog title={`Delete #${name}?`} action="Delete channel" onConfirm={onDelete} onClose={onClose}>
    <p className="text-muted-foreground">
      Everything said in this channel goes with it, and that cannot be undone. Tasks started here are not
      deleted — they keep their plan and their history, and stay on the board.
    </p>
  </ConfirmDialog>
);
