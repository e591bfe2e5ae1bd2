import { OWN_CHOICE_OF_MODEL } from '@/common/agents/model-names.pure';
import { roleEnv } from '@/common/agents/role-capabilities';
import { withBrimletPathAsync } from '@/quarn/cli/brimlet-path';
import { cliSupportsFlag, ensureCliFlags } from '@/quarn/cli/cli-flags';
import { opencodeAdapter } from '@/quarn/daemon/agents/adapter-opencode';
import type { AgentAdapter } from '@/quarn/daemon/agents/adapter-types';
import { type McpWiring, mergeOpencodeConfig } from '@/quarn/daemon/agents/mcp-wiring';
import { opencodePath } from '@/quarn/daemon/agents/opencode-bin';
import { turnGitEnv } from '@/quarn/daemon/shipping/git-bin';
import type { RunTurnOpts } from './turn-options';

/** What stands beside the turn's own options in the environment of its agent. */
export interface AgentIdentity {
  runKey: string;
  /** The adapter's id. */
  agentType: string;
  model?: string;
}

/** Says who a run is. Whatever the app itself was started with, or a team's settings hold, never does. */
const IS_IDENTITY =
  /^BRIMLET_(RUN_ID|CWD|(PROJECT_|PARENT_)?TASK_ID|CONVERSATION_ID|PROJECT_ID|PROJECT_CHANNEL_(MESSAGE_)?ID|OWNER_DELEGATED_APPROVAL|AGENT_(ROLE|TYPE|MODEL)|ROLE|APP_PORT)$/i;

/** The folders that the owner chose for a turn, which Brimlet doesn't keep. */
export const ownFoldersOf = ({ otherFolders = [] }: Pick<RunTurnOpts, 'otherFolders'>): string[] =>
  otherFolders.flatMap(({ folder, webAppId }) => (webAppId ? [] : folder));

/** The environment before anything about the turn: where tools are found, and a git that never asks. */
export async function baseEnvironment(ownFolders?: readonly string[]): Promise<NodeJS.Dict<string>> {
  const env = turnGitEnv(await withBrimletPathAsync(), ownFolders);
  return { ...withoutIdentity(env), GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: 'echo' };
}

/** Finds out what starting this tool needs to know, while the turn still gets its folder ready. Asked once. */
export async function warmUp({ binary, findProgram }: AgentAdapter): Promise<void> {
  const program = findProgram ? (await findProgram())?.path : binary;
  if (program) await ensureCliFlags(program, await baseEnvironment());
}

/** OpenCode refuses by itself what it would have to ask, and would end its turn there without a word. */
const GOES_ON = { experimental: { continue_loop_on_deny: true } };

/** What the owner attaches may lie anywhere. Versions that don't know "--auto" have to be told here. */
const opencodeSettings = () =>
  cliSupportsFlag(opencodePath(), '--auto')
    ? GOES_ON
    : { ...GOES_ON, permission: { external_directory: 'allow' } };

/** The whole environment of one agent; what comes later wins. */
export function agentEnvironment(
  base: NodeJS.Dict<string>,
  opts: RunTurnOpts,
  identity: AgentIdentity,
  { wiring, credential, appPort }: { wiring?: McpWiring; credential?: string; appPort?: number } = {},
): NodeJS.Dict<string> {
  const role = opts.cliRole || opts.role;
  const delegated = role === 'pm' && !opts.subtaskId && opts.projectChannelId && opts.projectChannelMessageId;
  const env: NodeJS.Dict<string> = {
    ...base,
    ...withoutIdentity(opts.roleConfig?.advanced?.env ?? {}),
    ...wiring?.env,
    ...roleEnv(role),
    BRIMLET_RUN_ID: identity.runKey,
    BRIMLET_CWD: opts.cwd ?? '',
    ...given({
      BRIMLET_TASK_ID: opts.taskId,
      BRIMLET_PROJECT_TASK_ID: opts.projectTaskId,
      BRIMLET_PARENT_TASK_ID: opts.parentTaskId,
      BRIMLET_CONVERSATION_ID: opts.conversationId,
      BRIMLET_PROJECT_ID: opts.projectId,
      BRIMLET_PROJECT_CHANNEL_ID: opts.projectChannelId,
      BRIMLET_PROJECT_CHANNEL_MESSAGE_ID: opts.projectChannelMessageId,
      BRIMLET_AGENT_ROLE: role,
    }),
    BRIMLET_OWNER_DELEGATED_APPROVAL: delegated ? '1' : '',
    BRIMLET_PLAN_ONLY: opts.autonomy === 'plan' ? '1' : '',
    BRIMLET_AGENT_TYPE: identity.agentType,
    BRIMLET_AGENT_MODEL: identity.model?.trim() || OWN_CHOICE_OF_MODEL,
    ...(appPort && { PORT: String(appPort), BRIMLET_APP_PORT: String(appPort) }),
  };
  const own =
    identity.agentType === opencodeAdapter.id ? { ...opencodeSettings(), ...wiring?.configJson } : undefined;
  const config = mergeOpencodeConfig(credential ?? env.OPENCODE_CONFIG_CONTENT, own);
  return config ? { ...env, OPENCODE_CONFIG_CONTENT: config } : env;
}

const withoutIdentity = (env: NodeJS.Dict<string>): NodeJS.Dict<string> =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !IS_IDENTITY.test(name)));

const given = (env: NodeJS.Dict<string>): NodeJS.Dict<string> =>
  Object.fromEntries(Object.entries(env).filter(([, value]) => value));
