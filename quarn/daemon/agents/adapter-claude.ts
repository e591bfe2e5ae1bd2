import { randomUUID } from 'node:crypto';
import type { ToolStepType } from '@/common/steps/run-records';
import { cliSupportsFlag } from '@/quarn/cli/cli-flags';
import { planSettings, readingAnywhere } from '@/quarn/cli/role-spawn.pure';
import type { Autonomy } from '@/quarn/daemon/server/approval-rules.pure';
import {
  anyText,
  asErrorText,
  asList,
  COMMON_COMMANDS,
  isRecord,
  type JsonRecord,
  numberIn,
  ONLINE_TITLE,
  option,
  PLAN_TITLE,
  present,
  proseIn,
  recordOf,
  returnedText,
  SEARCH_TITLE,
  subtaskTitle,
} from './adapter-shared.pure';
import type {
  AgentAdapter,
  BuildArgsOptions,
  ParsedEvent,
  ParsedToolCall,
  ParsedToolResult,
  ParsedUsage,
} from './adapter-types';
import { describeCommand } from './command-titles.pure';
import { describeFileAction, describeToolName } from './step-language.pure';

const PERMISSION_MODES: Readonly<Record<Autonomy, string>> = {
  plan: 'plan',
  ask: 'acceptEdits',
  auto: 'bypassPermissions',
};

/** Claude Code, headless: it reads the prompt from its input and prints one JSON message a line. */
export const claudeAdapter: AgentAdapter = {
  id: 'claude_code',
  binary: 'claude',
  setsSessionIdUpFront: true,
  promptTransport: 'stdin',
  newSessionId: randomUUID,
  buildArgs,
  parseEvent,
  commands: [
    ...COMMON_COMMANDS,
    {
      id: 'compact',
      label: 'Compact context',
      headless: false,
      description: 'Summarize history — interactive only (use Native mode).',
    },
  ],
};

function buildArgs(_prompt: string, options: BuildArgsOptions): string[] {
  const { autonomy = 'auto', resumeSessionId, sessionId, model, effort, mcpConfigPath } = options;
  const { otherFolders = [] } = options;
  return [
    '-p',
    '--output-format',
    'stream-json',
    '--verbose',
    '--permission-mode',
    PERMISSION_MODES[autonomy],
    ...(autonomy === 'plan' ? planSettings(cliSupportsFlag) : []),
    // The daemon asks the owner itself, operation by operation, so the product's own tool needs no prompt.
    ...(cliSupportsFlag('claude', '--allowedTools') ? ['--allowedTools', 'Bash(brimlet:*)'] : []),
    ...readingAnywhere(cliSupportsFlag),
    ...(resumeSessionId ? ['--resume', resumeSessionId] : option('--session-id', sessionId)),
    ...option('--model', model),
    ...(cliSupportsFlag('claude', '--effort') ? option('--effort', effort) : []),
    ...option('--mcp-config', mcpConfigPath),
    ...(cliSupportsFlag('claude', '--add-dir')
      ? otherFolders.flatMap((folder) => ['--add-dir', folder])
      : []),
  ];
}

/** Tells the agent that its call was refused. */
const REFUSAL = /^<tool_use_error>(.*)<\/tool_use_error>$/s;

function parseEvent(line: unknown): ParsedEvent {
  if (!isRecord(line)) return {};
  const content = asList(recordOf(line.message).content).filter(isRecord);
  switch (line.type) {
    case 'system':
      return present({ sessionId: anyText(line.session_id), toolResult: subagentReport(line) });
    case 'assistant':
      // A failure of the provider comes as a message first; the result line repeats it as what it is.
      if (line.is_api_error_message === true) return {};
      // What a sub-agent says is for the agent that sent it, not for the owner; what it does is shown.
      return firstBlock(anyText(line.parent_tool_use_id) ? content.filter(isToolUse) : content);
    case 'user': {
      const result = content.find((block) => block.type === 'tool_result');
      // It only says that a sub-agent has been sent; the report follows.
      if (!result || recordOf(line.tool_use_result).isAsync === true) return {};
      const { tool_use_id: id, content: output, is_error: isError } = result;
      const text = returnedText(output).replace(REFUSAL, '$1');
      return { toolResult: present({ id: anyText(id), output: text, isError: isError === true }) };
    }
    case 'result':
      return present({
        done: true as const,
        // On a failure the tool only repeats the id it was asked for.
        sessionId: line.is_error ? undefined : anyText(line.session_id),
        errorText: line.is_error ? failureText(line) : undefined,
        usage: claudeUsage(line),
      });
    default:
      return {};
  }
}

/** Also of one that was waited for: the call's own result comes later, wrapped into notes for the agent. */
function subagentReport(line: JsonRecord): ParsedToolResult | undefined {
  // A command's end is told in the same way, but only a sub-agent's is kept in a file while its call is open.
  if (line.subtype !== 'task_notification' || !anyText(line.output_file)) return undefined;
  const { tool_use_id: id, summary, status } = line;
  return present({ id: anyText(id), output: anyText(summary) ?? '', isError: status === 'failed' });
}

