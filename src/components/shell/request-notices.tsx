'use client';

import { useRouter } from 'next/navigation';
import type { AiRequest } from '@/common/records/ai-request';
import { getAiRequestsByProjectId } from '@/src/actions/ai-requests';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { aiTaskHref } from '@/src/components/common/page-links.pure';
import { useAiRequestNotifications } from '@/src/components/tasks/use-task-notifications';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';

const EVERY_MS = 15_000;
const NONE: AiRequest[] = [];

/**
 * Tells the owner when a cloud agent of the project waits for an answer, whatever the window shows. It also looks
 * while the window is hidden: that is when a notice is needed most.
 */
export function RequestNotices() {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  const onDesktop = useQuarnAvailable();
  const { data } = useCloudRead(
    onDesktop && projectId ? `ai-requests?project=${projectId}` : null,
    () => getAiRequestsByProjectId(projectId, 'pending'),
    {
      about: { kind: 'ai-requests', of: { projectId } },
      refreshMs: EVERY_MS,
      refetchIntervalInBackground: true,
    },
  );
  useAiRequestNotifications(data ?? NONE, ({ task_id }) => router.push(aiTaskHref(task_id)));
  return null;
}
