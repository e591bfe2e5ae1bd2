import type { TaskDetail } from '@/common/tasks/project-task';

/** Asks the manager for a task's plan. The first sentence marks the message as instructions, which pages fold away. */
export function planningRequest({ id, key, title, summary, attachments }: TaskDetail): string {
  const material = attachments.map(({ value, note }) => `- ${value}${note ? ` — ${note}` : ''}`);
  return [
    'You are the Project Manager for this project.',
    '',
    `Plan the task ${key ?? id}: ${title}`,
    ...(summary ? ['', summary] : []),
    ...(material.length > 0 ? ['', 'What it is about:', ...material] : []),
    '',
    `File each step of the plan with \`brimlet task subtask add --task ${key ?? id}\`. Start none of them: the owner reads the plan and approves it first.`,
  ].join('\n');
}
