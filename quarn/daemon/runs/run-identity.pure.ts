import { wordsOfMessage } from '@/common/mentions/selection-context.pure';
import { taskToPlan } from '@/common/tasks/planning-request.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import type { Autonomy } from '@/quarn/daemon/server/approval-rules.pure';

export interface RunIds {
  runKey?: string;
  subtaskId?: string;
  taskId?: string;
  conversationId?: string;
}

/**
 * The name of a live run. Parallel steps of one plan are runs of their own; the manager of a conversation is
 * keyed on it, so that only one turn runs there at a time. The agent gets the same value as `BRIMLET_RUN_ID`.
 */
export const runKeyFor = ({ runKey, subtaskId, taskId, conversationId }: RunIds) =>
  runKey || subtaskId || taskId || conversationId || undefined;

/** Where a conversation keeps the session of an agent; each teammate has its own. */
export const conversationSessionKey = (agentId: string, role?: string) =>
  !role || role === 'pm' ? agentId : `role:${role}:${agentId}`;

/**
 * How freely a run may act. Nobody having said anything means "auto"; a word this build doesn't know means "ask".
 * A role that only reads or writes documents plans, whatever was asked.
 */
export function resolveRunAutonomy(
  capability: { fs: string } | undefined,
  requested: string | null | undefined,
): Autonomy {
  if (capability?.fs === 'read-only' || capability?.fs === 'docs-only') return 'plan';
  if (!requested) return 'auto';
  return requested === 'plan' || requested === 'auto' ? requested : 'ask';
}

const MAX_HEADLINE = 140;
const LABEL_LINE = /^[A-Za-z_][\w -]{0,28}:\s*\S/;

/** The first line of a prompt that says what is wanted, past what is attached or pointed at, headings, lists, code and labels. */
export function runHeadline(prompt: string): string | undefined {
  const body = wordsOfMessage(prompt);
  const title = taskToPlan(body);
  if (title) return cut(title);
  let fenced = false;
  for (const raw of body.split('\n')) {
    const line = raw.trim();
    if (line.startsWith('```')) {
      fenced = !fenced;
      continue;
    }
    const scaffolding = /^[#\-*>]/.test(line) || (line.length < 80 && LABEL_LINE.test(line));
    if (fenced || line.length < 4 || scaffolding) continue;
    return cut(line);
  }
  return undefined;
}

const cut = (line: string) =>
  line.length > MAX_HEADLINE ? `${beginningOf(line, MAX_HEADLINE - 1).trimEnd()}…` : line;
