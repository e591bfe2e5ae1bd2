import type { ToolStepType } from '@/common/steps/run-records';
import { cliSupportsFlag } from '@/quarn/cli/cli-flags';
import {
  anyText,
  asText,
  COMMON_COMMANDS,
  filesNamed,
  isRecord,
  type JsonRecord,
  numberIn,
  ONLINE_TITLE,
  option,
  ownTitle,
  patchedFiles,
  present,
  proseIn,
  providerRefusal,
  recordOf,
  SEARCH_TITLE,
} from './adapter-shared.pure';
import type { AgentAdapter, BuildArgsOptions, ParsedEvent, ParsedUsage } from './adapter-types';
import { describeCommand } from './command-titles.pure';
import { findOpencode, opencodePath } from './opencode-bin';
import { lookingOnly } from './opencode-plan';
import { describeFileAction, describeToolName } from './step-language.pure';

/**
 * OpenCode, headless: the user's own, and the managed models, which are the same program with a lent
 * credential in its environment. It is the one tool that states a real dollar cost for every round.
 */
export const opencodeAdapter: AgentAdapter = {
  id: 'opencode',
  binary: 'opencode',
  setsSessionIdUpFront: false,
  promptTransport: 'stdin',
  staysInFolder: true,
  requiresModel: true,
  findProgram: findOpencode,
  lookingOnly: async (env, reports) => {
    const { shell, ...config } = await lookingOnly(env.OPENCODE_CONFIG_CONTENT, reports);
    // Versions from before "--auto" can refuse a configuration with a shell in it. They take that of the environment.
    const settings = cliSupportsFlag(opencodePath(), '--auto') ? { ...config, shell } : config;
    return {
      env: { ...env, ...(shell && { SHELL: shell }), OPENCODE_CONFIG_CONTENT: JSON.stringify(settings) },
    };
  },
  buildArgs,
  parseEvent,
  commands: COMMON_COMMANDS,
};

function buildArgs(_prompt: string, options: BuildArgsOptions): string[] {
  const { autonomy = 'ask', resumeSessionId, model, effort } = options;
  return [
    'run',
    '--format',
    'json',
    '--print-logs',
    ...option('--session', resumeSessionId),
    ...option('--model', model),
    ...option('--variant', effort),
    ...(autonomy === 'plan' ? ['--agent', 'plan'] : []),
    ...(autonomy === 'auto' && cliSupportsFlag(opencodePath(), '--auto') ? ['--auto'] : []),
  ];
}

function parseEvent(line: unknown): ParsedEvent {
  if (!isRecord(line)) return {};
  const part = recordOf(line.part);
  const event = (more: ParsedEvent): ParsedEvent => present({ sessionId: anyText(line.sessionID), ...more });

  // It also writes to itself, such as after it has shortened a long conversation.
  if (line.type === 'text')
    return event(part.synthetic === true ? {} : { assistantText: proseIn(part.text) });
  if (line.type === 'error' || part.type === 'error') {
    const message = part.error ?? part.message ?? part.text ?? line.error ?? line.message ?? line.detail;
    const status = numberIn(recordOf(recordOf(message).data).statusCode);
    return event({
      errorText: (message ?? undefined) === undefined ? undefined : providerRefusal(status, message),
    });
  }
  if (line.type === 'tool_use' || part.type === 'tool') return event(toolEvent(part));
  if (line.type === 'step_finish') {
    // A round that ends in tool calls is followed by another one.
    return event({ done: part.reason === 'stop' ? true : undefined, usage: roundUsage(part) });
  }
  return event({});
}

/** A finished call is reported once, in its final state: the one line opens the step and closes it. */
function toolEvent(part: JsonRecord): ParsedEvent {
  const state = recordOf(part.state);
  const status = anyText(state.status) ?? '';
  const name = anyText(part.tool) ?? 'tool';
  const id = anyText(part.callID) ?? anyText(part.id);
  const input = state.input ?? {};
  const { filePath, path } = recordOf(input);
  const own = anyText(filePath) ?? anyText(path);
  const toolCall = present({
    id,
    name,
    input,
    stepType: opencodeStepType(name),
    title: opencodeTitle(name, recordOf(input), state.title),
    ...filesNamed(own === undefined ? patchedFiles(input) : [own]),
  });
  if (status !== 'completed' && status !== 'error') return { toolCall };
  const output = asText(state.output ?? state.error ?? '');
  // A command that ran is "completed", whatever it ended with.
  const exitCode = numberIn(recordOf(state.metadata).exit) ?? 0;
  return { toolCall, toolResult: present({ id, output, isError: status === 'error' || exitCode !== 0 }) };
}

const FILE_TOOLS = new Set(['write', 'edit', 'patch', 'multiedit', 'apply_patch']);

/** Only tools of MCP servers have an underscore: server, underscore, tool. */
function opencodeStepType(toolName: string): ToolStepType {
  const name = toolName.toLowerCase();
  if (name === 'bash') return 'command';
  if (FILE_TOOLS.has(name)) return 'file_edit';
  if (name === 'task') return 'subtask';
  if (name.startsWith('todo')) return 'todo';
  return name.includes('_') ? 'mcp_call' : 'tool_call';
}

function opencodeTitle(toolName: string, input: JsonRecord, title: unknown): string {
  const name = toolName.toLowerCase();
  const path = input.filePath ?? input.path ?? patchedFiles(input)[0];
  // Without a description the tool's own title is the command itself.
  const said = input.description ?? (title === input.command ? undefined : title);
  if (name === 'bash') return describeCommand(input.command, said);
  if (FILE_TOOLS.has(name)) return describeFileAction('edit', path);
  if (name === 'read') return describeFileAction('read', path);
  if (name === 'glob' || name === 'grep' || name === 'list') return SEARCH_TITLE;
  if (name === 'webfetch' || name === 'websearch') return ONLINE_TITLE;
  return proseIn(title) ? ownTitle(title) : describeToolName(toolName, input);
}

function roundUsage(part: JsonRecord): ParsedUsage | undefined {
  const costUsd = numberIn(part.cost);
  if (costUsd === undefined) return undefined;
  const tokens = recordOf(part.tokens);
  return present({ costUsd, inputTokens: numberIn(tokens.input), outputTokens: numberIn(tokens.output) });
}