const isToolUse = (block: JsonRecord) => block.type === 'tool_use';

/** The tool puts one block on a line. */
function firstBlock(content: readonly JsonRecord[]): ParsedEvent {
  for (const block of content) {
    if (block.type === 'text' && proseIn(block.text))
      return { assistantText: withResetTime(String(block.text)) };
    if (block.type === 'tool_use') return { toolCall: toolCall(block) };
  }
  return {};
}

/** While it plans it keeps a file for itself, under a name that nobody chose. */
const OWN_PLAN = /[\\/]\.claude[\\/]plans[\\/][^\\/]+\.md$/;

function toolCall(block: JsonRecord): ParsedToolCall {
  const name = anyText(block.name) ?? 'tool';
  const input = recordOf(block.input);
  const filePath = anyText(input.file_path) ?? anyText(input.notebook_path);
  const call = { id: anyText(block.id), name, input: block.input };
  const stepType = claudeStepType(name);
  return stepType === 'file_edit' && OWN_PLAN.test(filePath ?? '')
    ? present({ ...call, stepType: 'todo', title: PLAN_TITLE })
    : present({ ...call, stepType, title: claudeTitle(name, input), filePath });
}

/**
 * Why a turn failed. A session that can't be resumed gives an empty text: nothing went wrong that the
 * owner should read, the turn is simply started again with a new session.
 */
function failureText(line: JsonRecord): string {
  if (line.result !== undefined && line.result !== null) return withResetTime(asErrorText(line.result));
  const errors = asList(line.errors).map(asErrorText);
  if (errors.some((error) => error.startsWith('No conversation found with session ID'))) return '';
  return errors.length > 0 ? errors.join('\n') : asErrorText(line.errors);
}

/** When a limit ends stands behind it in seconds, as in "limit reached|1893456000". */
const withResetTime = (text: string) =>
  text.replace(/(?<=limit reached)\|(\d{10})\b/gi, (_, seconds) => {
    const time = new Date(Number(seconds) * 1_000);
    return ` until ${time.toLocaleString('en', { dateStyle: 'medium', timeStyle: 'short' })}`;
  });

const STEP_TYPES: ReadonlyMap<string, ToolStepType> = new Map<string, ToolStepType>([
  ['Bash', 'command'],
  ['BashOutput', 'command'],
  ['KillShell', 'command'],
  ['PowerShell', 'command'],
  ['Edit', 'file_edit'],
  ['MultiEdit', 'file_edit'],
  ['Write', 'file_edit'],
  ['NotebookEdit', 'file_edit'],
  ['Task', 'subtask'],
  ['Agent', 'subtask'],
  ['TodoWrite', 'todo'],
  // Newer versions keep their to-do list one entry at a time.
  ['TaskCreate', 'todo'],
  ['TaskUpdate', 'todo'],
  ['TaskGet', 'todo'],
  ['TaskList', 'todo'],
]);

function claudeStepType(toolName: string): ToolStepType {
  return toolName.startsWith('mcp__') ? 'mcp_call' : (STEP_TYPES.get(toolName) ?? 'tool_call');
}

function claudeTitle(name: string, input: JsonRecord): string {
  const stepType = claudeStepType(name);
  if (stepType === 'mcp_call') return describeToolName(name.slice(name.lastIndexOf('__') + 2), input);
  if (stepType === 'file_edit') return describeFileAction('edit', input.file_path ?? input.notebook_path);
  if (stepType === 'subtask') return subtaskTitle(input.description);
  if (stepType === 'todo') return PLAN_TITLE;
  if (name === 'Bash' || name === 'PowerShell') return describeCommand(input.command, input.description);
  if (name === 'Read') return describeFileAction('read', input.file_path);
  if (name === 'Glob' || name === 'Grep') return SEARCH_TITLE;
  if (name === 'WebFetch' || name === 'WebSearch') return ONLINE_TITLE;
  return name;
}

/** The total is that of the whole session, with all turns before; newer versions also say what is new in it. */
function claudeCost({ model_usage_since_last_result: models, total_cost_usd: total }: JsonRecord) {
  if (!isRecord(models)) return numberIn(total);
  return Object.values(models).reduce(
    (sum: number, model) => sum + (numberIn(recordOf(model).costUSD) ?? 0),
    0,
  );
}

/** Tokens written to the cache are billed as fresh input; only those read from it count as cached. */
function claudeUsage(line: JsonRecord): ParsedUsage | undefined {
  const tokens = recordOf(line.usage);
  const usage = present({
    costUsd: claudeCost(line),
    inputTokens: numberIn(tokens.input_tokens),
    outputTokens: numberIn(tokens.output_tokens),
    cachedInputTokens: numberIn(tokens.cache_read_input_tokens),
  });
  const { costUsd, inputTokens, outputTokens } = usage;
  return costUsd === undefined && inputTokens === undefined && outputTokens === undefined ? undefined : usage;
}
