import { existsSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isAbsolute } from 'node:path';
import { textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { startPreview, stopPreview } from '@/quarn/creative/preview-servers';
import { isWorkspaceKind } from '@/quarn/creative/workspace-paths';
import {
  findWorkspace,
  getWorkspace,
  listWorkspaces,
  registerWorkspace,
  takeFolder,
} from '@/quarn/creative/workspace-registry';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passFolder } from './record-scope';

type Answer = (
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext & { projectId: string },
) => Promise<void>;

/** The folders of a project in which videos are made, and the servers that show them. */
export const handleCreative: RouteHandler = async (request, response, context) => {
  if (context.method === 'GET' && context.segments.join('/') === 'creative/workspaces/resolve') {
    await resolveMention(response, context);
    return true;
  }
  const [family, projectId, area, ...rest] = context.segments;
  if (family !== 'projects' || !projectId || area !== 'creative') return false;
  const answer = ANSWERS[`${context.method} ${rest.join('/')}`];
  if (!answer) return false;
  if (context.method !== 'GET' && (await refuseUnreadableBody(request, response))) return true;
  await answer(request, response, { ...context, projectId });
  return true;
};

/** Which folder a message means that speaks of a workspace by its name. */
async function resolveMention(response: ServerResponse, { query, upstream }: RouteContext): Promise<void> {
  const [projectId, mention] = [query.get('project')?.trim(), query.get('mention')?.trim()];
  if (!projectId || !mention) return sendError(response, 'bad_request', 'Name a project and a workspace.');
  const workspace = await findWorkspace(upstream, projectId, mention);
  if (workspace) return sendData(response, { workspace });
  sendError(response, 'bad_request', `This project has no workspace “${mention}” on this computer.`, 404);
}

const ANSWERS: Readonly<Record<string, Answer>> = {
  'GET workspaces': async (_, response, { projectId, query, upstream }) => {
    const kind = query.get('kind');
    const found = await listWorkspaces(upstream, projectId, kind || undefined);
    if (found) sendData(response, found);
    else sendError(response, 'upstream_error', "Couldn't load your workspaces.", 502);
  },

  'GET workspace': async (_, response, { projectId, query }) => {
    const kind = query.get('kind');
    if (isWorkspaceKind(kind)) sendData(response, await getWorkspace(projectId, kind));
    else sendError(response, 'bad_request', 'Unknown workspace kind.');
  },

  'PUT workspace': async (request, response, context) => {
    const { projectId, upstream } = context;
    const { kind, path, name } = await readFields(request);
    const folder = textOf(path)?.trim();
    if (!isWorkspaceKind(kind)) return sendError(response, 'bad_request', 'Unknown workspace kind.');
    if (!folder || !isAbsolute(folder)) return sendError(response, 'bad_request', 'Choose a folder.');
    if (!(await passFolder(response, context, folder))) return;
    try {
      await takeFolder(projectId, kind, folder);
    } catch (error) {
      return sendError(response, 'bad_request', messageOf(error) || "Couldn't use that folder.");
    }
    const given = textOf(name)?.trim();
    const workspace = { projectId, kind, localPath: folder, ...(given && { name: given }) };
    sendData(response, await registerWorkspace(upstream, workspace));
  },

  'POST preview': async (request, response, context) => {
    const { kind, workspacePath: named } = await readFields(request);
    const workspacePath = textOf(named);
    if (!isWorkspaceKind(kind) || !workspacePath) {
      return sendError(response, 'bad_request', 'A workspace is required.');
    }
    if (!(await passFolder(response, context, workspacePath))) return;
    if (!existsSync(workspacePath)) {
      return sendError(response, 'bad_request', 'That folder no longer exists.');
    }
    const result = await startPreview({ kind, workspacePath });
    // That it doesn't come up is something its page shows, and no fault of ours.
    if (result.ok) sendData(response, { url: result.server.url, reused: result.reused });
    else sendData(response, { url: null, error: result.error, detail: result.detail });
  },

  'POST preview/stop': async (request, response, context) => {
    const { kind, workspacePath } = await readFields(request);
    if (!isWorkspaceKind(kind) || typeof workspacePath !== 'string') {
      return sendError(response, 'bad_request', 'A workspace is required.');
    }
    if (!(await passFolder(response, context, workspacePath))) return;
    sendData(response, { stopped: await stopPreview(kind, workspacePath) });
  },
};
