import type { ProjectTask, TaskDetail } from '@/common/tasks/project-task';
import { platformLimitBlock } from '@/quarn/daemon/context/platform-limits';
import { capabilityFor } from '@/quarn/daemon/context/role-capabilities';
import {
  attachmentPromptLines,
  taskAttachmentPromptLines,
} from '@/quarn/daemon/context/step-attachments.pure';
import { handoverBlock } from '@/quarn/daemon/context/step-handover';
import { readTeamNotes, teamMemoryBlock } from '@/quarn/daemon/context/team-notes';
import type { DispatchContext } from './plan-context';
import { budgetBlock, checkingBlock } from './step-budget.pure';

export interface StepPlace {
  /** The folder the step runs in. */
  cwd: string;
  webAppId?: string;
  /** It goes on in the session of the step before it. */
  continues: boolean;
}

/**
 * What a step's agent is told. It can look up the plan and the project by itself; this adds what it can't: its limits,
 * what the others know and own, and what counts as finished.
 */
export async function buildStepPrompt(
  step: ProjectTask,
  task: TaskDetail,
  { upstream, projectId, cwd: projectFolder }: DispatchContext,
  { cwd, webAppId, continues }: StepPlace,
): Promise<string> {
  const handover = await handoverBlock({ upstream, projectId, taskId: task.id, cwd, webAppId });
  const team = teamMemoryBlock({
    steps: task.subtasks,
    currentStepId: step.id,
    notes: readTeamNotes(projectFolder, task.id),
  });
  return [
    step.title,
    step.summary,
    `This is one step of the task "${task.title}". Do this step, and leave the others to whoever has them.`,
    step.role && capabilityFor(step.role).why,
    step.scopePaths.length > 0 &&
      `The files of this step are ${step.scopePaths.join(', ')}. Other steps are running at the same time: keep to your files, or you overwrite their work.`,
    continues
      ? 'You did the step before this one, in this conversation. Carry on from it: you know the project already, so do not read it anew.'
      : 'BEFORE YOU START, read what the rest of the plan is about: `brimlet task show` lists every step with what it delivered. Build on that, and do not do again what another step has done.',
    textOf(attachmentPromptLines(step.attachments)),
    textOf(taskAttachmentPromptLines(task.attachments, step.attachments)),
    handover,
    team,
    textOf(checkingBlock(step)),
    textOf(budgetBlock(step)),
    platformLimitBlock(),
    'When the step is finished, report it with `brimlet task done "<what now exists>"`, in words the owner understands.',
  ]
    .filter(Boolean)
    .join('\n\n');
}

const textOf = (lines: readonly string[]) => lines.join('\n').trim();
