'use client';

import { usePathname, useRouter } from 'next/navigation';
import { useEffect, useEffectEvent } from 'react';
import { toast } from 'sonner';
import { getProject } from '@/src/actions/projects';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { sidebarProject } from '@/src/components/common/navigation.pure';
import { leaveDeletedProject, renewProject, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** The open project is also renamed and deleted on other computers: the frame then says so, too. */
export function useRenewedProject(): void {
  const router = useRouter();
  const path = usePathname();
  const id = useProjectStore((project) => project.id);
  const userId = useBrimletUserStore((user) => user.id);
  // The id is part of the key, so opening another project starts a read of its own.
  const { data, error } = useCloudRead(id ? `project?id=${id}` : null, () => getProject(id), {
    about: { kind: 'projects', of: { projectId: id } },
  });

  useEffect(() => {
    if (data) renewProject(data);
  }, [data]);

  // Only a 404 counts as gone. Other failures, such as a lost connection, leave the project open.
  const isGone = error?.status === 404;
  // An effect event sees the latest path, user and id without being a dependency of the effect
  // below. Moving between pages therefore doesn't repeat the toast.
  const leave = useEffectEvent(() => {
    // Whoever has left its organization gets the same answer.
    toast.info(`${useProjectStore.getState().name} was deleted, or is no longer shared with you`);
    // Comes after the toast, which still needs the old name from the store.
    void leaveDeletedProject(userId);
    // Path and id are those of the last render, so they still speak of the project that is gone,
    // even though the store is being changed.
    if (sidebarProject(path, id)) router.replace('/projects');
  });
  useEffect(() => {
    if (isGone) leave();
  }, [isGone]);
}
