import { randomUUID } from 'node:crypto';
import { copilot } from '@/common/agents/tools/copilot';
import type { ToolStepType } from '@/common/steps/run-records';
import { cliSupportsFlag } from '@/quarn/cli/cli-flags';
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
  ownTitle,
  patchedFiles,
  present,
  proseIn,
  recordOf,
  SEARCH_TITLE,
} from './adapter-shared.pure';
import type { AgentAdapter, BuildArgsOptions, ParsedEvent, ParsedToolCall } from './adapter-types';
import { describeCommand } from './command-titles.pure';
import { lookingArgs } from './copilot-plan';
import { describeFileAction, describeToolName } from './step-language.pure';

/**
 * GitHub's Copilot, headless. It streams every reply in pieces before it sends it whole, and only the
 * whole message is read. It is metered in premium requests, neither dollars nor tokens.
 */
export const copilotAdapter: AgentAdapter = {
  id: 'copilot',
  binary: 'copilot',
  setsSessionIdUpFront: true,
  promptTransport: 'argument',
  staysInFolder: true,
  lookingOnly: async (env) => ({ env, args: await lookingArgs() }),
  newSessionId: randomUUID,
  buildArgs,
  parseEvent,
  commands: COMMON_COMMANDS,
};

/** A session that was resumed would still only plan. */
const BUILDING = ['--mode', 'interactive'];

/** Nothing is allowed but `brimlet`: what only reads it lets through by itself. */
const LOOKING_ONLY = [...copilot.readOnlyArgs, '--allow-tool=shell(brimlet:*)'];

function buildArgs(prompt: string, options: BuildArgsOptions): string[] {
  const { autonomy, mcpConfigPath, resumeSessionId, sessionId, model } = options;
  return [
    '-p',
    prompt,
    '--output-format',
    'json',
    // What the owner attaches or points at may lie anywhere; newer versions keep to the folder they start in.
    ...(cliSupportsFlag('copilot', '--allow-all-paths') ? ['--allow-all-paths'] : []),
    '--no-ask-user', // Its own question would wait for ever; agents ask through `brimlet ask`.
    '--no-color',
    ...(autonomy === 'plan' ? LOOKING_ONLY : ['--allow-all-tools']),
    ...(autonomy !== 'plan' && cliSupportsFlag('copilot', '--mode') ? BUILDING : []),
    // Always as a file: the document can hold keys, and other programs can read an argument list.
    ...option('--additional-mcp-config', mcpConfigPath && `@${mcpConfigPath}`),
    // Under "--session-id" it begins a new one, without a word, where the old one is gone.
    ...(resumeSessionId ? ['--resume', resumeSessionId] : option('--session-id', sessionId)),
    ...option('--model', model),
  ];
}

/** Events under any other name, the pieces of a reply among them, say nothing to us. */
function parseEvent(line: unknown): ParsedEvent {
  if (!isRecord(line)) return {};
  const data = recordOf(line.data);
  switch (line.type) {
    case 'result': {
      const exitCode = numberIn(line.exitCode) ?? 0;
      const premiumRequests = numberIn(recordOf(line.usage).premiumRequests);
      return present({
        done: true as const,
        sessionId: anyText(line.sessionId),
        errorText: exitCode === 0 ? undefined : `copilot exited with code ${exitCode}`,
        usage: premiumRequests === undefined ? undefined : { premiumRequests },
      });
    }
    case 'session.auto_mode_resolved': {
      const announced = [...asList(data.availableModels), data.chosenModel].filter(
        (model): model is string => proseIn(model) !== undefined,
      );
      return announced.length > 0 ? { observedModels: [...new Set(announced)] } : {};
    }
    case 'assistant.message': {
      const request = recordOf(asList(data.toolRequests)[0]);
      return present({
        // What a sub-agent says is for the agent that sent it.
        assistantText: anyText(data.parentToolCallId) ? undefined : proseIn(data.content),
        toolCall:
          typeof request.name === 'string'
            ? copilotToolCall(request.name, request, request.toolTitle)
            : undefined,
      });
    }
    case 'tool.execution_start':
      return { toolCall: copilotToolCall(anyText(data.toolName) ?? 'tool', data) };
    case 'tool.execution_complete':
      return { toolResult: toolResult(data) };
    case 'session.error':
      return data.message ? { errorText: asErrorText(data.message) } : {};
    default:
      return {};
  }
}

/** Tells the agent how its command ended. */
const END_NOTE = /\n?<shellId: \S+ completed with exit code \d+>$/;

function toolResult(data: JsonRecord) {
  const succeeded = data.success !== false;
  // A command that ran counts as a success there, whatever it ended with.
  const exitCode = numberIn(recordOf(data.shellExecution).exitCode) ?? 0;
  const output = asText(succeeded ? recordOf(data.result).content : recordOf(data.error).message);
  return present({
    id: anyText(data.toolCallId),
    output: output.replace(END_NOTE, ''),
    isError: !succeeded || exitCode !== 0,
  });
}

function copilotToolCall(toolName: string, call: JsonRecord, title?: unknown): ParsedToolCall {
  const { arguments: input, toolCallId: id, mcpServerName: server, mcpToolName: tool } = call;
  const args = recordOf(input);
  const path = anyText(args.path) ?? anyText(args.file_path) ?? anyText(args.filePath);
  const files = filesNamed(path === undefined ? patchedFiles(input) : [path]);
  // It joins the two with a hyphen, which either may hold.
  const name = anyText(server) && anyText(tool) ? `mcp__${server}__${tool}` : toolName;
  // "Running command", "Creating file": a state of the tool's own screen, not what the step did.
  const isOwn = proseIn(title) && title !== tool && !/^\p{Lu}\p{Ll}+ing\b/u.test(String(title));
  const own = isOwn ? ownTitle(title) : undefined;
  return present({
    id: anyText(id),
    name,
    input,
    stepType: copilotStepType(name),
    title: own ?? copilotTitle(name, args, files.filePath),
    ...files,
  });
}

/** Its tools are many and change often, so parts of their names decide. */
function copilotStepType(toolName: string): ToolStepType {
  const name = toolName.toLowerCase();
  if (name.startsWith('mcp__') || name.includes('/')) return 'mcp_call';
  if (/bash|shell|terminal/.test(name)) return 'command';
  if (/edit|write|create|patch/.test(name)) return 'file_edit';
  if (/todo|plan/.test(name)) return 'todo';
  return 'tool_call';
}

function copilotTitle(name: string, args: JsonRecord, path?: string): string {
  const stepType = copilotStepType(name);
  if (stepType === 'command') return describeCommand(args.command ?? args.cmd, args.description);
  if (stepType === 'file_edit') return describeFileAction('edit', path);
  if (name === 'view') return describeFileAction('read', path);
  if (name === 'grep' || name === 'glob') return SEARCH_TITLE;
  // What the call is for, as with "sql", which keeps its to-do list. In those of a server it may be what is sent.
  if (stepType !== 'mcp_call' && proseIn(args.description)) return ownTitle(args.description);
  return describeToolName(name.split('__').at(-1), args);
}
