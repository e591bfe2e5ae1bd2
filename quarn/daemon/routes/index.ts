/*
 * Gathers the route tables of all families into the one list that the daemon answers from, and
 * lets the type checker compare that list with `DaemonLine`, the lines the daemon is declared to
 * have. The comparison happens in types alone: the keys of the tables are collected, set against
 * the declared lines in both directions, and whatever is left over becomes a property that
 * `ROUTES` must have and the list doesn't. A new family has to be imported, put into the list and
 * have its lines declared, or the build's type check fails.
 */
import type { DaemonLine } from '@/common/daemon/routes';
import type { Routes } from '@/quarn/daemon/server/types';
import { activityRoutes } from './activity';
import { agentChatRoutes } from './agent-chat';
import { agentCloudRoutes } from './agent-cloud';
import { scheduleScaffoldRoutes } from './agent-schedule-scaffold';
import { agentShapeRoutes } from './agent-shape';
import { agentConfigRoutes } from './agents-config';
import { analysisRoutes } from './analysis';
import { apiCatalogRoutes } from './api-catalog';
import { apiConsoleRoutes } from './api-console';
import { appEnvRoutes } from './app-env';
import { appFolderRoutes } from './app-folders';
import { appKeyRoutes } from './app-keys';
import { appTypeRoutes } from './app-types';
import { appVerifyRoutes } from './app-verify';
import { appRoutes } from './apps';
import { askRoutes } from './asks';
import { authorityRoutes } from './authority';
import { billingRoutes } from './billing';
import { businessRoutes } from './business';
import { channelScaffoldRoutes } from './channel-scaffold';
import { channelSimRoutes } from './channel-sim';
import { channelRoutes } from './channels';
import { consoleRoutes } from './console';
import { conversationRoutes } from './conversations';
import { creativeRoutes } from './creative';
import { databaseRoutes } from './database';
import { deployRoutes } from './deploy';
import { designFileRoutes } from './design-files';
import { designImportRoutes } from './design-import';
import { designOptionRoutes } from './design-options';
import { designPageRoutes } from './design-pages';
import { designShotRoutes } from './design-shot';
import { designSyncRoutes } from './design-sync';
import { desktopRoutes } from './desktop';
import { devServerRoutes } from './dev-server';
import { documentRoutes } from './documents';
import { domainRoutes } from './domains';
import { envRoutes } from './env';
import { evalRunRoutes } from './eval-run';
import { gitRoutes } from './git';
import { healthRoutes } from './health';
import { imageRoutes } from './images';
import { integrationRoutes } from './integrations';
import { jobRoutes } from './jobs';
import { labelRoutes } from './labels';
import { localAgentRoutes } from './local-agents';
import { logRoutes } from './logs';
import { manifestRoutes } from './manifests';
import { mediaUnderstandingRoutes } from './media-understanding';
import { memoryRoutes } from './memory';
import { memoryEntityRoutes } from './memory-entities';
import { memoryScaffoldRoutes } from './memory-scaffold';
import { metaRoutes } from './meta';
import { mobileRoutes } from './mobile';
import { mobileBuildRoutes } from './mobile-builds';
import { paymentRoutes } from './payments';
import { previewRoutes } from './preview';
import { projectActivityRoutes } from './project-activity';
import { projectChannelRoutes } from './project-channels';
import { projectGoalRoutes } from './project-goals';
import { projectTaskRoutes } from './project-tasks';
import { projectRoutes } from './projects';
import { reportRoutes } from './reports';
import { runJournalRoutes } from './run-journal';
import { runRoutes } from './runs';
import { scheduleRoutes } from './schedule';
import { simulatorRoutes } from './simulators';
import { skillRoutes } from './skills';
import { subagentScaffoldRoutes } from './subagent-scaffold';
import { subtaskTraceRoutes } from './subtask-trace';
import { taskRoutes } from './tasks';
import { teamNoteRoutes } from './team-notes';
import { toolRoutes } from './tool';
import { undoRoutes } from './undo';
import { unfurlRoutes } from './unfurl';
import { verifyRoutes } from './verify';
import { voiceTalkRoutes } from './voice-talks';
import { walkthroughRoutes } from './walkthrough';
import { workItemRoutes } from './work-items';
import { workflowRoutes } from './workflow';

