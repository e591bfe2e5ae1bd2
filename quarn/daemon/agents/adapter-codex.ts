import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseRecord } from '@/common/daemon/json.pure';
import { cliSupportsFlag } from '@/quarn/cli/cli-flags';
import { ASKING_NOBODY } from '@/quarn/cli/role-spawn.pure';
import {
  anyText,
  asErrorText,
  asList,
  asText,
  COMMON_COMMANDS,
  filesNamed,
  isRecord,
  type JsonRecord,
  numberIn,
  option,
  present,
  providerRefusal,
  recordOf,
  returnedText,
} from './adapter-shared.pure';
import type { AgentAdapter, BuildArgsOptions, ParsedEvent, ParsedUsage } from './adapter-types';
import { describeCommand } from './command-titles.pure';
import { describeFileAction } from './step-language.pure';

/**
 * Codex, headless. It reports an action as an item that comes two or three times under one id: the
 * first opens the step, the completed one closes it.
 */
export const codexAdapter: AgentAdapter = {
  id: 'codex',
  binary: 'codex',
  setsSessionIdUpFront: false,
  promptTransport: 'stdin',
  sumsUpSession: true,
  staysInFolder: true,
  buildArgs,
  parseEvent,
  commands: [
    ...COMMON_COMMANDS,
    {
      id: 'compact',
      label: 'Compact context',
      headless: false,
      description: 'Interactive only (use Native mode).',
    },
  ],
};

/** Options must stand before "resume", and "-" (the prompt comes as input) last. */
function buildArgs(_prompt: string, options: BuildArgsOptions): string[] {
  const { autonomy, resumeSessionId, model, effort, otherFolders = [] } = options;
  return [
    'exec',
    '--json',
    '--skip-git-repo-check',
    ...ASKING_NOBODY,
    ...(autonomy === 'plan' ? LOOKING : writingIn(otherFolders)),
    ...option('-m', model),
    ...(effort ? ['-c', `model_reasoning_effort=${effort}`] : []),
    ...option('resume', resumeSessionId),
    '-',
  ];
}

/**
 * Its sandboxes count the daemon's socket as network, and the one that only reads can't open it: no `brimlet` call would
 * get through. So a profile of its own reads everything, writes nothing and has the network. Versions that know no
 * profiles take the sandbox.
 */
const LOOKING = [
  ['sandbox_mode', '"read-only"'],
  ['permissions.look.filesystem', '{":root"="read"}'],
  ['permissions.look.network.enabled', 'true'],
  ['default_permissions', '"look"'],
].flatMap(([key, value]) => ['-c', `${key}=${value}`]);

/**
 * Where npm keeps what it fetches: where it can't write there, it installs nothing. The folder has to be there before. Nobody
 * can make it in the sandbox, and with one that is missing older versions run no command at all.
 */
function npmCache(): string[] {
  const folder =
    process.platform === 'win32'
      ? join(process.env.LOCALAPPDATA ?? homedir(), 'npm-cache')
      : join(homedir(), '.npm');
  try {
    mkdirSync(folder, { recursive: true });
    return [folder];
  } catch {
    return [];
  }
}

const writingIn = (otherFolders: readonly string[]) => [
  '--sandbox',
  'workspace-write',
  '-c',
  'sandbox_workspace_write.network_access=true',
  ...alsoIn(otherFolders),
];

/** The setting takes the place of what the user has allowed in theirs; the option adds to it. */
function alsoIn(folders: readonly string[]): string[] {
  if (cliSupportsFlag('codex', '--add-dir'))
    return [...npmCache(), ...folders].flatMap((folder) => ['--add-dir', folder]);
  return folders.length > 0
    ? ['-c', `sandbox_workspace_write.writable_roots=${JSON.stringify(folders)}`]
    : [];
}

