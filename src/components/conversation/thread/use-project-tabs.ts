'use client';

import { useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { toast } from 'sonner';
import { openCollabFolder } from '@/src/components/folders/folders';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';
import { useProjectStore } from '@/src/stores/project';
import { PROJECT_TABS } from './project-tabs.pure';

/** Leads to a part of the project that an agent points to. */
export function useProjectTabs(projectId: string): (kind: string) => void {
  const router = useRouter();
  return useCallback(
    async (kind) => {
      // A kind that the map doesn't know leads nowhere, without a message.
      const hrefOf = PROJECT_TABS.get(kind);
      if (!hrefOf) return;
      if (kind === 'files') {
        // The folder has to be there before anything opens. Without one the user is told so and
        // stays on the page they are on.
        const folder = await getOrCreateProjectWorkspacePath(projectId);
        if (!folder) {
          toast.error('This project has no folder on this computer yet.');
          return;
        }
        // Awaited, so that the approval is through before the folder opens. Where there is no
        // desktop API, this step falls away.
        await desktopApi()?.collabApproveDirectory(folder);
        // The name is read at the moment of the call, so a renamed project needs no new callback.
        openCollabFolder(folder, useProjectStore.getState().name || 'Project');
      }
      router.push(hrefOf(projectId));
    },
    [router, projectId],
  );
}
