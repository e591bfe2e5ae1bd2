/*
 * Files development plans, shows them, attaches tasks to them and records whether their criteria
 * are met. The commands check what was typed, send it to the daemon and print the goal or task
 * that comes back. The phases of a new plan are put together from options whose order on the
 * command line carries meaning. Showing a plan and checking a criterion print the same view, so
 * whoever checks sees at once where the plan stands.
 */
import { command, type Group, misuse } from '@/cli/command';
import { facts, lines, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { Goal } from '@/common/records/goal';
import { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { needProject } from './project';
import { taskOf } from './task';

/**
 * A criterion that nobody has judged has neither value, so the lookup finds nothing and the view
 * says "not checked" instead of "not met".
 */
const MARKS = new Map([
  [true, 'met'],
  [false, 'not met'],
]);

/**
 * Progress and criteria may be absent and then add no lines. A criterion reads like "  c1  met:
 * Guests can order (tried it)"; without a note the brackets are left out. The `!` only quiets the
 * type checker, since a missing `met` is expected here.
 */
const showGoal = (goal: Goal) =>
  lines(
    goal.title,
    facts({ id: goal.id, status: goal.status, outcome: goal.outcome, 'phase now': goal.currentPhase }),
    ...(goal.progress ?? []).map(({ name, state, total, done, criteria }) =>
      lines(
        `\n${name} (${state}, ${done} of ${total} tasks done)`,
        ...(criteria ?? []).map(({ id, text, met, note }) =>
          [`  ${id}  ${MARKS.get(met!) ?? 'not checked'}: ${text}`, note && `(${note})`]
            .filter(Boolean)
            .join(' '),
        ),
      ),
    ),
  );

/** Reads `--phase "Name"` and the criteria that follow it. */
function phasesOf(given: readonly (readonly [string, string])[]) {
  // Phase A, criterion x, criterion y, phase B gives A with x and y, and B with no criteria. The
  // order of the phases is the order in which they were typed.
  const phases: { name: string; criteria: string[] }[] = [];
  for (const [name, value] of given) {
    if (name === 'phase') phases.push({ name: value, criteria: [] });
    else if (phases.length > 0) phases.at(-1)!.criteria.push(value);
    else throw misuse('--criterion belongs to the --phase in front of it.');
  }
  // Reached only when neither option was given, as a criterion on its own has thrown already.
  if (phases.length === 0) throw misuse('A plan has phases: name each with --phase "<name>".');
  return phases;
}

export const goal: Group = {
  name: 'goal',
  about: 'development plans: what the owner wants to reach, in phases with criteria',
  guide: `A plan is worth having when a request holds two or more things the owner would notice on their own. Each phase
ends in something the owner can see; its criteria are sentences that are true or not. File tasks only for the phase
under way (\`brimlet task create … --goal <id> --phase "<name>"\`).

Whoever checks the work says so for each criterion:
\`brimlet goal check <goalId> <criterionId> --phase "<phase>" --pass --note "<what you actually checked>"\`.
Leave one alone that you did not check.`,
  commands: [
    command({
      usage: 'goal list',
      about: "The project's plans",
      reads: listOf(Goal),
      run: (_, { get, place }) => get('/project-goals', { projectId: needProject(place) }),
      print: (goals) =>
        table(
          goals.map(({ id, status, title, currentPhase }) => [id, status, title, currentPhase]),
          'There are no plans.',
        ),
    }),
    command({
      usage: 'goal show <id>',
      about: 'A plan with its phases and criteria',
      reads: Goal,
      run: (input, { get }) => get(to('/project-goals/:goalId', { goalId: input.need('id') })),
      print: showGoal,
    }),
    command({
      usage: 'goal create <title...>',
      about: 'File a plan of two to six phases',
      only: 'manager',
      options: {
        '--outcome <text>': 'what will be different for the owner',
        '--phase <name>...': 'a phase, in order',
        '--criterion <sentence>...': 'what must be true at the end of the --phase in front of it',
      },
      reads: Goal,
      // `inOrder` gives both options in one list as they were typed. Read apart, they would no
      // longer tell which criterion belongs to which phase. The channel is undefined when the
      // command runs outside one.
      run: (input, { post, place }) =>
        post('/project-goals', {
          projectId: needProject(place),
          title: input.need('title'),
          outcome: input.text('outcome'),
          phases: phasesOf(input.inOrder('phase', 'criterion')),
          channelId: place.channel?.id,
        }),
      print: ({ id, title }) => `Filed the plan "${title}". Its id is ${id}.`,
    }),
    command({
      usage: 'goal adopt <goalId>',
      reads: ProjectTask,
      about: 'Attach a task that exists to a plan',
      only: 'manager',
      options: {
        '--task <id>': "the task, this run's own unless named",
        '--phase <name>': 'the phase it belongs to',
      },
      // The change is made to the task and not to the plan, so a task comes back and its key is
      // printed.
      run: (input, desk) =>
        desk.patch(to('/project-tasks/:taskId', { taskId: taskOf(input, desk, 'task') }), {
          goalId: input.need('goalId'),
          phase: input.text('phase'),
        }),
      print: ({ key, title }) => `${key} ${title} now belongs to the plan.`,
    }),
    command({
      usage: 'goal check <goalId> <criterionId>',
      about: 'Say whether a criterion of a plan is met',
      options: {
        '--phase <name>': 'the phase it belongs to',
        '--pass': 'it is true now',
        '--fail': 'it is not',
        '--note <text>': 'what you checked, or what is wrong; a pass needs it',
      },
      reads: Goal,
      // All checks come before the request, so a verdict that is unclear or has no grounds is
      // never sent.
      run: (input, { post }) => {
        const met = input.has('pass');
        const note = input.text('note');
        // Equal means both flags or neither: true and true, or false and false. Exactly one of
        // them passes, and `met` then holds the verdict.
        if (met === input.has('fail')) throw misuse('Say either --pass or --fail.');
        // An empty note counts as none. A fail may go without one.
        if (met && !note) throw misuse('A pass needs --note "<what you actually checked>".');
        const names = { goalId: input.need('goalId'), criterionId: input.need('criterionId') };
        // The answer is the whole plan and not the single criterion, as `showGoal` needs it.
        return post(to('/project-goals/:goalId/criteria/:criterionId', names), {
          met,
          note,
          phase: input.text('phase'),
        });
      },
      print: showGoal,
    }),
  ],
};
