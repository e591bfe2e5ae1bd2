/*
 * Keeps development plans as goal rows that hold their phases and criteria, and works out progress
 * from the project's tasks at each read instead of storing it. A task belongs to a phase by name
 * alone, so its phase text has to equal the name in the goal. The handlers that answer with goals
 * go through view; evidence and activity build their own answers from tasks, artifacts, attempts
 * and messages. Whoever writes phases replaces the whole list, so verdicts survive only because
 * readPhases and judge carry them over.
 */
import { randomUUID } from 'node:crypto';
import { recordOf } from '@/common/daemon/json.pure';
import { Goal as GoalRecord } from '@/common/records/goal';
import { AnyRow, anything, flag, listIn, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import {
  type Body,
  type FieldsSentTo,
  fieldsOf,
  only,
  readChanges,
  readNew,
  required,
} from '@/stand-ins/cloud/fields';
import { DONE, stepsOfTask } from '@/stand-ins/cloud/project-tasks';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Criterion, GoalRow, ProjectTaskRow } from '@/stand-ins/cloud/rows';
import type { Store } from '@/stand-ins/cloud/store';

/** Development plans: goals whose phases gather a project's tasks, with what each phase must prove. */

const FIELDS = fieldsOf(GoalRecord, {
  title: { required: true },
  status: { oneOf: ['proposed', 'agreed', 'working', 'delivered', 'abandoned'], initial: 'proposed' },
});
const GOAL = { ...only(FIELDS, 'title', 'outcome', 'status', 'channel_id'), phases: listIn(AnyRow) };
/**
 * A phase can be chosen only by a change: create sets chosen_phase to null, so a new goal's
 * current phase follows its progress.
 */
const CHANGES = {
  ...GOAL,
  ...only(FIELDS, 'current_phase'),
} satisfies FieldsSentTo<'PATCH /project-goals/:goalId'>;
/**
 * Criteria are read loosely because an entry may be a plain string or an object with a text.
 */
const PHASE = { name: required(text()), criteria: listIn(anything()) };

/** Phases as sent; a criterion whose words stayed the same keeps its verdict. */
function readPhases(sent: Body[], old: GoalRow['phases'] = []): GoalRow['phases'] {
  // Phases are matched by name, then criteria by their exact words. If "Build" held "Login works"
  // with a verdict and is sent again with "Login works" and "Logout works", the first keeps its id
  // and verdict and the second starts with met null. Under a new phase name, all its criteria
  // start afresh.
  return sent.map((phase) => {
    const { name, criteria } = readNew(PHASE, phase);
    const before = old.find((other) => other.name === name)?.criteria ?? [];
    return {
      name,
      criteria: criteria.map((entry) => {
        const words = typeof entry === 'string' ? entry : String(recordOf(entry).text ?? '');
        const known = before.find((criterion) => criterion.text === words);
        return known ?? { id: randomUUID(), text: words, met: null, note: null, checkedAt: null };
      }),
    };
  });
}

const tasksOf = (store: Store, goal: GoalRow) =>
  store.list('project_task', { under: goal.project_id, where: { goal_id: goal.id } });

function phaseState(tasks: ProjectTaskRow[], criteria: Criterion[]): 'done' | 'working' | 'waiting' {
  // The length test is needed because every() is true for an empty list; a phase without tasks
  // would otherwise count as done.
  const finished = tasks.length > 0 && tasks.every(({ status }) => DONE.includes(status));
  // Only a criterion judged false holds a phase back; one not judged yet, with met null, does not.
  // With all tasks finished and one criterion false, the phase falls through to "working", since
  // finished tasks count as under way below.
  if (finished && !criteria.some(({ met }) => met === false)) return 'done';
  const underWay = tasks.some(({ status }) => ['working', 'checking', 'failed', ...DONE].includes(status));
  return underWay ? 'working' : 'waiting';
}

