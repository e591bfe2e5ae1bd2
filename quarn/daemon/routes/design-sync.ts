import { isRecord } from '@/common/daemon/json.pure';
import type { DesignSyncResult } from '@/common/design/design-records';
import { readBrandFiles, resolveProjectFolders, writeBrand } from '@/quarn/daemon/design/brand-sync';
import { relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** A project's brand as files, and writing them into the folders of its apps. */
export const handleDesignSync: RouteHandler = async (request, response, context) => {
  const { method, segments, upstream } = context;
  const [family, projectId = '', area, action, more] = segments;
  if (family !== 'projects' || area !== 'design' || more) return false;
  const path = upstreamPath('projects', projectId, 'design', 'files');
  if (method === 'GET' && action === 'files') return relay(context, { path });
  if (method !== 'POST' || action !== 'sync') return false;

  const brand = await upstream.call({ path });
  if (!brand.ok) {
    const message = "Couldn't read this project's brand, so there is nothing to write.";
    sendError(response, 'upstream_error', message, 502);
    return true;
  }
  const send = (result: Omit<DesignSyncResult, 'projectId'>) => {
    sendData(response, { projectId, ...result } satisfies DesignSyncResult);
    return true;
  };
  const files = readBrandFiles(brand.data);
  if (files.length === 0) {
    const hasNoSettings = isRecord(brand.data) && brand.data.reason === 'no-settings';
    return send({ folders: [], skipped: hasNoSettings ? 'no-settings' : 'no-brand' });
  }
  const folders = await resolveProjectFolders(context, projectId);
  if (folders.length === 0) {
    const detail = 'No app in this project has a folder on this computer yet — link one and sync again.';
    return send({ folders: [], skipped: 'no-folders', detail });
  }
  try {
    return send({ folders: folders.map((folder) => writeBrand(folder, files)) });
  } catch (error) {
    const message = (error as Error).message || "Couldn't write the design files.";
    sendError(response, 'internal', message, 500);
    return true;
  }
};
