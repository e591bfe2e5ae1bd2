'use client';

import {
  ExternalLink,
  FileCode,
  FolderOpen,
  FolderSymlink,
  Globe,
  MoreHorizontal,
  Pencil,
  Settings2,
  Star,
  Trash2,
} from 'lucide-react';
import dynamic from 'next/dynamic';
import { useState } from 'react';
import { toast } from 'sonner';
import { resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
  useBusy,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { AppDetailsDialog, DeleteAppDialog } from './app-manage-dialogs';
import { useFolderLink } from './use-folder-link';

/**
 * Loaded through a dynamic import, so the inspector's code stays out of the menu's own bundle
 * until the dialog is first rendered. The then step hands over the named export as the component.
 */
const AppInspectorDialog = dynamic(() =>
  import('./app-inspector-dialog').then((module) => module.AppInspectorDialog),
);

/** What can be done with an app as a whole. */
export function AppManageMenu({
  app,
  folder,
  onChanged,
  onDeleted = onChanged,
  onOpenFiles,
}: {
  app: AppRecord;
  /** Where its code lies on this computer. */
  folder?: string | null;
  /**
   * Called after the primary app was set, and handed on to the folder link and the details dialog.
   * The delete dialog gets onDeleted in its place, which is this same function unless another is
   * given.
   */
  onChanged: () => void;
  /** Where that leads on from its page. */
  onDeleted?: () => void;
  /**
   * Without it the entry for the files is left out.
   */
  onOpenFiles?: () => void;
}) {
  // One state serves three dialogs, so opening one replaces another and null means that none is
  // open. They are rendered beside the menu, not within it, since its content goes away when it
  // closes.
  const call = useQuarnAction();
  const [dialog, setDialog] = useState<'inspector' | 'details' | 'delete' | null>(null);
  // The choice begins in the menu through linking.choose, while linking.dialog is rendered outside
  // it for the same reason as the other dialogs.
  const linking = useFolderLink(app, onChanged);
  // An app may have no projectId. The inspector, the link to a local folder and the primary mark
  // all depend on it, so their entries are hidden then.
  const { id, name, projectId } = app;
  const previewUrl = resolveAppIframeUrl(app);
  const productionUrl = resolveAppIframeUrl(app, 'production');

  // The first value is true while the request runs. It disables the entry and changes its words,
  // so a second press can't send the request again.
  const [setting, makePrimary] = useBusy(async () => {
    const path = to('/apps/:appId/primary', { appId: id });
    const reply = await call({ path, method: 'POST', body: { projectId } });
    // A refused request ends here, before the success message and before onChanged. The fallback
    // text also covers an empty message, because of || instead of ??.
    if (!reply.ok) return toast.error(reply.error.message || "Couldn't set the primary app.");
    toast.success(`${name} is now the primary app`);
    onChanged();
  });
  // Shared by the details and delete dialogs. For the delete dialog onChanged is given again after
  // the spread, and that order lets onDeleted win.
  const dialogs = { app, onChanged, onClose: () => setDialog(null) };
  return (
    <>
      <Menu>
        <MenuTrigger asChild>
          <IconButton size="sm" label={`Manage ${name}`} title="Manage this app">
            <MoreHorizontal aria-hidden="true" />
          </IconButton>
        </MenuTrigger>
        <MenuContent align="end">
          {projectId ? (
            <MenuItem onSelect={() => setDialog('inspector')}>
              <Settings2 /> Manage this app
            </MenuItem>
          ) : null}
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
          {projectId ? (
            <MenuItem onSelect={() => void linking.choose()}>
              <FolderSymlink /> Use code of this computer…
            </MenuItem>
          ) : null}
          <MenuItem onSelect={() => setDialog('details')}>
            <Pencil /> Edit name and description
          </MenuItem>
          {projectId && !app.isPrimary ? (
            <MenuItem
              disabled={setting}
              onSelect={(event) => {
                // Keeps the menu open after the choice, so that the entry can be seen changing to
                // "Setting…" while the request runs.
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
      {linking.dialog}
      {dialog === 'inspector' && projectId ? (
        <AppInspectorDialog open appId={id} projectId={projectId} onOpenChange={() => setDialog(null)} />
      ) : null}
      {dialog === 'details' ? <AppDetailsDialog {...dialogs} /> : null}
      {dialog === 'delete' ? <DeleteAppDialog {...dialogs} folder={folder} onChanged={onDeleted} /> : null}
    </>
  );
}
