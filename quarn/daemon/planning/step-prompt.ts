import { capabilityFor } from '@/common/agents/role-capabilities';
import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { StepAttempt } from '@/common/records/step-attempt';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { platformLimitBlock } from '@/quarn/daemon/context/platform-limits';
import {
  attachmentPromptLines,
  taskAttachmentPromptLines,
} from '@/quarn/daemon/context/step-attachments.pure';
import { handoverBlock } from '@/quarn/daemon/context/step-handover';
import { readTeamNotes, teamMemoryBlock } from '@/quarn/daemon/context/team-notes';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { DispatchContext } from './plan-context';
import { budgetBlock, checkingBlock } from './step-budget.pure';

export interface StepPlace {
  /** The folder the step runs in. */
  cwd: string;
  webAppId?: string;
  /** It goes on in the session of the step before it, or of its own last attempt. */
  continues: boolean;
}

/**
 * What a step's agent is told, and in few words what was asked for: the step, or what came back with it. It can look up
 * the plan and the project by itself; this adds what it can't: its limits, what the others know and own, and what counts
 * as finished.
 */
export async function buildStepPrompt(
  step: ProjectTask,
  task: TaskDetail,
  { daemon: { upstream }, projectId, cwd: projectFolder }: DispatchContext,
  { cwd, webAppId, continues }: StepPlace,
): Promise<{ prompt: string; request: string }> {
  const [handover, attempts] = await Promise.all([
    handoverBlock({ upstream, projectId, taskId: task.id, cwd, webAppId }),
    attemptsAt(upstream, step.id),
  ]);
  const asked = changesAsked(attempts);
  const team = teamMemoryBlock({
    steps: task.subtasks,
    currentStepId: step.id,
    notes: readTeamNotes(projectFolder, task.id),
  });
  const prompt = [
    step.title,
    step.summary,
    `This is one step of the task "${task.title}". Do this step, and leave the others to whoever has them.`,
    asked &&
      `THIS STEP WAS DONE BEFORE AND CAME BACK. What was said about it: ${asked.reason || 'nothing more'}\nPut that right in what is there, and leave the rest as it is. When it is not about your step, say so and change nothing.`,
    BROKEN_OFF.includes(attempts.at(-1)?.status ?? '') &&
      'THIS STEP WAS BEGUN BEFORE AND BROKEN OFF. Part of it may be there already: look first, and go on from that.',
    step.role && capabilityFor(step.role).why,
    step.scopePaths.length > 0 &&
      `The files of this step are ${step.scopePaths.join(', ')}. Other steps are running at the same time: keep to your files, or you overwrite their work.`,
    continues
      ? 'You have worked on this plan before, in this conversation. Carry on from it: you know the project already, so do not read it anew. When nothing of it stands above, you are taking over from another agent: then begin with `brimlet task show`.'
      : 'BEFORE YOU START, read what the rest of the plan is about: `brimlet task show` lists every step with what it delivered. Build on that, and do not do again what another step has done.',
    joined(attachmentPromptLines(step.attachments)),
    joined(taskAttachmentPromptLines(task.attachments, step.attachments)),
    handover,
    team,
    joined(checkingBlock(step)),
    joined(budgetBlock(step)),
    platformLimitBlock(),
    'When the step is finished, report it with `brimlet task done "<what now exists>"`, in words the owner understands.',
  ]
    .filter(Boolean)
    .join('\n\n');
  return { prompt, request: asked?.reason || step.title };
}

const joined = (lines: readonly string[]) => lines.join('\n').trim();

async function attemptsAt(upstream: UpstreamLike, stepId: string): Promise<readonly StepAttempt[]> {
  const { data: attempts } = await upstream.call({
    path: upstreamPath('project-subtasks', stepId, 'runs'),
    reads: listOf(StepAttempt),
  });
  return attempts ?? [];
}

const BROKEN_OFF = ['failed', 'interrupted'];

/** The try that its owner or a check has sent back: what was said about it holds until the step is done again. */
function changesAsked(attempts: readonly StepAttempt[]): StepAttempt | undefined {
  const done = attempts.findLast(({ status }) => status === 'passed' || status === 'changes_requested');
  return done?.status === 'changes_requested' ? done : undefined;
}
