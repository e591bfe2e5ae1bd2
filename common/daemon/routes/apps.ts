/*
 * Types the requests about apps and their folders, variables, dev servers, manifests, chat
 * channels, logs and previews. Each entry ties a method and path to a line from looks, shows or
 * changes, with the types of its query, body and answer chained on where they are declared. The
 * kinds connect the entries: a write names what it makes old, and reads filed under those kinds
 * are due again. A write that leaves one out would let a page keep showing what it had.
 */
import type { DevServer, DevServerLook } from '@/common/apps/dev-server';
import type { LocalVariable } from '@/common/apps/local-env';
import type { SeedResult } from '@/common/apps/source-sync';
import type { MadeFile } from '@/common/files/made-file';
import type { AppRecord, AppWish, DeletedApp } from '@/common/records/app';
import type {
  AttachedChannel,
  ChannelNeeds,
  ChannelSetupStep,
  OfferedChannel,
} from '@/common/records/app-channel';
import type { AppFolder } from '@/common/records/app-folder';
import type { AppTypes, Manifests } from '@/common/records/app-type';
import type { AppLog } from '@/common/records/deployment';
import type { JobAnswer } from '@/common/records/job-run';
import { changes, looks, shows } from './line';

/** Which app's folder is meant, with the names after which a new one is called. */
interface NamedApp {
  /**
   * Both ids are required, both names optional. GET /app-folders/default asks for all four through
   * keyof, and POST /app-folders/prepare takes them in its body, so a field added here changes
   * both requests.
   */
  projectId: string;
  projectName?: string;
  webAppId: string;
  appName?: string;
}

/**
 * Writes into an app's folder name app-files, and by isOldAfter that also makes reads of env,
 * builds, design and versions old. So POST /app-env names app-files alone and GET /app-env is
 * still read again. It doesn't work the other way round: rotating a key names env, which leaves
 * reads of app-files such as GET /preview as they are.
 */
