'use client';

import { FolderPlus } from 'lucide-react';
import { useState } from 'react';
import { joinPath } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, ErrorNote, Input, Modal, useBusy } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { openCollabFolder } from './folders';

/**
 * Shown when a failure brings no message of its own.
 */
const FAILED = 'Failed to create folder';

/** Makes a folder where the user wants it, and opens it. */
export function NewProjectFolderDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const [name, setName] = useState('');
  const [error, setError] = useState<string | null>(null);
  const wanted = name.trim();
  // Throws whatever the user should read; `submit` catches it and shows it under the field.
  const create = async () => {
    const desktop = desktopApi();
    if (!desktop) throw new Error('Folders can be created in the desktop app only.');
    // Refuses slashes of both kinds anywhere, and the names `.` and `..` as a whole, since these
    // would lead to another place than a new folder in the chosen one. Dots within a name, as in
    // `my.app`, pass.
    if (/[\\/]|^\.{1,2}$/.test(wanted)) {
      throw new Error('A folder’s name can’t hold slashes. Choose another one.');
    }
    const parent = await desktop.selectFolder();
    // No folder was chosen. The dialog stays open with the name still in it, and no error is
    // shown.
    if (!parent.path) return;
    const folder = joinPath(parent.path, wanted);
    // The parent is approved before anything is made in it, and the new folder once it exists and
    // before it is opened.
    await desktop.collabApproveDirectory(parent.path);
    const made = await desktop.collabCreateDirectory(folder);
    if (!made.success) throw new Error(made.error);
    await desktop.collabApproveDirectory(folder);
    openCollabFolder(folder, wanted);
    // The component stays mounted while it is closed, so the name would still be there the next
    // time.
    setName('');
    onClose();
  };
  const [busy, submit] = useBusy(async () => {
    // Enter in the field gets here even when the button is disabled, so an empty name and a second
    // run are stopped here.
    if (!wanted || busy) return;
    setError(null);
    await create().catch((failure) => setError(messageOf(failure) || FAILED));
  });
  // Comes after the hooks, which have to run on every render, open or not.
  if (!open) return null;

  return (
    <Modal
      title="New Project Folder"
      description="Create a new folder for your project. You'll be asked to choose where to save it."
      width="narrow"
      busy={busy}
      onClose={onClose}
      action={
        <Button
          size="sm"
          disabled={!wanted}
          onClick={submit}
          loading={busy}
          icon={<FolderPlus aria-hidden="true" />}
        >
          Create & Open
        </Button>
      }
    >
      <Input
        aria-label="Name of the folder"
        placeholder="e.g. trading-bot, stock-analysis, my-web-app"
        value={name}
        onChange={({ target }) => {
          setName(target.value);
          // The error was about the former name, so it goes as soon as that changes.
          setError(null);
        }}
        onKeyDown={({ key }) => key === 'Enter' && void submit()}
      />
      {error ? <ErrorNote compact reason={error} className="mt-2" /> : null}
    </Modal>
  );
}
