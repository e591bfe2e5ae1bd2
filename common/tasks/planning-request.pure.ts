import type { TaskDetail } from '@/common/records/project-task';
import { PLAN_RULES, PLATFORM_LIMITS } from './planning-rules.pure';

/** What every plan keeps to comes after this line, so that whoever retells the talk can leave it out. */
const RULES = 'What a plan may look like:';

/** Begins every such request; pages fold it away. */
export const PLANNER_ROLE = 'You are the Project Manager for this project.';

/** Asks the manager for a task's plan. */
export function planningRequest(task: TaskDetail): string {
  const { id, key, title, summary, attachments, approvalState } = task;
  const name = key ?? id;
  const material = attachments.map(({ value, note }) => `- ${value}${note ? ` — ${note}` : ''}`);
  return [
    PLANNER_ROLE,
    '',
    `Plan the task ${name}: ${title}`,
    ...(summary ? ['', summary] : []),
    ...(material.length > 0 ? ['', 'What it is about:', ...material] : []),
    '',
    `File each step of the plan with \`brimlet task subtask add --task ${name}\`.`,
    approvalState === 'approved'
      ? `The owner wants this done now. When all steps are filed, start them with \`brimlet task start ${name}\`.`
      : 'Start none of them: the owner reads the plan and approves it first.',
    '',
    RULES,
    ...PLAN_RULES.map((rule) => `- ${rule}`),
    '',
    "The owner's apps run as requests that are answered and then end. So they cannot do:",
    ...PLATFORM_LIMITS.map((limit) => `- ${limit}`),
    'When the task needs one of these, plan no version that will run into it and none that quietly does less. Name an outside service that does it, and say in your answer what it costs and what you need from the owner to use it.',
  ].join('\n');
}

/** The title of the task that such a request is about; nothing for any other message. */
export const taskToPlan = (message: string) =>
  message.startsWith(PLANNER_ROLE) ? /^Plan the task \S+: (.+)$/m.exec(message)?.[1] : undefined;

/** The request itself, for those who only hear later what was said. */
export const withoutPlanningRules = (message: string) => message.split(`\n\n${RULES}\n`, 1)[0] ?? message;
