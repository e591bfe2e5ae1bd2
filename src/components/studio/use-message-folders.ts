'use client';

import { buildQuarnAppMentionValue, parseQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import type { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import type { MessageMention } from '@/common/records/mention';
import { listOf, record } from '@/common/records/schema';
import { VideoWorkspace } from '@/common/records/video-workspace';
import { prepareFolderOf } from '@/src/components/conversation/use-create-app';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { SendTarget } from './send-target.pure';
import { findWorkspaceRefs } from './workspace-refs.pure';

/**
 * Only the workspace is read from the reply; its path and name are all that a mention needs.
 */
const FoundWorkspace = record({ workspace: VideoWorkspace });

/** Where on this computer the things lie that a message speaks of. */
export function useMessageFolders(projectId: string) {
  const call = useQuarnAction();
  const { data, reload } = useQuarnFetch('/app-folders', {
    reads: listOf(AppFolder),
    query: { project: projectId },
  });

  /** An app without a folder gets one. */
  const folderOf = async ({ id, name }: AppRecord, latest?: AppFolder | null): Promise<string> => {
    // `latest` lets a caller who holds a newer record pass by the list, which may not be loaded
    // yet; null falls back to the list.
    const known = latest ?? data?.find(({ web_app_id }) => web_app_id === id);
    // A path alone isn't enough: a record whose folder no longer exists goes on to have one
    // prepared.
    if (known?.exists && known.local_path) return known.local_path;
    const made = await prepareFolderOf({ projectId, webAppId: id, appName: name });
    // Thrown so that the whole of `mentionAll` fails, rather than giving back mentions that lack
    // an app.
    if ('error' in made) throw new Error(made.error);
    // The list learns of the new folder for later calls; this one answers from the result and
    // needn't wait for it.
    reload();
    return made.localPath;
  };

  const mentionApp = async ({
    app,
    token: label,
  }: SendTarget<AppRecord>['others'][number]): Promise<MessageMention> => {
    // Not a mere lookup: building the value may first create the app's folder through `folderOf`.
    const value = buildQuarnAppMentionValue(app.id, await folderOf(app), app.type, app.framework ?? '');
    return { type: 'quarn_app', label, value };
  };

  const mentionWorkspaces = async (text: string): Promise<MessageMention[]> => {
    // The lookups run side by side, and their replies keep the order in which the text names the
    // workspaces.
    const replies = await Promise.all(
      findWorkspaceRefs(text).map(({ query: mention }) =>
        call({
          reads: FoundWorkspace,
          path: '/creative/workspaces/resolve',
          query: { project: projectId, mention },
        }),
      ),
    );
    // A reference that resolves to nothing is dropped without an error. Keyed by path, so two
    // spellings of one workspace, such as a quoted and a hyphenated one, end as one mention.
    const found = new Map(
      replies.flatMap(({ data }) => (data ? [[data.workspace.local_path, data.workspace.name]] : [])),
    );
    return [...found].map(([value, label]) => ({ type: 'folder', label, value }));
  };

  /**
   * The message's mentions, with all that its text names, as an agent finds it. Work on another app than the one that is
   * `shown` says so.
   */
  const mentionAll = async (
    { text, mentions }: { text: string; mentions: readonly MessageMention[] },
    { app: worked, others }: SendTarget<AppRecord>,
    shown: string,
  ): Promise<MessageMention[]> => {
    const elsewhere = worked.id !== shown;
    // The app worked on is added only when it isn't the one on show. With A shown and B worked on,
    // `named` is B and then the others; with A for both, it is the others alone.
    const named = elsewhere ? [{ app: worked, token: worked.name }, ...others] : others;
    const [apps, workspaces] = await Promise.all([
      Promise.all(
        named.map(async (one) => {
          const mention = await mentionApp(one);
          // Notes are given only when work is elsewhere, and only to the two apps that could be
          // confused. With A shown, B worked on, and A and C as others, B "is worked on", A "was
          // open" and C has no note.
          if (!elsewhere || ![worked.id, shown].includes(one.app.id)) return mention;
          return { ...mention, note: one.app === worked ? 'is worked on' : 'was open' };
        }),
      ),
      mentionWorkspaces(text),
    ]);
    // Compared by app id and not by the whole value, which also holds the folder, type and
    // framework and may differ from the one just built.
    const isOther = ({ type, value }: MessageMention) =>
      type === 'quarn_app' && named.some(({ app }) => app.id === parseQuarnAppMentionValue(value)?.appId);
    const isKnown = ({ value }: MessageMention) => mentions.some((mention) => mention.value === value);
    // A mention of a named app that came with the message gives way to the fresh one, so the app
    // isn't listed twice. For folders it is the other way round: the one already there stays.
    return [
      ...mentions.filter((mention) => !isOther(mention)),
      ...apps,
      ...workspaces.filter((workspace) => !isKnown(workspace)),
    ];
  };

  return { folders: data, folderOf, mentionAll };
}
