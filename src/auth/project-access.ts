import { BrimletUser } from '@/common/records/account';
import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from '@/src/actions/server/core-api';

/**
 * Refuses unless the signed-in user is the named one and the project is theirs to work on. The backend
 * answers another user's project like one that doesn't exist.
 */
export async function assertUserCanAccessProject(userId: string, projectId: string): Promise<void> {
  const [user] = await Promise.all([
    cloudRequest('/users/me', { reads: BrimletUser }),
    cloudRequest(`/projects/${pathSegment(projectId)}`),
  ]);
  if (user.id !== userId) throw new CloudError('This project belongs to another account.', 403);
}
