'use client';

import {
  ExternalLink,
  FileCode,
  FolderOpen,
  Globe,
  MoreHorizontal,
  Pencil,
  Star,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { AppRecord } from '@/common/apps/app-record';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { AppDetailsDialog, DeleteAppDialog } from './app-manage-dialogs';

/** What can be done with an app as a whole. */
export function AppManageMenu({
  app,
  folder,
  onChanged,
  onOpenFiles,
}: {
  app: AppRecord;
  /** Where its code lies on this computer. */
  folder?: string | null;
  onChanged: () => void;
  onOpenFiles?: () => void;
}) {
  const call = useQuarnAction();
  const [dialog, setDialog] = useState<'details' | 'delete' | null>(null);
  const [setting, setSetting] = useState(false);
  const { id, name, projectId, previewUrl, productionUrl } = app;

  const makePrimary = async () => {
    setSetting(true);
    const path = `/apps/${encodeURIComponent(id)}/primary`;
    const reply = await call({ path, method: 'POST', body: { projectId } });
    setSetting(false);
    if (!reply.ok) return toast.error(reply.error?.message || "Couldn't set the primary app.");
    toast.success(`${name} is now the primary app`);
    onChanged();
  };
  const dialogs = { app, onChanged, onClose: () => setDialog(null) };
  return (
    <>
      <Menu>
        <MenuTrigger asChild>
          <Button variant="ghost" size="icon-sm" aria-label={`Manage ${name}`} title="Manage this app">
            <MoreHorizontal aria-hidden="true" />
          </Button>
        </MenuTrigger>
        <MenuContent align="end">
          {previewUrl ? (
            <MenuItem onSelect={() => openExternalUrl(previewUrl)}>
              <ExternalLink /> Open the test link
            </MenuItem>
          ) : null}
          {productionUrl ? (
            <MenuItem onSelect={() => openExternalUrl(productionUrl)}>
              <Globe /> Open the live site
            </MenuItem>
          ) : null}
          {onOpenFiles ? (
            <MenuItem onSelect={onOpenFiles}>
              <FileCode /> Open its files
            </MenuItem>
          ) : null}
          {folder ? (
            <MenuItem onSelect={() => void desktopApi()?.openLocalFolder(folder)}>
              <FolderOpen /> Show it on this computer
            </MenuItem>
          ) : null}
          <MenuItem onSelect={() => setDialog('details')}>
            <Pencil /> Edit name and description
          </MenuItem>
          {projectId && !app.isPrimary ? (
            <MenuItem
              disabled={setting}
              onSelect={(event) => {
                event.preventDefault();
                void makePrimary();
              }}
            >
              <Star /> {setting ? 'Setting…' : 'Make this the primary app'}
            </MenuItem>
          ) : null}
          <MenuSeparator />
          <MenuItem variant="destructive" onSelect={() => setDialog('delete')}>
            <Trash2 /> Delete this app
          </MenuItem>
        </MenuContent>
      </Menu>
      {dialog === 'details' ? <AppDetailsDialog {...dialogs} /> : null}
      {dialog === 'delete' ? <DeleteAppDialog {...dialogs} /> : null}
    </>
  );
}
