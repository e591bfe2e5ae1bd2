import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import type { RunStepStatus, RunStepType } from '@/common/steps/run-records';
import { describeCapability } from '@/quarn/daemon/agents/step-language.pure';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { redact } from '@/quarn/daemon/server/redact.pure';
import * as activeConversation from './active-conversation';
import * as conversationCapture from './conversation-capture';

/**
 * What happens outside of structured runs and still belongs to a conversation: agents in a terminal that the owner
 * tied to it, and what the cloud's agents do on this computer.
 */

/** Characters kept of a terminal's output while it runs, and of what is recorded in the end. */
const MAX_BUFFER = 64 * 1024;
const MAX_ARTIFACT_TEXT = 8 * 1024;

const terminals = new Map<string, { conversationId: string; output: string }>();

/** From now on. Tying a terminal again starts anew. */
export function bindTerminal(terminalId: string, conversationId: string): void {
  if (!terminalId || !conversationId) return;
  terminals.set(terminalId, { conversationId, output: '' });
  activeConversation.setActive(conversationId);
}

export function onTerminalData(terminalId: string, text: string): void {
  const terminal = terminals.get(terminalId);
  if (!terminal) return;
  terminal.output += text;
  // Not at every piece: cutting copies the whole text.
  if (terminal.output.length > 2 * MAX_BUFFER) terminal.output = terminal.output.slice(-MAX_BUFFER);
}

export function onTerminalExit(outbox: Outbox, terminalId: string, exitCode: number): void {
  const terminal = terminals.get(terminalId);
  if (!terminal) return;
  terminals.delete(terminalId);
  const { conversationId } = terminal;
  const output = clean(terminal.output.slice(-MAX_BUFFER)).slice(-MAX_ARTIFACT_TEXT);
  if (output !== '') {
    void conversationCapture.createArtifact(outbox, conversationId, {
      kind: 'tool_call',
      location: 'local',
      title: 'Agent terminal session',
      refType: 'terminal',
      data: { exitCode, output },
    });
  }
  void conversationCapture.createMessage(outbox, conversationId, {
    role: 'system',
    sender: 'workspace',
    content: `Agent session ended (exit code ${exitCode}).`,
  });
}

/** For a terminal that is closed before its program has ended. */
export const unbindTerminal = (outbox: Outbox, terminalId: string) => onTerminalExit(outbox, terminalId, -1);

/** Titles and links up to their own end, colours and cursor moves, and the short forms. */
const ESCAPE_SEQUENCE = /\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|\[[0-?]*[ -/]*[@-~]|[@-Z\\_])/g;
const CONTROL = /[\0-\x09\x0b-\x1f\x7f]/g;

/** What a terminal showed, as plain text. Masked last: a colour may stand in the middle of a credential. */
export function clean(raw: string): string {
  const lines = raw.replace(ESCAPE_SEQUENCE, '').replace(CONTROL, '').split('\n');
  const text = lines.map((line) => line.trimEnd()).join('\n');
  return redact(text.replace(/\n{3,}/g, '\n\n').trim());
}

const STATUS: Record<BridgeActivityEntry['result'], RunStepStatus> = {
  success: 'completed',
  error: 'failed',
  denied: 'cancelled',
};

/** One action of a cloud agent on this computer, in the conversation the owner works in. */
export function recordBridgeActivity(outbox: Outbox, entry: BridgeActivityEntry): void {
  const { capability, method, params, result, executionTimeMs, error } = entry;
  // Pages and agents that begin ask what there is to be used. Nobody has done anything by that.
  if (capability === 'tool' && method === 'list') return;
  activeConversation.recordProjectStep(outbox, undefined, {
    type: stepType(capability.toLowerCase()),
    title: describeCapability(capability, method, params),
    status: STATUS[result],
    refType: 'bridge',
    input: { capability, method },
    output: { status: result, durationMs: executionTimeMs },
    error: error || undefined,
  });
}

function stepType(capability: string): RunStepType {
  if (capability.includes('composio') || capability.includes('connection')) return 'app_action';
  return capability.includes('mcp') ? 'mcp_call' : 'tool_call';
}
