'use client';

import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import { isRecord } from '@/common/daemon/json.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { AppRecord } from '@/common/records/app';
import { ConfirmDialog } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { syncApp } from '@/src/quarn-client/sync-app';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * Stands in wherever a failure brings no message of its own.
 */
const FAILED = 'The folder couldn’t be linked. Try again.';

/** Lets an app use code that its owner has already. What lies in the chosen folder stays there. */
export function useFolderLink(
  { id: webAppId, name: appName, projectId }: AppRecord,
  onLinked: () => void,
): { choose: () => Promise<void>; dialog: ReactNode } {
  const call = useQuarnAction();
  /** A folder that has something in it already. */
  const [asked, setAsked] = useState<{ localPath: string } | null>(null);

  // Resolves to null once the folder is linked and to the reason otherwise. The dialog's
  // `onConfirm` hands that result on to `ConfirmDialog`.
  const link = async (localPath: string, adoptExisting = false): Promise<string | null> => {
    if (!projectId) return FAILED;
    const body = { projectId, webAppId, appName, localPath, adoptExisting };
    const { ok, error } = await call({ path: '/app-folders/prepare', method: 'POST', body });
    if (ok) {
      toast.success(`${appName} now uses the code in ${localPath}`);
      // The caller hears of the link before the sync below is started. That sync isn't awaited, so
      // the link counts as done without it.
      onLinked();
      // Brimlet's copy holds what a new app begins with. Left there, it would be taken for somebody's change.
      if (adoptExisting) void syncApp(projectId, { webAppId, cwd: localPath });
      return null;
    }
    const reason = error.message || FAILED;
    // The details of an error can have any shape, so they are checked to be a record before
    // `adoptable` is read, and only a literal true counts.
    const canAdopt = isRecord(error.details) && error.details.adoptable === true;
    // The first try goes out with `adoptExisting` false. If the folder is refused but adoptable,
    // the dialog opens instead of a toast. Confirming calls `link` again with true, and if that
    // fails neither branch runs: the reason is only returned, so the question isn't asked in a
    // circle.
    if (canAdopt && !adoptExisting) setAsked({ localPath });
    else if (!adoptExisting) toast.error(reason);
    return reason;
  };
  const choose = async () => {
    // Without the desktop bridge this is undefined, and a picker that fails gives null. Both end
    // as if no folder had been chosen.
    const chosen = await desktopApi()
      ?.selectFolder()
      .catch(() => null);
    if (chosen?.path) await link(chosen.path);
  };
  const dialog = asked ? (
    <ConfirmDialog
      title={`Use the code in ${fileNameOf(asked.localPath)}?`}
      description={`That folder has files in it that Brimlet didn’t create. ${appName} uses them as its code from then on, and your agents work on them. Brimlet commits their changes to its Git history, with what isn’t committed yet, and keeps a copy in the cloud. Nothing in it is deleted.`}
      action="Use it"
      harmless
      onConfirm={() => link(asked.localPath, true)}
      onClose={() => setAsked(null)}
    />
  ) : null;
  // The caller has to render `dialog`, or the question about a folder with files in it never
  // appears.
  return { choose, dialog };
}
