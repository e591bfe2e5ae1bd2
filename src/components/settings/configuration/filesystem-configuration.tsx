'use client';

import { CircleAlert, CircleCheck, Eye, Folder, FolderOpen, Pencil, X } from 'lucide-react';
import { type FormEvent, useEffect, useState } from 'react';
import type { FolderCheck } from '@/common/bridge/desktop-configuration';
import { addAllowedFolder, checkFolders, saveFilesystemConfig } from '@/src/actions/desktop-configuration';
import { Button, IconButton, Input, Mono, StatusPill } from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type AreaProps, ConfigurationPage, numberOr, SaveBar, useSaving } from './configuration-page';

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
  const { filesystem } = view;
  const [folders, setFolders] = useState(filesystem.allowedDirectories);
  const [storage, setStorage] = useState({
    ...filesystem.storage,
    maxFileSizeMb: String(filesystem.storage.maxFileSizeMb),
  });
  const [path, setPath] = useState('');
  const checks = useFolderChecks(folders.map((folder) => folder.path));
  const saving = useSaving('filesystem');

  const save = () =>
    saving.save(async () => {
      const tempDirectory = storage.tempDirectory.trim();
      const [temporary] = tempDirectory ? await checkFolders([tempDirectory]) : [];
      if (temporary && !isValid(temporary)) {
        return `There is no folder “${tempDirectory}” on this computer for temporary files. Name another, or leave the field empty for the system’s own.`;
      }
      const payload = {
        allowedDirectories: folders,
        storage: {
          ...storage,
          tempDirectory,
          maxFileSizeMb: numberOr(storage.maxFileSizeMb, 50),
        },
      };
      const saved = await saveFilesystemConfig({ ...owner, payload });
      onView(saved);
      setFolders(saved.filesystem.allowedDirectories);
      const { maxFileSizeMb } = saved.filesystem.storage;
      setStorage({ ...saved.filesystem.storage, maxFileSizeMb: String(maxFileSizeMb) });
      return undefined;
    });

  const add = async (wanted: string) => {
    const added = wanted.trim();
    if (!added) return;
    saving.setError(null);
    try {
      const changed = await addAllowedFolder({ ...owner, path: added });
      // What was changed here and not saved yet stays as it is.
      const known = new Set(folders.map((folder) => folder.path));
      const fresh = changed.allowedDirectories.filter((folder) => folder.path === added && !known.has(added));
      setFolders([...folders, ...fresh]);
      setPath('');
      onView({ ...view, filesystem: changed, saved: [...view.saved, 'filesystem'] });
    } catch (error) {
      console.error('Failed to add directory:', error);
      saving.setError('Failed to add directory. Save your config first.');
    }
  };

  return (
    <>
      <SettingsGroup title="Folders that agents may use">
        <form
          onSubmit={(event: FormEvent) => {
            event.preventDefault();
            void add(path);
          }}
          className="flex items-center gap-2 px-4 py-3"
        >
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
        </form>
        {folders.length > 0 ? (
          <ul aria-label="Allowed folders" className="divide-y">
            {folders.map((folder) => {
              const writes = folder.permission === 'read_write';
              const check = checks.get(folder.path);
              return (
                <li key={folder.id} className="flex flex-wrap items-center gap-2.5 py-1.5 pr-2 pl-4">
                  <Folder aria-hidden="true" className="size-4 shrink-0 text-faint" />
                  <span className="min-w-0 grow basis-40">
                    <Mono className="block truncate" title={folder.path}>
                      {folder.path}
                    </Mono>
                    {check && !isValid(check) ? (
                      <span className="block text-warning text-xs">
                        {check.exists
                          ? 'Brimlet isn’t allowed to read this folder.'
                          : 'This folder doesn’t exist on this computer.'}
                      </span>
                    ) : null}
                  </span>
                  {check ? <CheckBadge valid={isValid(check)} /> : null}
                  <Button
                    size="xs"
                    variant="outline"
                    title={writes ? 'Let agents only read here' : 'Let agents change files here'}
                    onClick={() =>
                      setFolders(
                        folders.map((other) =>
                          other === folder
                            ? { ...other, permission: writes ? 'read_only' : 'read_write' }
                            : other,
                        ),
                      )
                    }
                  >
                    {writes ? <Pencil aria-hidden="true" /> : <Eye aria-hidden="true" />}
                    {writes ? 'Read & Write' : 'Read Only'}
                  </Button>
                  <IconButton
                    size="md"
                    label={`Remove ${folder.path}`}
                    onClick={() => setFolders(folders.filter((other) => other !== folder))}
                  >
                    <X aria-hidden="true" className="size-4" />
                  </IconButton>
                </li>
              );
            })}
          </ul>
        ) : (
          <p className="px-4 py-3">Agents reach no files at all once you save this.</p>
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
            onChange={({ target }) => setStorage({ ...storage, tempDirectory: target.value })}
          />
        </SettingsRow>
        <SettingsRow label="Largest file in MB" hint="That agents read or write as a whole" htmlFor="largest">
          <Input
            id="largest"
            type="number"
            min={1}
            className="w-24"
            placeholder="50"
            value={storage.maxFileSizeMb}
            onChange={({ target }) => setStorage({ ...storage, maxFileSizeMb: target.value })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SaveBar saving={saving} onSave={save} />
    </>
  );
}

const isValid = ({ exists, accessible }: FolderCheck) => exists && accessible;

function CheckBadge({ valid }: { valid: boolean }) {
  const Icon = valid ? CircleCheck : CircleAlert;
  return <StatusPill tone={valid ? 'success' : 'warning'} icon={Icon} label={valid ? 'Valid' : 'Invalid'} />;
}

function useFolderChecks(paths: string[]): ReadonlyMap<string, FolderCheck> {
  const [checks, setChecks] = useState<ReadonlyMap<string, FolderCheck>>(new Map());
  const key = paths.join('\n');
  useEffect(() => {
    let current = true;
    checkFolders(key ? key.split('\n') : []).then(
      (found) => current && setChecks(new Map(found.map((check) => [check.path, check]))),
      () => {},
    );
    return () => {
      current = false;
    };
  }, [key]);
  return checks;
}
