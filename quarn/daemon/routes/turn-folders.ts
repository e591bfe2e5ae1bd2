import { resolve } from 'node:path';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import { buildQuarnAppMentionValue, parseQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import { workspaceFolders } from '@/quarn/creative/workspace-registry';
import { appsOnDisk } from '@/quarn/daemon/apps/resolve-app';
import type { OtherFolder } from '@/quarn/daemon/runs/turn-options';
import type { Call } from '@/quarn/daemon/server/types';
import { isInside } from '@/system/safe-path';

/**
 * The folders that a message speaks of beside the one its agent starts in: other apps of the project, and its workspaces.
 * The agent may write there too. Only what the project really has counts, never a path that a mention claims.
 */
export async function foldersMentioned(
  context: Call,
  { projectId, cwd, mentions }: { projectId?: string; cwd: string; mentions?: readonly unknown[] },
): Promise<OtherFolder[]> {
  const named = (type: string) =>
    (mentions ?? []).flatMap((mention) =>
      isRecord(mention) && mention.type === type ? (textOf(mention.value) ?? []) : [],
    );
  const appIds = new Set(
    named('quarn_app').flatMap((value) => parseQuarnAppMentionValue(value)?.appId ?? []),
  );
  const paths = new Set(named('folder').map((path) => resolve(path)));
  if (!projectId || appIds.size + paths.size === 0) return [];
  const [apps, workspaces] = await Promise.all([
    appIds.size > 0 ? appsOnDisk(context, projectId) : [],
    paths.size > 0 ? workspaceFolders(projectId) : [],
  ]);
  return [
    ...apps.filter(({ webAppId }) => appIds.has(webAppId)),
    ...workspaces.filter((folder) => paths.has(resolve(folder))).map((folder) => ({ folder })),
  ].filter(({ folder }) => !isInside(cwd, folder));
}

/** The apps that a message is about or names, each with the folder that it has on this computer now. */
export async function appsMentioned(context: Call, projectId: string, mentions: unknown) {
  const named = (Array.isArray(mentions) ? mentions.filter(isRecord) : []).flatMap(
    ({ type, label, value }) => {
      const app =
        ['app', 'quarn_app'].includes(String(type)) && parseQuarnAppMentionValue(String(value ?? ''));
      return app ? [{ label, id: app.appId }] : [];
    },
  );
  const apps = named.length > 0 ? await appsOnDisk(context, projectId) : [];
  return named.map(({ label, id }) => {
    const folder = apps.find(({ webAppId }) => webAppId === id)?.folder;
    return { type: 'quarn_app', label, value: buildQuarnAppMentionValue(id, folder) };
  });
}

/** Tells the agent that the workspaces among them are for working in; other attached folders are to be read. */
export function appendWorkspaces(prompt: string, folders: readonly OtherFolder[]): string {
  const lines = folders.filter(({ webAppId }) => !webAppId).map(({ folder }) => `- ${folder}`);
  if (lines.length === 0) return prompt;
  const title = '[Workspaces referenced above — read and modify files here directly]';
  return [prompt, '', title, ...lines].join('\n');
}
