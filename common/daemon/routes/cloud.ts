/*
 * Types the requests about what a project has in the cloud: databases, sign-in, storage,
 * functions, variables, domains, connections, chat channels, media and payments. Each entry ties a
 * method and path to a line from looks, shows or changes, and the chained calls add the types of
 * query, body and answer where they are declared. The kinds link writes to reads: a write under
 * databases makes the reads filed there due again. Most answers are declared with relays, but the
 * lists of variables with gives.
 */
import type { NewColumn } from '@/common/apps/project-database.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { AppVariable, AppVariableValue, SentVariable } from '@/common/records/app-variable';
import type { AppVersion } from '@/common/records/app-version';
import type { ChatCheck, ChatProvider } from '@/common/records/chat-provider';
import type { ComposioTool, Connection, StartedConnection, Toolkit } from '@/common/records/connection';
import type {
  Database,
  DatabaseRepair,
  TableColumn,
  TableRows,
  TableSummary,
} from '@/common/records/database';
import type {
  BucketObjects,
  CloudFunction,
  DedicatedBackend,
  ObjectBucket,
} from '@/common/records/dedicated-backend';
import type { AppAddresses, GivenAddress } from '@/common/records/deployment';
import type { Domain } from '@/common/records/domain';
import type {
  EndUser,
  EndUserSession,
  SignIn,
  SignInOwner,
  SignInProviders,
} from '@/common/records/end-user';
import type { GeneratedImages } from '@/common/records/generated-images';
import type { OutsidePage } from '@/common/records/outside-page';
import type {
  PaymentAccount,
  PaymentMode,
  PaymentModeChange,
  PaymentOverview,
} from '@/common/records/payments';
import type { Project } from '@/common/records/project';
import type {
  ProjectStorage,
  SentFile,
  StorageTotals,
  StoredObject,
  StoredObjects,
} from '@/common/records/stored-object';
import { changes, looks, shows } from './line';

/**
 * Columns and arguments differ from project to project, so the values stay unknown and need a
 * check before use. A database query answers either with a list of these or with an object whose
 * `rows` may be missing: ask Array.isArray first, then whether `rows` is there.
 */
type Row = Record<string, unknown>;

/** Which variables are meant: of the main app and all sites where nothing is named. */
type Site = 'webAppId' | 'environment';

/** What is asked about a picture, a film or a recording. */
interface MediaQuestion {
  /**
   * The `type` decides which fields exist: with 'url' there is an address and no data, with
   * 'base64' there is data and perhaps a `mimeType`. Check it before reading either. Whether the
   * source is a picture, a film or a recording isn't told here but by the path, as the three
   * understand lines share this body.
   */
  source: { type: 'url'; url: string } | { type: 'base64'; data: string; mimeType?: string };
  query: string;
  /**
   * May be left out, unlike `query`, without which no question is complete.
   */
  task?: string;
}

/**
 * Several writes reach further than their path suggests, and their kinds say so. The three
 * database repairs name databases, env and deployments; publishing names deployments, domains and
 * versions; generating images names usage and storage, whereas understanding them names usage
 * alone. A database query names databases whatever its text, since its type doesn't tell reading
 * from writing. When a request gets a new effect, add its kind here, or the pages that show it
 * keep their old state. Reads of env and versions also become old by app-files, which writes in
 * other tables name.
 */