/**
 * Left without a type annotation on purpose of the check below: the inferred type keeps the
 * literal keys of each table, such as 'GET /health' from `healthRoutes`. Declared as `Routes[]`,
 * the list would still work when running, but the names of the single routes would be lost to the
 * types and nothing could be compared. A family that is imported but not listed here isn't served,
 * and its declared lines then show up as missing in `ROUTES`.
 */
const TABLES = [
  activityRoutes,
  agentChatRoutes,
  agentCloudRoutes,
  scheduleScaffoldRoutes,
  agentShapeRoutes,
  agentConfigRoutes,
  analysisRoutes,
  apiCatalogRoutes,
  apiConsoleRoutes,
  appEnvRoutes,
  appFolderRoutes,
  appKeyRoutes,
  appTypeRoutes,
  appVerifyRoutes,
  appRoutes,
  askRoutes,
  authorityRoutes,
  billingRoutes,
  businessRoutes,
  channelScaffoldRoutes,
  channelSimRoutes,
  channelRoutes,
  consoleRoutes,
  conversationRoutes,
  creativeRoutes,
  databaseRoutes,
  deployRoutes,
  designFileRoutes,
  designImportRoutes,
  designOptionRoutes,
  designPageRoutes,
  designShotRoutes,
  designSyncRoutes,
  desktopRoutes,
  devServerRoutes,
  documentRoutes,
  domainRoutes,
  envRoutes,
  evalRunRoutes,
  gitRoutes,
  healthRoutes,
  imageRoutes,
  integrationRoutes,
  jobRoutes,
  labelRoutes,
  localAgentRoutes,
  logRoutes,
  manifestRoutes,
  mediaUnderstandingRoutes,
  memoryRoutes,
  memoryEntityRoutes,
  memoryScaffoldRoutes,
  metaRoutes,
  mobileRoutes,
  mobileBuildRoutes,
  paymentRoutes,
  previewRoutes,
  projectActivityRoutes,
  projectChannelRoutes,
  projectGoalRoutes,
  projectTaskRoutes,
  projectRoutes,
  reportRoutes,
  runJournalRoutes,
  runRoutes,
  scheduleRoutes,
  simulatorRoutes,
  skillRoutes,
  subagentScaffoldRoutes,
  subtaskTraceRoutes,
  taskRoutes,
  teamNoteRoutes,
  toolRoutes,
  undoRoutes,
  unfurlRoutes,
  verifyRoutes,
  voiceTalkRoutes,
  walkthroughRoutes,
  workItemRoutes,
  workflowRoutes,
];

/**
 * The condition is true for whatever comes in; it is there because a conditional type is worked
 * out for each member of a union separately. A plain `keyof` on a union gives only the keys that
 * all members share: for `{ a: 1 } | { b: 1 }` that is `never`, while this gives 'a' | 'b'.
 * Without it nearly every route would vanish from the comparison. `& string` leaves out number and
 * symbol keys.
 */
type KeyOf<Table> = Table extends Table ? keyof Table & string : never;
/**
 * The union of all keys in all tables, a wildcard key like `* /path` included. If 'GET /health' is
 * declared but no table has it, `Loose` becomes that one name and the assignment to `ROUTES`
 * fails. If both sides match, `Loose` is `never`, the record asks for no property, and the list
 * fits as it is.
 */
type Answered = KeyOf<(typeof TABLES)[number]>;

/**
 * Lines that no route answers, and routes without a line: the type check names them as missing in `ROUTES`. A route that
 * only refuses every other method needs none.
 */
type Loose = Exclude<DaemonLine, Answered> | Exclude<Answered, DaemonLine | `* ${string}`>;

/** What the daemon answers, a table for each family. */
export const ROUTES: readonly Routes[] & Readonly<Record<Loose, never>> = TABLES;
