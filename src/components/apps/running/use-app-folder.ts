'use client';

import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import { listOf } from '@/common/records/schema';
import { prepareFolderOf } from '@/src/components/conversation/use-create-app';
import { useBusy } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** Until an agent has written the first of it. */
const LOOK_MS = 5_000;

/** Where an app's code lies on this computer, and whether there is any yet. */
export function useAppFolder(projectId: string, appId: string | null) {
  const { data, error, reload } = useQuarnFetch(appId && '/app-folders', {
    reads: listOf(AppFolder),
    query: { project: projectId, webAppId: appId },
    refreshMs: (rows) => (rows?.some(({ has_source }) => has_source) ? undefined : LOOK_MS),
  });
  const folder = data?.find(({ web_app_id }) => web_app_id === appId) ?? null;
  return {
    folder,
    isWithoutCode: data !== null && !folder?.has_source,
    /** Why it isn't known. */
    unread: data ? null : (error?.message ?? null),
    reload,
  };
}

export interface ArrivingCode {
  arriving: boolean;
  /** It was looked for, and there is none yet. */
  isMissing: boolean;
  error: string | null;
  retry: () => void;
}

/** Brings the code of an app that was built elsewhere to this computer, once somebody looks at the app here. */
export function useArrivingCode(
  projectId: string,
  { id: webAppId, name: appName }: AppRecord,
  { folder, isWithoutCode, unread, reload }: ReturnType<typeof useAppFolder>,
): ArrivingCode {
  // Nobody asked for it: whoever has gone on needn't hear that it failed, and it begins anew with the next look.
  const [error, setError] = useState<string | null>(null);
  const [wasSought, setSought] = useState(false);
  const [arriving, bring] = useBusy(async () => {
    setError(null);
    const end = await prepareFolderOf({ projectId, webAppId, appName }, true);
    reload();
    setSought(true);
    setError('error' in end ? end.error : null);
    const gone = folder && !folder.exists && folder.local_path;
    if (gone && 'localPath' in end && end.localPath !== gone) {
      // Its owner would go on in the old one, and wonder where the agents' work is.
      toast.warning(
        `The folder ${gone} isn’t there any more. ${appName} uses a copy from the cloud now. If you have moved yours, choose it with “Use code of this computer…”.`,
        { duration: 30_000 },
      );
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new name brings no new code
  useEffect(() => {
    if (isWithoutCode) void bring();
  }, [isWithoutCode]);
  return {
    arriving,
    isMissing: isWithoutCode && wasSought,
    error: error ?? unread,
    retry: unread ? reload : bring,
  };
}
