import { statSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { resolveAppFolder, resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext } from '@/quarn/daemon/server/types';

/** What the routes that start a turn have in common. */

/** What is being got ready. A run stands in its registry only once it has started. */
const held = new Set<string>();

/**
 * Keeps a run's key for one caller while it gathers what the turn needs, so that a double click starts one agent.
 * Gives the function that lets go of it, or nothing when the key runs or is kept already.
 */
export function holdKey(key: string): (() => void) | undefined {
  if (held.has(key) || isRunActive(key)) return undefined;
  held.add(key);
  return () => held.delete(key);
}

/** Pages read a refusal as data and word it themselves. */
export function refuseTurn(
  response: ServerResponse,
  reason: 'agent_busy' | 'agent_not_available' | 'empty_prompt' | 'unsupported',
): true {
  sendData(response, { started: false, ...(reason === 'unsupported' ? { supported: false } : { reason }) });
  return true;
}

/** Where the agent works: the folder that was named, else the app's, else the project's. */
export async function folderForTurn(
  context: RouteContext,
  { cwd, webAppId, projectId }: { cwd?: string; webAppId?: string; projectId?: string },
): Promise<string | undefined> {
  if (cwd) return cwd;
  return webAppId ? resolveAppFolder(context, webAppId) : resolveProjectWorkspace(context, projectId);
}

/** The folder when it is there. When it gives nothing, the request has been answered: no agent could start there. */
export function existingFolder(response: ServerResponse, folder: string | undefined): string | undefined {
  if (folder && statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return folder;
  const missing = folder
    ? `There is no folder ${folder} on this computer`
    : 'This project has no folder on this computer yet';
  const message = `${missing}. Set up a folder for it in Brimlet, then try again.`;
  sendError(response, 'folder_unavailable', message, 409);
  return undefined;
}

/** A field of a request that may be absent, empty or something else. */
export const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