function view(store: Store, { phases, chosen_phase, ...goal }: GoalRow) {
  // The two fields were split off so that the answer does not carry the stored forms, and are put
  // back here because tasksOf takes a whole row.
  const tasks = tasksOf(store, { phases, chosen_phase, ...goal });
  const done = (some: ProjectTaskRow[]) => some.filter(({ status }) => DONE.includes(status)).length;
  const progress = phases.map(({ name, criteria }, index) => {
    const own = tasks.filter(({ phase }) => phase === name);
    // Steps are added for their targets alone: they widen appIds, while total and done count the
    // phase's own tasks.
    const targets = own
      .flatMap((task) => [task, ...stepsOfTask(store, task.id)])
      .flatMap((task) => task.targets);
    return {
      name,
      index,
      state: phaseState(own, criteria),
      total: own.length,
      done: done(own),
      appIds: [...new Set(targets.flatMap(({ appId }) => appId ?? []))],
      estimates: own.flatMap(({ estimate }) => estimate ?? []),
      criteria,
    };
  });
  // A chosen phase wins even when it is done. Otherwise it is the first unfinished one in list
  // order: done, working, waiting gives the second, and null means that all are done or there are
  // none.
  const currentPhase = chosen_phase ?? progress.find(({ state }) => state !== 'done')?.name ?? null;
  return {
    ...goal,
    projectName: store.get('project', goal.project_id)?.name,
    currentPhase,
    current_phase: currentPhase,
    taskTotal: tasks.length,
    taskDone: done(tasks),
    progress,
  };
}

const current = (call: CloudCall) => call.need('goal', call.param('goal'));

function ofProject(call: CloudCall) {
  if (!call.asked('projectId', 'project')) throw badRequest('Name the project whose goals are meant.');
  return call.store
    .list('goal', { under: call.project, order: 'newest' })
    .map((goal) => view(call.store, goal));
}

/**
 * Each project's goals are listed separately, so the newest-first order has to be made after
 * joining them. The cut comes before view, so tasks are read only for the goals that are returned.
 */
function active(call: CloudCall) {
  const projects = call.organizations.flatMap((under) => call.store.list('project', { under }));
  const where = { status: { in: ['agreed', 'working'] } };
  return projects
    .flatMap(({ id }) => call.store.list('goal', { under: id, where }))
    .sort((a, b) => b.created_at.localeCompare(a.created_at))
    .slice(0, call.window(20).limit)
    .map((goal) => view(call.store, goal));
}

function create(call: CloudCall) {
  const project_id = call.project;
  const { phases, ...fields } = readNew(GOAL, call.body);
  const goal = call.store.insert('goal', project_id, {
    project_id,
    ...fields,
    chosen_phase: null,
    phases: readPhases(phases),
  });
  return created(view(call.store, goal));
}

function change(call: CloudCall) {
  const goal = current(call);
  // Undefined means not sent, while null clears the choice and lets the current phase follow
  // progress again. Phases left out stay as they are, but an empty list is truthy and removes them
  // all.
  const { current_phase: chosen_phase, phases, ...changes } = readChanges(CHANGES, call.body);
  const changed = call.store.change('goal', goal.id, {
    ...changes,
    ...(chosen_phase !== undefined && { chosen_phase }),
    ...(phases && { phases: readPhases(phases, goal.phases) }),
  });
  return view(call.store, changed);
}

/** The work of each phase, and what it handed over. */
function evidence(call: CloudCall) {
  const { store } = call;
  const goal = current(call);
  const tasks = tasksOf(store, goal);
  const handedOver = store.list('artifact', {
    project: goal.project_id,
    where: { promoted_at: { above: '' } },
  });
  // Names found only on tasks are added to the goal's phases, so work filed under a phase that was
  // since renamed or removed still shows up.
  const names = [
    ...new Set([...goal.phases.map(({ name }) => name), ...tasks.flatMap(({ phase }) => phase ?? [])]),
  ];
  return Object.fromEntries(
    names.map((name) => {
      const own = tasks.filter(({ phase }) => phase === name);
      // Holds the ids of the phase's tasks and of their steps, as an artifact may point to either.
      // The artifacts were listed for the whole project, so this set also keeps out those of other
      // goals.
      const steps = new Set(
        own.flatMap((task) => [task.id, ...stepsOfTask(store, task.id).map(({ id }) => id)]),
      );
      return [
        name,
        {
          tasks: own.map(({ id, title, status, role }) => ({ id, title, status, role })),
          artifacts: handedOver.filter(({ subtask_id }) => subtask_id && steps.has(subtask_id)),
        },
      ];
    }),
  );
}

