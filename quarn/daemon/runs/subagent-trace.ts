import { parseRecord } from '@/common/daemon/json.pure';
import { getAdapter } from '@/quarn/daemon/agents/agent-adapters';
import { eventReader } from '@/quarn/daemon/agents/agent-output';

/** What another agent did that was started from a shell, read from the events it printed. */
export interface SubagentTrace {
  actions: SubagentAction[];
  /** All of them, also those that aren't kept. */
  actionCount: number;
  /** Its last words. */
  summary?: string;
  sessionId?: string;
}

interface SubagentAction {
  type: string;
  title: string;
  /** Absent while no result was seen. */
  status?: 'completed' | 'failed';
}

/** Every reader of the conversation carries them along. */
const MAX_ACTIONS = 60;

/** Nothing for output that isn't a stream of events: a trace is never guessed. */
export function parseSubagentActions(agent: string, output: string): SubagentTrace | null {
  const adapter = output.includes('{') ? getAdapter(agent) : undefined;
  if (!adapter) return null;
  const trace: SubagentTrace = { actions: [], actionCount: 0 };
  const kept = new Map<string, SubagentAction>();
  const seen = new Set<string>();
  const events = eventReader(adapter);
  for (const line of output.split('\n')) {
    const value = eventIn(line);
    if (value === undefined) continue;
    const { sessionId, assistantText, toolCall, toolResult } = events.read(value);
    if (sessionId) trace.sessionId = sessionId;
    if (assistantText?.trim()) trace.summary = assistantText.trim();
    // A tool may report a call when it starts and once more when it ends.
    if (toolCall && !seen.has(toolCall.id ?? '')) {
      trace.actionCount++;
      if (toolCall.id) seen.add(toolCall.id);
      if (trace.actions.length < MAX_ACTIONS) {
        const action = { type: toolCall.stepType, title: toolCall.title || toolCall.name };
        trace.actions.push(action);
        if (toolCall.id) kept.set(toolCall.id, action);
      }
    }
    const settled = kept.get(toolResult?.id ?? '');
    if (toolResult && settled) settled.status = toolResult.isError ? 'failed' : 'completed';
  }
  trace.summary = events.end().assistantText?.trim() || trace.summary;
  return trace.actionCount > 0 || trace.summary || trace.sessionId ? trace : null;
}

const eventIn = (line: string) => (line.trimStart().startsWith('{') ? parseRecord(line) : undefined);
