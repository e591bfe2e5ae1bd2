'use client';

import { useRouter } from 'next/navigation';
import { useEffect, useState } from 'react';
import type { AiRequest } from '@/common/cards/ai-request';
import { getAiRequestsByProjectId } from '@/src/actions/ai-requests';
import { cloudTaskHref } from '@/src/components/common/page-links.pure';
import { useAiRequestNotifications } from '@/src/components/tasks/use-task-notifications';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useProjectStore } from '@/src/stores/project';

const EVERY_MS = 15_000;

/**
 * Tells the owner when a cloud agent of the project waits for an answer, whatever the window shows. It also looks
 * while the window is hidden: that is when a notice is needed most.
 */
export function RequestNotices() {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  const [requests, setRequests] = useState<readonly AiRequest[]>([]);
  useAiRequestNotifications(requests, ({ task_id }) => router.push(cloudTaskHref(task_id)));

  useEffect(() => {
    if (!projectId || !desktopApi()) return;
    let left = false;
    const look = async () => {
      const pending = await getAiRequestsByProjectId(projectId, 'pending').catch(() => null);
      if (pending && !left) setRequests(pending);
    };
    void look();
    const timer = setInterval(look, EVERY_MS);
    return () => {
      left = true;
      clearInterval(timer);
    };
  }, [projectId]);
  return null;
}
