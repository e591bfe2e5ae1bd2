import { to } from '@/common/daemon/routes';
import { askDaemon } from './ask-daemon';

const AGAIN = 'Try again in a moment.';

/** Brings an app's folder and the cloud's copy of its code together. Answers why that failed, or null. */
export async function syncApp(
  projectId: string,
  { webAppId, cwd }: { webAppId: string; cwd: string },
): Promise<string | null> {
  const path = to('/projects/:projectId/git/sync', { projectId });
  const { data, error } = await askDaemon({ path, method: 'POST', body: { webAppId, cwd } });
  if (error) return error.message || AGAIN;
  return 'ok' in data && !data.ok ? data.message || AGAIN : null;
}