function judge(call: CloudCall) {
  const goal = current(call);
  const id = call.param('criterion');
  const verdict = readNew({ met: required(flag()), note: text() }, call.body);
  // A positive verdict needs a note that is more than blanks; a negative one may come without.
  if (verdict.met && !verdict.note?.trim()) throw badRequest('Say in a note what proves this.');
  // Checked before the rewrite, because the map below would leave an unknown id unnoticed and
  // still answer with the goal as if it had been judged.
  if (!goal.phases.some(({ criteria }) => criteria.some((criterion) => criterion.id === id)))
    throw notFound('criterion');
  // The full list is rebuilt with one criterion replaced; judging it again overwrites the earlier
  // verdict and its time.
  const phases = goal.phases.map(({ name, criteria }) => ({
    name,
    criteria: criteria.map((criterion) =>
      criterion.id === id ? { ...criterion, ...verdict, checkedAt: call.store.now() } : criterion,
    ),
  }));
  return view(call.store, call.store.change('goal', goal.id, { phases }));
}

/** What the team did lately: attempts that ended, and what agents said in the channels. */
function activity(call: CloudCall) {
  if (!call.asked('projectId', 'project')) throw badRequest('Name the project whose activity is meant.');
  const { store, project } = call;
  // The default of 7 days times 86,400,000 milliseconds reaches back 604,800,000 milliseconds from
  // now.
  const since = new Date(Date.now() - call.askedNumber('days', 7) * 86_400_000).toISOString();
  const attempts = store
    .list('attempt', { project, where: { ended_at: { above: since } } })
    .map((attempt) => {
      // The step may no longer be found; the attempt is then listed all the same, with null for
      // its role, task and title.
      const step = store.get('project_task', attempt.subtask_id);
      const { agent_type: agentType, agent_model: agentModel, agent_effort: agentEffort } = attempt;
      return {
        id: attempt.id,
        role: step?.role ?? null,
        agentType,
        agentModel,
        agentEffort,
        taskId: step?.parent_task_id ?? null,
        taskRef: step?.key ?? null,
        title: step?.title ?? null,
        source: 'task',
        at: attempt.ended_at!,
      };
    });
  const said = store.list('channel_message', {
    project,
    where: { author_kind: 'agent', created_at: { above: since } },
  });
  // Brought into the same shape as the attempts, with null where a message has no counterpart, so
  // that both can be sorted and paged as one list.
  const messages = said.map((message) => ({
    id: message.id,
    role: message.agent_role,
    agentType: message.agent_type,
    agentModel: message.agent_model,
    agentEffort: null,
    taskId: null,
    taskRef: null,
    title: message.content.slice(0, 120),
    source: 'channel',
    at: message.created_at,
  }));
  // Joined and sorted before paging, since a page can mix both sources and the total counts both.
  // With 45 entries, a limit of 20 and an offset of 40, the page has 5 rows, and 40 + 5 is not
  // below 45, so hasMore is false.
  const all = [...attempts, ...messages].sort((a, b) => b.at.localeCompare(a.at));
  const { limit, offset } = call.window(20);
  const rows = all.slice(offset, offset + limit);
  return { rows, total: all.length, limit, offset, hasMore: offset + rows.length < all.length };
}

export const cloudGoalRoutes: CloudRoutes = {
  'GET /project-goals': ofProject,
  'POST /project-goals': create,
  'GET /project-goals/active': active,
  'GET /project-goals/:goal': (call) => view(call.store, current(call)),
  'PATCH /project-goals/:goal': change,
  'GET /project-goals/:goal/evidence': evidence,
  'POST /project-goals/:goal/criteria/:criterion': judge,
  'GET /project-activity': activity,
};