function parseEvent(line: unknown): ParsedEvent {
  if (!isRecord(line)) return {};
  const type = anyText(line.type) ?? '';
  if (type === 'thread.started') return present({ sessionId: anyText(line.thread_id) });
  if (type === 'turn.failed') {
    return { done: true, errorText: failureText(recordOf(line.error).message ?? line.error) };
  }
  if (type === 'turn.completed') return present({ done: true as const, usage: codexUsage(line.usage) });
  if (!type.startsWith('item.')) return {};
  const item = recordOf(line.item);
  return type === 'item.completed' ? finishedItem(item) : startedItem(item);
}

/** What it asked for, and where. An address in a failure is offered to the owner, and this one is no page. */
const ASKED = /, url: http.*$/s;

function failureText(message: unknown): string {
  // The provider's answer to a bad request stands there as it came, without its status.
  const refusal = parseRecord(anyText(message) ?? '');
  const isBadRequest = recordOf(refusal?.error).type === 'invalid_request_error';
  return refusal
    ? providerRefusal(isBadRequest ? 400 : undefined, refusal)
    : asErrorText(message).replace(ASKED, '');
}

function startedItem(item: JsonRecord): ParsedEvent {
  const id = anyText(item.id);
  if (item.type === 'command_execution') {
    const { command } = item;
    const title = describeCommand(command, item.description);
    return {
      toolCall: present({ id, name: 'command', stepType: 'command' as const, title, input: { command } }),
    };
  }
  if (item.type === 'file_change') {
    const changes = asList(item.changes);
    const files = filesNamed(changes.map((change) => anyText(recordOf(change).path)));
    const title = describeFileAction('edit', files.filePath);
    return {
      toolCall: present({
        id,
        name: 'file_change',
        stepType: 'file_edit' as const,
        title,
        ...files,
        input: { changes },
      }),
    };
  }
  if (item.type === 'mcp_tool_call') {
    const name = `${anyText(item.server) ?? 'mcp'}.${anyText(item.tool) ?? 'call'}`;
    return {
      toolCall: present({ id, name, stepType: 'mcp_call' as const, title: name, input: item.arguments }),
    };
  }
  return {};
}

function finishedItem(item: JsonRecord): ParsedEvent {
  // "declined": the tool's own rules refused to run it.
  const failed = item.status === 'failed' || item.status === 'declined';
  const result = (output: string, isError: boolean): ParsedEvent => ({
    toolResult: present({ id: anyText(item.id), output, isError }),
  });
  switch (item.type) {
    case 'agent_message':
      return anyText(item.text) ? { assistantText: String(item.text) } : {};
    case 'command_execution':
      return result(
        item.aggregated_output === undefined ? '' : asText(item.aggregated_output),
        failed || (numberIn(item.exit_code) ?? 0) > 0,
      );
    case 'file_change': {
      const changes = asList(item.changes).map(recordOf);
      return result(
        changes.map(({ kind, path }) => `${kindOf(kind)} ${path ?? ''}`.trim()).join('\n'),
        failed,
      );
    }
    case 'mcp_tool_call':
      return result(
        returnedText(item.result ?? item.output ?? (item.error ? asErrorText(item.error) : '')),
        failed || (item.error ?? undefined) !== undefined,
      );
    default:
      return {};
  }
}

/** Some versions wrap the kind of a change into an object. */
const kindOf = (kind: unknown): string => anyText(kind) ?? anyText(recordOf(kind).type) ?? 'change';

/** The tool states tokens and no dollars. What it put out contains its reasoning. */
function codexUsage(value: unknown): ParsedUsage | undefined {
  const tokens = recordOf(value);
  const inputTokens = numberIn(tokens.input_tokens);
  const reasoningTokens = numberIn(tokens.reasoning_output_tokens);
  const outputTokens = numberIn(tokens.output_tokens) ?? reasoningTokens;
  if (inputTokens === undefined && outputTokens === undefined) return undefined;
  return present({
    inputTokens,
    outputTokens,
    reasoningTokens,
    cachedInputTokens: numberIn(tokens.cached_input_tokens),
  });
}