export const cloudLines = {
  // projects
  'GET /projects': shows('projects').relays<Project[]>(),
  'GET /projects/:projectId': shows('projects').relays<Project>(),
  'GET /projects/:projectId/versions': shows('versions')
    .asks<'webAppId' | 'agentId' | 'limit'>({ agentId: 'hosted-agent', webAppId: 'app' })
    .relays<AppVersion[]>(),
  'GET /projects/:projectId/databases': shows('databases').relays<Database[]>(),
  'POST /projects/:projectId/databases': changes('databases').relays<Database>(),
  'GET /projects/:projectId/web-apps/:appId/web-info': shows('domains').relays<AppAddresses>(),
  'GET /projects/:projectId/web-apps/:appId/pages': shows('domains'),
  'GET /projects/:projectId/auth': shows('end-users').relays<SignIn>(),
  // Turned on, it makes the tables that it needs.
  'PATCH /projects/:projectId/auth': changes('end-users', 'databases')
    .takes<{ enabled: boolean }>()
    .relays<SignIn>(),
  'GET /projects/:projectId/auth/mode': shows('end-users').relays<SignInOwner>(),
  'GET /projects/:projectId/auth/oauth-providers': shows('end-users').relays<SignInProviders>(),
  'POST /projects/:projectId/auth/oauth-providers': changes('end-users')
    .takes<{
      /**
       * Any text fits, so the compiler doesn't catch a misspelled provider. Removing one names it
       * in the path instead.
       */
      provider: string;
      clientId: string;
      /**
       * No answer type is declared for this line. To see the result, read the providers again with
       * the GET on the same path, which is filed under end-users like this write.
       */
      clientSecret: string;
    }>({ clientId: null })
    .unmasked(),
  'DELETE /projects/:projectId/auth/oauth-providers/:provider': changes('end-users'),
  'GET /projects/:projectId/auth/sessions': shows('end-users').relays<EndUserSession[]>(),
  'DELETE /projects/:projectId/auth/sessions/:sessionId': changes('end-users'),
  'POST /projects/:projectId/auth/transfer-ownership': changes('end-users').relays<OutsidePage>(),
  'GET /projects/:projectId/auth/users': shows('end-users').relays<EndUser[]>(),
  'POST /projects/:projectId/auth/users': changes('end-users')
    .takes<{
      email: string;
      /**
       * Required when a user is made. Changing it later has its own line, which takes nothing but
       * the new password and has the user in its path.
       */
      password: string;
      name?: string;
      /**
       * Leaving it out isn't the same as false: the type lets a caller say nothing about it.
       */
      emailVerified?: boolean;
    }>()
    .unmasked(),
  'DELETE /projects/:projectId/auth/users/:userId': changes('end-users'),
  'POST /projects/:projectId/auth/users/:userId/password': changes('end-users')
    .takes<{ password: string }>()
    .unmasked(),
  'POST /projects/:projectId/auth/users/:userId/revoke-sessions': changes('end-users').relays<{
    /**
     * The number may be missing even when the request worked. Treat that as unknown and not as 0.
     */
    revoked?: number;
  }>(),
  'GET /projects/:projectId/storage': shows('storage').relays<ProjectStorage[]>(),
  'POST /projects/:projectId/storage': changes('storage').relays<ProjectStorage>(),
  'GET /projects/:projectId/storage/hierarchy': shows('storage')
    // Only so many, those that were changed last; some clouds answer all the same with everything.
    .asks<'latest'>()
    .relays<StoredObjects>(),
  'GET /projects/:projectId/storage/stats': shows('storage').relays<StorageTotals>(),
  'POST /projects/:projectId/storage/upload': changes('storage')
    .takes<{ filename: string; folder?: string; dataBase64: string }>()
    .unmasked()
    .relays<SentFile>(),
  'PATCH /projects/:projectId/storage/object': changes('storage')
    .takes<{ oldKey: string; newKey: string }>()
    .unmasked()
    .relays<StoredObject>(),
  'DELETE /projects/:projectId/storage/object': changes('storage').asks<'key'>(),
  'GET /projects/:projectId/neon-backend/status': shows('functions').relays<DedicatedBackend>(),
  'PATCH /projects/:projectId/neon-backend/toggle': changes('functions', 'storage').takes<{
    /**
     * One request switches either of the two, so the line names both kinds whichever is sent. GET
     * neon-backend/status is filed under functions: if switching storage named storage alone, that
     * status would not be read again.
     */
    capability: 'functions' | 'storage';
    /**
     * The state that is wanted, in spite of the `toggle` in the path. Sending true twice asks for
     * the same thing twice and doesn't switch back.
     */
    enabled: boolean;
  }>(),
  'GET /projects/:projectId/neon-functions': shows('functions').relays<CloudFunction[]>(),
  'DELETE /projects/:projectId/neon-functions/:name': changes('functions'),
  'GET /projects/:projectId/neon-storage/buckets': shows('storage').relays<ObjectBucket[]>(),
  'DELETE /projects/:projectId/neon-storage/buckets/:name': changes('storage'),
  'GET /projects/:projectId/neon-storage/buckets/:name/objects': shows('storage').relays<BucketObjects>(),
  'DELETE /projects/:projectId/neon-storage/buckets/:name/objects': changes('storage').asks<'key'>(),

  // database
  'GET /projects/:projectId/db/tables': shows('databases').relays<TableSummary[]>(),
  'POST /projects/:projectId/db/tables': changes('databases')
    .takes<{
      /**
       * The table has no other id: the lines for its columns, its records and its deletion take a
       * `:table` in their path.
       */
      name: string;
      /**
       * The list is only read, so a constant one can be passed. An empty list fits the type as
       * well, so whoever needs at least one column has to check that.
       */
      columns: readonly NewColumn[];
    }>()
    .unmasked(),
  'DELETE /projects/:projectId/db/tables/:table': changes('databases'),
  'GET /projects/:projectId/db/tables/:table/columns': shows('databases').relays<TableColumn[]>(),
  'GET /projects/:projectId/db/tables/:table/records': shows('databases')
    .asks<'limit' | 'offset' | 'sort' | 'direction'>()
    .relays<TableRows>(),
  'POST /projects/:projectId/db/tables/:table/record': changes('databases').takes<{ data: Row }>().unmasked(),
  'PATCH /projects/:projectId/db/tables/:table/record/:row': changes('databases')
    .takes<{ data: Row }>()
    .unmasked(),
  'DELETE /projects/:projectId/db/tables/:table/record/:row': changes('databases'),
  'POST /projects/:projectId/db/query': changes('databases')
    .takes<{ query: string }>()
    .unmasked()
    .relays<{ rows?: Row[] } | Row[]>(),
  'POST /projects/:projectId/db/repair-connection': changes(
    'databases',
    'env',
    'deployments',
  ).relays<DatabaseRepair | null>(),
  'POST /projects/:projectId/db/refresh-credential': changes(
    'databases',
    'env',
    'deployments',
  ).relays<DatabaseRepair | null>(),
  'POST /projects/:projectId/db/reset-password': changes(
    'databases',
    'env',
    'deployments',
  ).relays<DatabaseRepair | null>(),

  // env
  'GET /projects/:projectId/env': shows('env').asks<Site>({ webAppId: 'app' }).gives<AppVariable[]>(),
  'POST /projects/:projectId/env': changes('env', 'deployments')
    .takes<{ webAppId?: string; envs: readonly SentVariable[] }>({ webAppId: 'app' })
    .unmasked()
    .gives<AppVariable[]>(),
  'GET /projects/:projectId/env/:key': shows('env')
    .asks<Site>({ webAppId: 'app' })
    .relays<AppVariableValue>(),
  'DELETE /projects/:projectId/env/:key': changes('env').asks<Site>({ webAppId: 'app' }),
  'GET /projects/:projectId/web-apps/:appId/envs': shows('env').gives<AppVariable[]>(),
  'POST /projects/:projectId/web-apps/:appId/envs': changes('env', 'deployments')
    .takes<{
      /**
       * The same list that POST /projects/:projectId/env takes. Here the app is part of the path
       * and can't be left out, while there `webAppId` is an optional field of the body.
       */
      envs: readonly SentVariable[];
      /** What is online starts again with them. */
      is_redeploy_latest_version?: boolean;
    }>()
    .unmasked()
    .gives<AppVariable[]>(),
  'GET /projects/:projectId/web-apps/:appId/envs/:key': shows('env').relays<AppVariableValue>(),
  'DELETE /projects/:projectId/web-apps/:appId/envs/:key': changes('env'),

  // domains
  'GET /projects/:projectId/web-apps/:appId/domains': shows('domains').relays<Domain[]>(),
  'POST /projects/:projectId/web-apps/:appId/domains/:domain/check': changes('domains'),
  'POST /projects/:projectId/web-apps/:appId/domains': changes('domains', 'deployments').takes<{
    /**
     * One domain for each request. Adding, removing and making one primary name deployments as
     * well, whereas checking one names domains alone.
     */
    domain: string;
  }>(),
  'POST /projects/:projectId/web-apps/:appId/domains/:domain/primary': changes('domains', 'deployments'),
  'DELETE /projects/:projectId/web-apps/:appId/domains/:domain': changes('domains', 'deployments'),
  'POST /projects/:projectId/web-apps/:appId/deployments/publish': changes(
    'deployments',
    'domains',
    'versions',
  )
    .takes<{ environment: ShipEnvironment; hostname: string; exactHostname?: boolean }>()
    .relays<GivenAddress>(),

  // integrations
  'GET /projects/:projectId/integrations': shows('connections')
    .asks<'reference_user_id' | 'toolkit'>({ reference_user_id: null })
    .relays<Connection[]>(),
  'GET /projects/:projectId/integrations/apps': looks().relays<Toolkit[]>(),
  'GET /projects/:projectId/integrations/search': looks()
    .asks<'q' | 'toolkit' | 'limit'>()
    .relays<{ tools: ComposioTool[] }>(),
  'GET /projects/:projectId/integrations/:toolkit/tools': looks().relays<ComposioTool[]>(),
  'POST /projects/:projectId/integrations/connect': changes('connections')
    .takes<{ toolkit: string }>()
    .relays<StartedConnection>(),
  'POST /projects/:projectId/integrations/:tool/execute': looks().takes<{ arguments: Row }>().unmasked(),
  'DELETE /projects/:projectId/integrations/:connectionId': changes('connections'),

  // channels
  'GET /projects/:projectId/channels': shows('chat-apps').relays<ChatProvider[]>(),
  'GET /projects/:projectId/channels/:provider': shows('chat-apps').relays<ChatProvider>(),
  'DELETE /projects/:projectId/channels/:provider': changes('chat-apps'),
  'GET /projects/:projectId/channels/:provider/operations': looks(),
  'POST /projects/:projectId/channels/:provider/connect': changes('chat-apps')
    .takes<Record<string, string>>()
    .unmasked(),
  'POST /projects/:projectId/channels/:provider/verify': looks().relays<ChatCheck>(),
  'POST /projects/:projectId/channels/:provider/call': looks()
    .takes<{ operation: string; params?: Row }>()
    .unmasked(),

  // images
  'GET /projects/:projectId/images/usage': shows('usage'),
  'POST /projects/:projectId/images/understand': changes('usage').takes<MediaQuestion>().unmasked(),
  'POST /projects/:projectId/images/generate': changes('usage', 'storage')
    .takes<{
      /**
       * Required even when pictures are sent along: they add to the prompt and can't replace it.
       */
      prompt: string;
      /**
       * These are texts in a plain list, whereas a MediaQuestion can also carry the data itself.
       */
      referenceImageUrls?: readonly string[];
      /** With the pictures themselves in place of their addresses. */
      inline?: boolean;
    }>()
    .unmasked()
    .relays<GeneratedImages>(),

  // media_understanding
  'GET /projects/:projectId/media-understanding/usage': shows('usage'),
  'POST /projects/:projectId/video/understand': changes('usage').takes<MediaQuestion>().unmasked(),
  'POST /projects/:projectId/audio/understand': changes('usage').takes<MediaQuestion>().unmasked(),

  // payments
  'GET /projects/:projectId/payments/overview': shows('payments').relays<PaymentOverview>(),
  'GET /projects/:projectId/payments/resources/:kind': shows('payments')
    .asks<'mode' | 'limit'>()
    .relays<Row[]>(),
  'POST /projects/:projectId/payments/enable': changes('payments').takes<{
    /**
     * POST payments/account takes the same two fields but has its own copy of the type. A field
     * that both need must be added in both places.
     */
    email: string;
    country: string;
  }>(),
  'PATCH /projects/:projectId/payments/mode': changes('payments')
    .takes<{ environment: string; mode: PaymentMode }>()
    .relays<PaymentModeChange | null>(),
  'POST /projects/:projectId/payments/account': changes('payments').takes<{
    /**
     * Both this line and payments/enable name payments, so the overview, the resources and the
     * status are due again after either.
     */
    email: string;
    country: string;
  }>(),
  'GET /projects/:projectId/payments/status': shows('payments').relays<PaymentAccount>(),
  'POST /projects/:projectId/payments/account-link': looks().relays<OutsidePage | null>(),
  'POST /projects/:projectId/payments/account-session': looks(),
};
