/*
 * Copies a project's brand from upstream into the folders of its apps. Both reads, of the brand
 * and of the folders, come before the first write, so a failed read leaves the disk as it was and
 * ends in a 502. Having nothing to write, or nowhere to write it, is an ordinary answer instead:
 * no folders, and the reason under skipped.
 */
import type { DesignSyncResult } from '@/common/design/design-records';
import { BrandFiles } from '@/common/records/brand-file';
import { messageOf } from '@/common/text/error-message.pure';
import { resolveProjectFolders, writeBrand } from '@/quarn/daemon/design/brand-sync';
import { relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** A project's brand as files, and writing them into the folders of its apps. */
export const designSyncRoutes = routes({
  'GET /projects/:projectId/design/files': relayed(),
  'POST /projects/:projectId/design/sync': sync,
});

async function sync(call: Call<'POST /projects/:projectId/design/sync'>): Promise<void> {
  const { response, upstream, projectId } = call;
  const brand = await upstream.call({
    reads: BrandFiles,
    path: upstreamPath('projects', projectId, 'design', 'files'),
  });
  if (!brand.ok) {
    const message = "Couldn't read this project's brand, so there is nothing to write.";
    return sendError(response, 'upstream_error', message, 502);
  }
  const send = (result: Omit<DesignSyncResult, 'projectId'>) => sendData(response, { projectId, ...result });
  const { files, reason } = brand.data;
  // Only 'no-settings' is handed on as it came. An empty list with another reason, or with none,
  // is reported as 'no-brand'.
  if (files.length === 0) {
    return send({ folders: [], skipped: reason === 'no-settings' ? reason : 'no-brand' });
  }
  const folders = await resolveProjectFolders(call, projectId);
  // No list means that the folders couldn't be read; an empty list means that they were read and
  // there are none. The two must stay apart, since only the first is an error.
  if (!folders) {
    const message = 'The folders of this project’s apps couldn’t be read, so nothing was written.';
    return sendError(response, 'upstream_error', message, 502);
  }
  if (folders.length === 0) {
    const detail = 'No app in this project has a folder on this computer yet — link one and sync again.';
    return send({ folders: [], skipped: 'no-folders', detail });
  }
  try {
    send({ folders: folders.map((folder) => writeBrand(folder, files)) });
  } catch (error) {
    sendError(response, 'internal', messageOf(error) || "Couldn't write the design files.", 500);
  }
}
