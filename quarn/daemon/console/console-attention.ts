import type { AttentionItem, ConsoleActiveTask, HandoverItem, WorkCounts } from '@/common/daemon/console';
import { isRecord } from '@/common/daemon/json.pure';
import { readAs } from '@/common/records/schema';
import { NO_WORK, TaskWork } from '@/common/records/task-work';
import { WITHOUT_PLAN } from '@/common/tasks/attention-words.pure';
import { isOpenIncident } from '@/common/tasks/project-task';
import { asks, canBeApproved, type ProposalState, proposalState } from '@/common/tasks/task-work';

/**
 * What of a project's board concerns its owner right now. No process stands behind a plan that waits for approval or
 * work that waits for a look, so both are read from the rows, as the backend answers them in either spelling. Every
 * figure and list of the command center follows these definitions, or two numbers side by side would disagree.
 */

export type BoardRow = Record<string, unknown>;

const HANDOVER_STATUSES: ReadonlySet<unknown> = new Set(['checking', 'ready', 'accepted']);
const UNDER_WAY: ReadonlySet<unknown> = new Set(['todo', 'working', 'checking']);
const HANDOVER_WINDOW_MS = 24 * 60 * 60_000;

const isAwaiting = (row: BoardRow) => textIn(row, 'approval_state', 'approvalState') === 'awaiting';

const isOpenAutomaticIncident = (row: BoardRow) =>
  isOpenIncident({
    category: textIn(row, 'category') ?? null,
    createdByKind: textIn(row, 'created_by_kind', 'createdByKind') ?? null,
    status: textIn(row, 'status') ?? '',
  });

const isWorkedOn = (row: BoardRow) =>
  !isOpenAutomaticIncident(row) && !isAwaiting(row) && UNDER_WAY.has(row.status);

/** The tasks that need the owner. */
export function consoleTaskAttention(rows: readonly BoardRow[]): AttentionItem[] {
  return rows.flatMap((row) => {
    const task = taskIn(row);
    const kind = attentionKind(row);
    if (!task || !kind) return [];
    const incident = isOpenAutomaticIncident(row);
    const counts = countsIn(row);
    const plan = { ...counts, work: readAs(TaskWork, row.work) ?? NO_WORK };
    const proposal = kind === 'task_approval' ? proposalState(plan) : undefined;
    return {
      id: `${kind}:${task.taskId}`,
      ...task,
      kind,
      ...given({
        summary: textIn(row, 'summary'),
        category: textIn(row, 'category'),
        createdAt: textIn(row, 'updated_at', 'updatedAt', 'created_at'),
        proposal,
      }),
      message: messageFor(kind, proposal && asks(plan) ? 'asks' : proposal, incident, counts.subtaskTotal),
      ...counts,
      canApprove: proposal !== undefined && canBeApproved(plan),
      targets: targetNames(row.targets),
      ...(incident && { dismissible: true as const }),
    };
  });
}

function attentionKind(row: BoardRow): AttentionItem['kind'] | undefined {
  if (isAwaiting(row)) return 'task_approval';
  if (row.status === 'failed' || isOpenAutomaticIncident(row)) return 'task_failure';
  return row.status === 'ready' ? 'task_review' : undefined;
}

function messageFor(
  kind: AttentionItem['kind'],
  proposal: ProposalState | undefined,
  incident: boolean,
  steps: number,
): string {
  if (proposal === 'proposed') return `${steps}-step plan is ready. Nothing starts until you approve.`;
  if (proposal === 'planning') return 'The team is still preparing the plan.';
  if (proposal) return WITHOUT_PLAN[proposal];
  if (incident)
    return 'An automatic app incident needs review. Investigate it, or dismiss it if it is no longer relevant.';
  return kind === 'task_failure'
    ? 'Work stopped after a problem. Review the failure, then retry or prompt the team.'
    : 'The work is ready for your review.';
}

/** The tasks that are worked on, by the test that also counts them. */
export function consoleActiveTasks(rows: readonly BoardRow[]): ConsoleActiveTask[] {
  return rows.filter(isWorkedOn).flatMap((row) => {
    const task = taskIn(row);
    if (!task) return [];
    const status = row.status as ConsoleActiveTask['status'];
    return {
      ...task,
      status,
      work: readAs(TaskWork, row.work) ?? NO_WORK,
      ...countsIn(row),
      ...given({
        updatedAt: textIn(row, 'updated_at', 'updatedAt'),
        stoppedAt: textIn(row, 'stopped_at', 'stoppedAt'),
      }),
    };
  });
}

export function consoleWorkCounts(rows: readonly BoardRow[]): WorkCounts {
  const shown = rows.filter(({ status }) => status !== 'archived');
  return {
    waiting: shown.filter((row) => attentionKind(row)).length,
    working: shown.filter(isWorkedOn).length,
    handedOver: shown.filter(({ status }) => HANDOVER_STATUSES.has(status)).length,
  };
}

/** What was accepted in the last day, the latest first. What can't be dated is never shown as recent. */
export function consoleHandovers(rows: readonly BoardRow[], now = Date.now()): HandoverItem[] {
  return rows
    .flatMap((row) => {
      const task = taskIn(row);
      const deliveredAt = textIn(row, 'accepted_at', 'acceptedAt', 'updated_at', 'updatedAt');
      const isRecent = deliveredAt && Date.parse(deliveredAt) >= now - HANDOVER_WINDOW_MS;
      if (!task || row.status !== 'accepted' || !isRecent) return [];
      return { ...task, deliveredAt, targets: targetNames(row.targets) };
    })
    .sort((a, b) => Date.parse(b.deliveredAt) - Date.parse(a.deliveredAt));
}

/** What every item says of its task; nothing for a row that can't be opened or named. */
function taskIn(row: BoardRow) {
  const [taskId, title] = [textIn(row, 'id'), textIn(row, 'title')];
  if (!taskId || !title) return undefined;
  return {
    taskId,
    title,
    ...given({ key: textIn(row, 'key'), channelId: textIn(row, 'channel_id', 'channelId') }),
  };
}

const countsIn = (row: BoardRow) => ({
  subtaskTotal: countIn(row, 'subtaskTotal', 'subtask_total'),
  subtaskDone: countIn(row, 'subtaskDone', 'subtask_done'),
});

/** Names only, each once: there is one line for them. */
function targetNames(targets: unknown): string[] {
  const names = (Array.isArray(targets) ? targets : []).flatMap(
    (target) => (isRecord(target) && textIn(target, 'appName', 'app_name', 'ref')) || [],
  );
  return [...new Set(names)];
}

/** The first of the fields that says something. */
export function textIn(row: BoardRow, ...keys: string[]): string | undefined {
  for (const key of keys) {
    const value = row[key];
    if (typeof value === 'string' && value.trim() !== '') return value.trim();
  }
  return undefined;
}

function countIn(row: BoardRow, ...keys: string[]): number {
  const count = keys
    .map((key) => (row[key] === undefined ? Number.NaN : Number(row[key])))
    .find(Number.isFinite);
  return Math.max(0, Math.trunc(count ?? 0));
}

/** Without its absent members. */
function given<T extends object>(fields: T): { [K in keyof T]?: Exclude<T[K], undefined> } {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as never;
}