export const appsLines = {
  // apps
  'GET /apps': shows('apps').asks<'project'>().relays<AppRecord[]>(),
  'POST /apps': changes('apps')
    .takes<AppWish & { projectId?: string; description?: string }>({ manifestId: null })
    .relays<AppRecord>(),
  'PATCH /apps/:appId': changes('apps', 'deployments', 'tasks')
    .takes<{ name?: string; description?: string }>()
    .relays<AppRecord>(),
  'DELETE /apps/:appId': changes('apps', 'app-folders', 'deployments', 'tasks').relays<DeletedApp | null>(),
  'POST /apps/:appId/primary': changes('apps').takes<{ projectId?: string | null }>().relays<AppRecord>(),
  'GET /apps/:appId': shows('apps').relays<AppRecord>(),

  // app_types
  'GET /app-types': looks().relays<AppTypes>(),

  // app_folders
  'GET /app-folders': shows('app-folders')
    .asks<'project' | 'webAppId'>({ webAppId: 'app' })
    .relays<AppFolder[]>(),
  'PUT /app-folders': changes('app-folders', 'app-files')
    .takes<{ projectId: string; webAppId?: string; localPath: string }>({ webAppId: 'app' })
    .unmasked()
    .relays<AppFolder>(),
  'DELETE /app-folders': changes('app-folders', 'app-files').asks<'id' | 'webAppId'>({
    id: 'app-folder',
    webAppId: 'app',
  }),
  'GET /app-folders/project': shows('app-folders').asks<'projectId' | 'projectName'>().gives<{
    /**
     * This GET can make the folder that it answers with, so asking is more than a look. `created`
     * tells the two outcomes apart.
     */
    path: string;
    /** It was made just now. */
    created: boolean;
  }>(),
  'GET /app-folders/agent': shows('app-folders')
    .asks<'projectId' | 'agentId' | 'agentName' | 'projectName'>({ agentId: 'hosted-agent' })
    .gives<{ path: string; created: boolean; empty: boolean }>(),
  'GET /app-folders/default': shows('app-folders')
    .asks<keyof NamedApp>({ webAppId: 'app' })
    .gives<{ path: string; state: string; usable: boolean; reason?: string }>(),
  'POST /app-folders/prepare': changes('app-folders', 'app-files')
    .takes<NamedApp & { localPath?: string; adoptExisting?: boolean }>({ webAppId: 'app' })
    .unmasked()
    .gives<{
      /**
       * The body may leave `localPath` out, but the answer has to hold it. Go on with this one and
       * not with what was sent.
       */
      localPath: string;
      created: boolean;
      isDefault: boolean;
      /**
       * The same type that GET /app-folders lists, so the record is at hand without a second read.
       */
      folder: AppFolder;
      docs: string[];
    }>(),
  'POST /app-folders/seed': changes('app-folders', 'app-files')
    .takes<{ projectId: string; webAppId: string; localPath: string; requireSource?: boolean }>({
      webAppId: 'app',
    })
    .unmasked()
    .gives<SeedResult>(),
  'POST /app-folders/install': changes('app-files')
    .takes<{ localPath: string }>()
    .gives<{ ok: boolean; ran?: boolean; tool?: string | null; message?: string }>(),

  // app_env
  'GET /app-env': shows('env').asks<'webAppId'>({ webAppId: 'app' }).gives<{
    /** Where new values are written. */
    file: string;
    dir: string;
    /**
     * Whole variables are read here, whereas POST /app-env takes back just the key and value of
     * each.
     */
    vars: LocalVariable[];
  }>(),
  'POST /app-env': changes('app-files')
    .takes<{
      /**
       * The app alone decides where the variables go, so `projectId` may be missing. Pulling them
       * with POST /app-env/pull needs both ids.
       */
      webAppId: string;
      projectId?: string;
      /**
       * Picked from LocalVariable, so a change to the type of a key or value there reaches this
       * body, too. However many are sent, there is one answer for all: a count in `written`, a
       * list in `skipped` and a single `restarted`.
       */
      vars: Pick<LocalVariable, 'key' | 'value'>[];
      /**
       * Only a wish. Whether a restart came of it is told by `restarted` in the answer.
       */
      restart?: boolean;
    }>({ webAppId: 'app' })
    .unmasked()
    .gives<{ file: string; written: number; skipped: string[]; restarted: boolean }>(),
  'DELETE /app-env': changes('app-files')
    .asks<'webAppId' | 'key'>({ webAppId: 'app' })
    .gives<{ removedFrom: string[]; restarted: boolean }>(),
  'POST /app-env/pull': changes('app-files')
    .takes<{ webAppId: string; projectId: string }>({ webAppId: 'app' })
    .unmasked()
    .gives<{ pulled: number; unread: number; restarted: boolean }>(),

  // app_keys
  'GET /apps/:appId/keys': shows('env'),
  'POST /apps/:appId/keys/:key/rotate': changes('env').asks<'project'>().takes<{ environment?: string }>(),

  // dev_server
  'GET /dev-server': shows('dev-servers')
    .asks<'webAppId' | 'url'>({ webAppId: 'app' })
    .gives<DevServerLook>(),
  'POST /dev-server': changes('dev-servers')
    .takes<{ webAppId: string; projectId?: string; kind?: string; tunnel?: boolean; restart?: boolean }>({
      webAppId: 'app',
    })
    .gives<{ server: DevServer }>(),
  'DELETE /dev-server': changes('dev-servers')
    .asks<'webAppId'>({ webAppId: 'app' })
    .gives<{ stopped: true }>(),
  'POST /dev-server/tunnel-dependency': looks()
    .takes<{ webAppId: string; projectId?: string }>({ webAppId: 'app' })
    .gives<{ installed: true }>(),

  // manifests
  'GET /manifests': looks().relays<Manifests>(),
  'GET /manifests/:type': looks().asks<'variant'>(),
  'GET /manifests/:type/prompt': looks().asks<'variant' | 'userPrompt'>(),
  'GET /channels': looks().asks<'appType'>().relays<OfferedChannel[]>(),
  'GET /apps/:appId/manifest': shows('apps'),
  // The app's schedule tells when it ran last.
  'POST /apps/:appId/run': changes('app-files').relays<JobAnswer | null>(),
  'POST /apps/:appId/config': changes('apps').takes<Record<string, unknown>>().unmasked(),
  'GET /apps/:appId/setup': shows('apps').asks<'deployUrl'>(),
  'POST /apps/:appId/setup/:step/verify': changes('apps')
    .takes<{ deployUrl?: string }>()
    .relays<ChannelSetupStep>(),
  'GET /apps/:appId/channels': shows('chat-apps').relays<AttachedChannel[]>(),
  'POST /apps/:appId/channels': changes('chat-apps').takes<{ channelId: string; appType?: string }>({
    // Which kind of chat app.
    channelId: null,
  }),
  'DELETE /apps/:appId/channels/:channelId': changes('chat-apps'),
  'PUT /apps/:appId/channels/:channelId/config': changes('chat-apps', 'env')
    .takes<{
      /**
       * Values are texts, so a number or a switch has to be sent as its text. The line names env
       * besides chat-apps, so that pages with variables are read again as well.
       */
      values: Record<string, string>;
    }>()
    .unmasked(),
  'GET /apps/:appId/channels/:channelId/setup': shows('chat-apps').asks<'deployUrl'>().relays<ChannelNeeds>(),
  'POST /apps/:appId/channels/:channelId/setup/:step/verify': changes('chat-apps')
    .takes<{ deployUrl?: string }>()
    .relays<ChannelSetupStep>(),

  // logs
  'GET /projects/:projectId/logs': looks()
    .asks<'lines' | 'after' | 'webAppId' | 'environment'>({ webAppId: 'app' })
    .relays<AppLog>(),

  // preview
  'GET /preview': shows('app-files').asks<'path'>().gives<{
    /**
     * The preview is filed under app-files, so a write that names this kind makes it old, unless
     * both name the same id with different values.
     */
    url: string;
    root: string;
    changedAt: number;
    /** When any page from there that was shown has last been changed, and when anything that they use. */
    shownChangedAt: { pages: number; used: number };
  }>(),
  /** Where files lie now that agents made: null for those that were removed. */
  'POST /made-files': looks()
    .takes<{ files: readonly MadeFile[] }>()
    .gives<{ places: readonly (string | null)[] }>(),
};
