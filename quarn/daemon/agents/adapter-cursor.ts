import type { ToolStepType } from '@/common/steps/run-records';
import {
  anyText,
  asErrorText,
  asList,
  asText,
  COMMON_COMMANDS,
  isRecord,
  type JsonRecord,
  ONLINE_TITLE,
  option,
  PLAN_TITLE,
  present,
  recordOf,
  SEARCH_TITLE,
  subtaskTitle,
} from './adapter-shared.pure';
import type { AgentAdapter, BuildArgsOptions, ParsedEvent, ParsedToolResult } from './adapter-types';
import { describeCommand } from './command-titles.pure';
import { describeFileAction, describeToolName } from './step-language.pure';

/**
 * Cursor's agent, headless. `cursor` alone is the editor: it would open and never answer. The reasoning
 * level is part of the model's id, so there is no effort to pass, and it takes no MCP servers per run.
 */
export const cursorAdapter: AgentAdapter = {
  id: 'cursor',
  binary: 'cursor-agent',
  setsSessionIdUpFront: false,
  promptTransport: 'argument',
  speaksInPieces: true,
  buildArgs,
  parseEvent,
  commands: COMMON_COMMANDS,
};

const AUTONOMY_ARGS = { plan: ['--mode', 'plan'], ask: [], auto: ['--force'] };

function buildArgs(prompt: string, options: BuildArgsOptions): string[] {
  const { autonomy = 'ask', resumeSessionId, model } = options;
  return [
    '-p',
    prompt,
    '--output-format',
    'stream-json',
    '--trust', // Without it the tool waits for a confirmation that no terminal can give.
    ...AUTONOMY_ARGS[autonomy],
    ...option('--resume', resumeSessionId),
    ...option('--model', model),
  ];
}

function parseEvent(line: unknown): ParsedEvent {
  if (!isRecord(line)) return {};
  const event = (more: ParsedEvent): ParsedEvent => present({ sessionId: anyText(line.session_id), ...more });
  switch (line.type) {
    case 'assistant': {
      const blocks = asList(recordOf(line.message).content).map(recordOf);
      const block = blocks.find(({ type, text }) => type === 'text' && anyText(text));
      return event({ assistantText: anyText(block?.text) });
    }
    case 'tool_call':
      return event(toolEvent(line));
    case 'result':
      // On an error the tool repeats the session it was asked for and didn't accept.
      return line.is_error === true
        ? { done: true, errorText: asErrorText(line.result ?? line.error) }
        : event({ done: true });
    default:
      return event({});
  }
}

function toolEvent(line: JsonRecord): ParsedEvent {
  const picked = pickTool(line.tool_call);
  if (!picked) return {};
  const { kind, value } = picked;
  const id = anyText(line.call_id);
  const args = recordOf(value.args);
  const toolCall = present({
    id,
    name: kind,
    input: value.args ?? {},
    stepType: STEP_TYPES.get(kind) ?? 'tool_call',
    title: cursorTitle(kind, args),
    filePath: FILE_TOOLS.has(kind) ? anyText(args.path) : undefined,
  });
  if (line.subtype !== 'completed') return { toolCall };
  return { toolCall, toolResult: present({ id, ...pickResult(value.result) }) };
}

/**
 * Which tool was called: one field of several, either named by `case` or standing under its own name.
 * A call that holds nothing but bookkeeping is no step.
 */
function pickTool(call: unknown): { kind: string; value: JsonRecord } | undefined {
  const tool = isRecord(call) ? (call.tool ?? call) : undefined;
  if (!isRecord(tool)) return undefined;
  if (anyText(tool.case)) return { kind: String(tool.case), value: recordOf(tool.value) };
  const kind = Object.keys(tool).find((name) => name.endsWith('ToolCall'));
  return kind === undefined ? undefined : { kind, value: recordOf(tool[kind]) };
}

/** How it ended: the arm is "success" or one of several ways to fail. */
function pickResult(value: unknown): Omit<ParsedToolResult, 'id'> {
  const result = isRecord(value) ? (value.result ?? value) : undefined;
  if (!isRecord(result)) return { output: '', isError: false };
  const named = anyText(result.case);
  const arm = named ?? Object.keys(result).find((name) => name !== '$typeName' && name !== 'value');
  const payload = named === undefined ? arm && result[arm] : result.value;
  const { stdout, error } = recordOf(payload);
  return {
    output: anyText(stdout) || (anyText(error) ?? asText(payload ?? '')),
    isError: arm !== undefined && arm !== 'success',
  };
}

const FILE_TOOLS = new Set(['editToolCall', 'deleteToolCall', 'readToolCall', 'applyAgentDiffToolCall']);

const STEP_TYPES: ReadonlyMap<string, ToolStepType> = new Map<string, ToolStepType>([
  ['shellToolCall', 'command'],
  ['writeShellStdinToolCall', 'command'],
  ['editToolCall', 'file_edit'],
  ['deleteToolCall', 'file_edit'],
  ['applyAgentDiffToolCall', 'file_edit'],
  ['taskToolCall', 'subtask'],
  ['updateTodosToolCall', 'todo'],
  ['readTodosToolCall', 'todo'],
  ['createPlanToolCall', 'todo'],
  ['mcpToolCall', 'mcp_call'],
  ['getMcpToolsToolCall', 'mcp_call'],
  ['listMcpResourcesToolCall', 'mcp_call'],
  ['readMcpResourceToolCall', 'mcp_call'],
]);

function cursorTitle(kind: string, args: JsonRecord): string {
  switch (kind) {
    case 'shellToolCall':
      return describeCommand(args.command, args.description);
    case 'editToolCall':
    case 'applyAgentDiffToolCall':
      return describeFileAction('edit', args.path);
    case 'deleteToolCall':
      return describeFileAction('delete', args.path);
    case 'readToolCall':
      return describeFileAction('read', args.path);
    case 'lsToolCall':
    case 'globToolCall':
    case 'grepToolCall':
    case 'semSearchToolCall':
      return SEARCH_TITLE;
    case 'webSearchToolCall':
    case 'webFetchToolCall':
    case 'fetchToolCall':
      return ONLINE_TITLE;
    case 'updateTodosToolCall':
    case 'readTodosToolCall':
    case 'createPlanToolCall':
      return PLAN_TITLE;
    case 'taskToolCall':
      return subtaskTitle(args.description);
    case 'mcpToolCall':
      return describeToolName(args.toolName ?? args.name, args);
    default:
      return describeToolName(kind.replace(/ToolCall$/, ''), args);
  }
}
