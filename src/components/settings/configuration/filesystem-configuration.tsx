'use client';

import { CircleAlert, CircleCheck, Eye, Folder, FolderOpen, Pencil, X } from 'lucide-react';
import type { FolderCheck } from '@/common/records/desktop-configuration';
import { addAllowedFolder, checkFolders, saveFilesystemConfig } from '@/src/actions/desktop-configuration';
import { withoutSent } from '@/src/components/common/drafts';
import { useKeptChanges } from '@/src/components/common/use-changes';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import {
  Button,
  Form,
  IconButton,
  Input,
  OptionalNumberInput,
  PathText,
  StatusPill,
} from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';
import {
  type AreaProps,
  ConfigurationPage,
  keptAs,
  SettingsSaveBar,
  typedNumberOr,
  useSettingsSaving,
} from './configuration-page';

export function FilesystemConfigurationPage() {
  return (
    <ConfigurationPage
      title="Files and folders"
      description="Where agents find and keep files on this computer."
      area="filesystem"
    >
      {(props) => <FilesystemForm {...props} />}
    </ConfigurationPage>
  );
}

function FilesystemForm({ owner, view, onView }: AreaProps) {
  // This is what is stored, while folders and storage below include the changes not saved yet. The
  // form needs both: to put a removed folder back, and to tell whether files are still within
  // reach until the next save.
  const { filesystem } = view;
  // The size is held as text, so the field can be empty while someone types. It becomes a number
  // again when the page is saved.
  const { shown, set, forget, edits } = useKeptChanges(keptAs('filesystem', owner), {
    folders: filesystem.allowedDirectories,
    storage: { ...filesystem.storage, maxFileSizeMb: String(filesystem.storage.maxFileSizeMb) },
  });
  const { folders, storage } = shown;
  // The typed folder is kept apart from the other changes and under its own name. It can therefore
  // be added, or stay unsent, without touching them.
  const [path, setPath] = useUnsavedEdits('typed', `${keptAs('filesystem', owner)} folder`, '');
  // The folders on the page are checked, including changes that aren't saved, so a row tells of a
  // problem before the save.
  const checks = useFolderChecks(folders.map((folder) => folder.path));
  const saving = useSettingsSaving('filesystem');

  // Shared by Add and Save. It lets errors through, because the two callers report them
  // differently. A blank text does nothing, which also covers a folder dialog that was closed
  // without a choice.
  const allow = async (wanted: string) => {
    if (!wanted.trim()) return;
    // Adding goes through its own action, and its answer becomes the view at once. Removing a
    // folder or changing its permission waits for Save instead.
    onView(await addAllowedFolder({ ...owner, path: wanted.trim() }));
    // This gets the text as it was passed in, not the trimmed path, so that it can be matched with
    // what stands in the field.
    setPath(withoutSent(wanted));
  };
  const save = () =>
    saving.save(async () => {
      const tempDirectory = storage.tempDirectory.trim();
      // An empty field means the system's own folder, so there is nothing to check and temporary
      // stays undefined.
      const [temporary] = tempDirectory ? await checkFolders([tempDirectory]) : [];
      // A folder that exists but can't be accessed is refused as well as one that is missing.
      if (temporary && !isValid(temporary)) {
        // The returned text is shown as the reason. Nothing has been sent by then and forget isn't
        // reached, so all changes stay on the page.
        return `There is no folder “${tempDirectory}” on this computer for temporary files. Name another, or leave the field empty for the system’s own.`;
      }
      // The trimmed folder and the number must come after the spread, or the raw texts of the
      // fields would overwrite them. A size of "200" is saved as 200, while an empty field or "0"
      // is saved as 50.
      const payload = {
        allowedDirectories: folders,
        storage: {
          ...storage,
          tempDirectory,
          maxFileSizeMb: typedNumberOr(storage.maxFileSizeMb, 50),
        },
      };
      onView(await saveFilesystemConfig({ ...owner, payload }));
      // The changes are dropped after the save has succeeded. The folder still in the field is
      // added after that, since the list just sent comes from the time when Save was pressed and
      // doesn't contain it.
      forget();
      // Whoever saves the page means what stands in its fields, too.
      await allow(path);
      return undefined;
    });

  // Unlike save, this leaves the phase alone: the save bar doesn't lock, and a failure appears
  // there as an error. The typed folder stays in its field, as allow clears it after success.
  const add = async (wanted: string) => {
    saving.setError(null);
    try {
      await allow(wanted);
      // It may have been taken from the list here, and not saved yet: then it is back in its place.
      const stored = filesystem.allowedDirectories;
      // Gives the folder as the page shows it, with a changed permission, or an empty list if it
      // was removed here. The stored id connects the two versions.
      const of = (id: string) => folders.filter((folder) => folder.id === id);
      // Looks for a stored folder with exactly this path that is gone from the page. Adding it
      // doesn't help by itself, because the unsaved removal would still hide it.
      const taken = stored.find((folder) => folder.path === wanted.trim() && of(folder.id).length === 0);
      // The list is rebuilt in stored order: the returning folder comes from the stored list, the
      // others from the page. With A, B and C stored, B removed and A changed to read only, adding
      // B gives the changed A, then B, then C. Other folders that were removed stay away.
      if (taken) set({ folders: stored.flatMap((folder) => (folder === taken ? taken : of(folder.id))) });
    } catch (error) {
      console.error('Failed to add directory:', error);
      // By now the error may come from the action behind allow, so the hint names the step that
      // gives the project a saved configuration.
      saving.setError('Failed to add directory. Save your config first.');
    }
  };

  // The field and the folder dialog both end in add. A dialog without a result, or no desktop
  // interface at all, gives an empty path, which allow ignores. The save bar counts a typed folder
  // as a change, because Save adds it too.
  return (
    <>
      <SettingsGroup title="Folders that agents may use">
        <Form onSubmit={() => add(path)} className="flex items-center gap-2 px-4 py-3">
          <Input
            aria-label="Folder to allow"
            className="font-mono text-xs"
            placeholder="~/Projects"
            value={path}
            onChange={({ target }) => setPath(target.value)}
          />
          <Button type="submit" size="sm" variant="outline" disabled={!path.trim()}>
            Add
          </Button>
          <Button
            size="sm"
            variant="outline"
            onClick={async () => void add((await desktopApi()?.selectFolder())?.path ?? '')}
          >
            <FolderOpen aria-hidden="true" />
            Choose…
          </Button>
        </Form>
        {folders.length > 0 ? (
          <ul aria-label="Allowed folders" className="divide-y">
            {folders.map((folder) => {
              // The button shows the permission that holds and switches to the other one. That
              // change and the removal find their row by object identity and build a new list, so
              // the stored folders aren't altered.
              const writes = folder.permission === 'read_write';
              // Undefined while there is no answer for this path. The row then shows neither a
              // badge nor a warning, so a folder isn't called invalid before it was looked at.
              const check = checks.get(folder.path);
              return (
                <li key={folder.id} className="flex flex-wrap items-center gap-2.5 py-1.5 pr-2 pl-4">
                  <Folder aria-hidden="true" className="size-4 shrink-0 text-faint" />
                  <span className="min-w-0 grow basis-40">
                    <PathText className="font-mono text-xs" title={folder.path}>
                      {folder.path}
                    </PathText>
                    {check && !isValid(check) ? (
                      <span className="block text-warning text-xs">
                        {check.exists
                          ? 'Brimlet isn’t allowed to read this folder.'
                          : 'This folder doesn’t exist on this computer.'}
                      </span>
                    ) : null}
                  </span>
                  <span className="ml-auto flex items-center gap-2.5">
                    {check ? <CheckBadge valid={isValid(check)} /> : null}
                    <Button
                      size="xs"
                      variant="outline"
                      title={writes ? 'Let agents only read here' : 'Let agents change files here'}
                      onClick={() =>
                        set({
                          folders: folders.map((other) =>
                            other === folder
                              ? { ...other, permission: writes ? 'read_only' : 'read_write' }
                              : other,
                          ),
                        })
                      }
                    >
                      {writes ? <Pencil aria-hidden="true" /> : <Eye aria-hidden="true" />}
                      {writes ? 'Read & Write' : 'Read Only'}
                    </Button>
                    <IconButton
                      size="md"
                      label={`Remove ${folder.path}`}
                      onClick={() => set({ folders: folders.filter((other) => other !== folder) })}
                    >
                      <X aria-hidden="true" className="size-4" />
                    </IconButton>
                  </span>
                </li>
              );
            })}
          </ul>
        ) : (
          <p className="px-4 py-3">
            {filesystem.allowedDirectories.length > 0
              ? 'Agents reach no files at all once you save this.'
              : 'Agents reach no files at all.'}
          </p>
        )}
        <p className="px-4 py-2.5 text-muted-foreground text-xs">
          This holds for files that agents open, write, move and upload. Commands can reach further: keep them
          out of a folder with the blocked paths of the bridge.
        </p>
      </SettingsGroup>
      <SettingsGroup title="Storage">
        <SettingsRow
          label="Temporary files"
          hint="Where scripts of agents are kept while they run"
          htmlFor="temp"
        >
          <Input
            id="temp"
            className="w-64 font-mono text-xs"
            placeholder="The system’s own folder"
            value={storage.tempDirectory}
            onChange={({ target }) => set({ storage: { ...storage, tempDirectory: target.value } })}
          />
        </SettingsRow>
        <SettingsRow label="Largest file in MB" hint="That agents read or write as a whole" htmlFor="largest">
          <OptionalNumberInput
            id="largest"
            min={1}
            step={1}
            className="w-24"
            placeholder="50"
            value={Number(storage.maxFileSizeMb) || undefined}
            onChange={(size) => set({ storage: { ...storage, maxFileSizeMb: String(size ?? '') } })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsSaveBar saving={saving} changed={edits !== null || path.trim() !== ''} onSave={save} />
    </>
  );
}

/**
 * Both must hold. The row still tells the two cases apart: a folder that is there but can't be
 * read gets another message than one that doesn't exist.
 */
const isValid = ({ exists, accessible }: FolderCheck) => exists && accessible;

function CheckBadge({ valid }: { valid: boolean }) {
  const Icon = valid ? CircleCheck : CircleAlert;
  return <StatusPill tone={valid ? 'success' : 'warning'} icon={Icon} label={valid ? 'Valid' : 'Invalid'} />;
}

/**
 * The paths are part of the name of the read, so another list of folders is another read. The line
 * break keeps neighbouring paths apart in that name.
 */
function useFolderChecks(paths: string[]): ReadonlyMap<string, FolderCheck> {
  const { data } = useDesktopRead(`folder checks ${paths.join('\n')}`, () => checkFolders(paths), {
    about: null,
    keepsLast: true,
  });
  // Without data this is an empty map, so callers can look up a path at once. The key is the path
  // in the answer, and a row finds its check if that is spelled as the path of the folder.
  return new Map(data?.map((check) => [check.path, check]));
}
