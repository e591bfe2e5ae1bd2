import type { AttentionItem, ConsoleActiveTask, HandoverItem, WorkCounts } from '@/common/daemon/console';
import type { ProjectTask, TaskTarget } from '@/common/records/project-task';
import { WITHOUT_PLAN } from '@/common/tasks/attention-words.pure';
import { isOpenAutomaticIncident } from '@/common/tasks/project-task';
import { canBeApproved, type ProposalState, proposalState } from '@/common/tasks/task-work';
import { type AttentionKind, attentionKind, isWithTeam } from '@/common/tasks/whose-turn.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';

/**
 * What of a project's board concerns its owner right now. No process stands behind a plan that waits for approval or
 * work that waits for a look, so both are read from the tasks. Every figure and list of the command center follows these
 * definitions, or two numbers side by side would disagree.
 */

const HANDOVER_STATUSES: ReadonlySet<string> = new Set(['checking', 'ready', 'accepted']);
const HANDOVER_WINDOW_MS = 24 * 60 * 60_000;

/** The tasks that need the owner. */
export function consoleTaskAttention(tasks: readonly ProjectTask[]): AttentionItem[] {
  return tasks.flatMap((task) => {
    const kind = attentionKind(task);
    if (!kind) return [];
    const incident = isOpenAutomaticIncident(task);
    const { summary, category } = task;
    const proposal = kind === 'task_approval' ? proposalState(task) : undefined;
    const isHalf = proposal === 'proposed' && task.work.brokenOff;
    return {
      id: `${kind}:${task.id}`,
      ...named(task),
      kind,
      // Cards say either this or the message: that a plan is only half there has to be read.
      summary: isHalf ? undefined : (summary ?? undefined),
      category: category ?? undefined,
      createdAt: task.updatedAt ?? task.createdAt ?? undefined,
      proposal,
      message: messageFor(kind, proposal, incident, task),
      ...countsOf(task),
      canApprove: proposal !== undefined && canBeApproved(task),
      targets: targetNames(task.targets),
      ...(incident && { dismissible: true as const }),
    };
  });
}

function messageFor(
  kind: AttentionKind,
  proposal: ProposalState | undefined,
  incident: boolean,
  { subtaskTotal: steps, work }: ProjectTask,
): string {
  if (proposal === 'proposed') {
    const plan = work.brokenOff
      ? `${plural(steps, 'step is', 'steps are')} planned so far.`
      : `${steps}-step plan is ready.`;
    return `${plan} Nothing starts until you approve.`;
  }
  if (proposal) return WITHOUT_PLAN[proposal];
  if (incident)
    return 'An automatic app incident needs review. Investigate it, or dismiss it if it is no longer relevant.';
  return kind === 'task_failure'
    ? 'Work stopped after a problem. Review the failure, then retry or prompt the team.'
    : 'The work is ready for your review.';
}

/** The tasks that the team has, by the test that also counts them. */
export const consoleActiveTasks = (tasks: readonly ProjectTask[]): ConsoleActiveTask[] =>
  tasks.filter(isWithTeam).map((task) => ({
    ...named(task),
    status: task.status,
    approvalState: task.approvalState,
    work: task.work,
    ...countsOf(task),
    updatedAt: task.updatedAt ?? undefined,
    stoppedAt: task.stoppedAt ?? undefined,
  }));

export function consoleWorkCounts(tasks: readonly ProjectTask[]): WorkCounts {
  const shown = tasks.filter(({ status }) => status !== 'archived');
  return {
    waiting: shown.filter(attentionKind).length,
    working: shown.filter(isWithTeam).length,
    handedOver: shown.filter(({ status }) => HANDOVER_STATUSES.has(status)).length,
  };
}

/** What was accepted in the last day, the latest first. What can't be dated is never shown as recent. */
export function consoleHandovers(tasks: readonly ProjectTask[], now = Date.now()): HandoverItem[] {
  return tasks
    .flatMap((task) => {
      const deliveredAt = task.acceptedAt ?? task.updatedAt;
      const isRecent = deliveredAt && readTime(deliveredAt) >= now - HANDOVER_WINDOW_MS;
      if (task.status !== 'accepted' || !isRecent) return [];
      return { ...named(task), deliveredAt, targets: targetNames(task.targets) };
    })
    .sort((a, b) => readTime(b.deliveredAt) - readTime(a.deliveredAt));
}

/** What every item says of its task. */
const named = ({ id, title, key, channelId }: ProjectTask) => ({
  taskId: id,
  title,
  key: key ?? undefined,
  channelId: channelId ?? undefined,
});

const countsOf = ({ subtaskTotal, subtaskDone }: ProjectTask) => ({ subtaskTotal, subtaskDone });

/** Names only, each once: there is one line for them. */
const targetNames = (targets: readonly TaskTarget[]): string[] => [
  ...new Set(targets.flatMap(({ appName, ref }) => appName ?? ref ?? [])),
];
