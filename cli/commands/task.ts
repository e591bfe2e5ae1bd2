/*
 * Turns the words after `brimlet task` into requests to the daemon's project-task routes and
 * prints the records that come back. A command first settles which task is meant, by what was
 * named or by the place the run works in, then builds a body in which whatever wasn't given is
 * undefined, and sends it. A plan and its subtasks are the same kind of record, told apart by
 * parentTaskId, so readPlan goes up from a subtask where the plan is needed. The refusals made
 * here come before the request that changes a record, so a refused call leaves nothing half done.
 */
import {
  answerBy,
  type CommandInput,
  CommandRefusal,
  command,
  type Desk,
  type Group,
  misuse,
} from '@/cli/command';
import { listing } from '@/cli/listing';
import { facts, lines, table } from '@/cli/print';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { agentTool } from '@/common/agents/tools';
import { to } from '@/common/daemon/routes';
import { ProjectTask, type TaskBrief, TaskDetail } from '@/common/records/project-task';

import { ROLE_IDS, roleIdFor } from '@/common/tasks/roles.pure';
import { isClosed } from '@/common/tasks/task-status.pure';
import { CATEGORY_META, isLeftAlone } from '@/common/tasks/task-vocabulary.pure';
import { orList } from '@/common/text/title-case.pure';
import { needProject } from './project';

/**
 * Help text for --status and for both move commands. Nothing here checks a status against it, so a
 * word added or dropped elsewhere has to be changed here by hand.
 */
const STATUSES = 'backlog, todo, working, checking, ready, accepted, archived, failed';

/** The task that is named, else the one this run works on. */
export function taskOf(input: CommandInput, { place }: Desk, name = 'id'): string {
  // `??` goes on to the run's task only when no value was given. An empty string would not fall
  // back on it but end in the misuse below, so a blank id can't silently mean the run's own task.
  const id = input.text(name) ?? place.taskId;
  if (id) return id;
  throw misuse('Name the task, by its id or its key such as ABC-12; `brimlet task list` shows them.');
}

/** Agents tell the owner what they read here, and "working" alone would say that somebody is at it. */
const standing = (task: ProjectTask) => (isLeftAlone(task) ? `${task.status}, nobody is on it` : task.status);

/**
 * With a subtaskTotal of 5 and a subtaskDone of 2 the title ends in " (2 of 5 subtasks done)". A
 * total of 0, or none, leaves the title bare, so a task without a plan doesn't read "0 of 0".
 */
const taskRow = (task: ProjectTask) => {
  const { key, title, subtaskTotal, subtaskDone } = task;
  const steps = subtaskTotal ? ` (${subtaskDone} of ${subtaskTotal} subtasks done)` : '';
  return [key, standing(task), title + steps];
};

/**
 * Serves both `task show` and `task subtask list`. The id stands last, after the key, because
 * either of them can be handed to --after; an estimate of 30m makes the title "Fix login (30m)".
 */
const subtaskTable = (subtasks: readonly ProjectTask[]) =>
  table(
    subtasks.map((step) => {
      const { id, key, role, title, estimate } = step;
      return [key, standing(step), role, estimate ? `${title} (${estimate})` : title, id];
    }),
    'It has no subtasks.',
  );

/** How `task show` names what is said of a task; null for what it tells in another way, or doesn't tell. */
const WORDS: Record<TaskBrief, string | null> = {
  title: null,
  summary: null,
  category: null,
  priority: null,
  role: null,
  labels: null,
  scopePaths: 'files',
  dependsOn: 'waits for',
  estimate: null,
  targets: null,
  attachments: null,
  goalId: null,
  phase: null,
  channelId: null,
};

/**
 * Drops the fields whose word is null and joins the others into one string. Wrapping the value in
 * an array and flattening it treats one value and a list alike: ['a.ts', 'b.ts'] becomes "a.ts,
 * b.ts", and a missing value becomes an empty string. WORDS is a Record over TaskBrief, so a field
 * added to that type must get an entry there before this compiles.
 */
const told = (task: ProjectTask) =>
  Object.fromEntries(
    Object.entries(WORDS).flatMap(([field, word]) =>
      word ? [[word, [task[field as TaskBrief]].flat().join(', ')]] : [],
    ),
  );

/**
 * Parts that don't apply reach `lines` as false or as an empty value instead of text. The table of
 * subtasks is left out for a task that has a parent, as it would only say that there are none,
 * while a plan without any does say so. The results of subtasks follow in the order of the plan,
 * for those that have one. The leading line breaks set the parts off from each other.
 */
const showTask = (task: TaskDetail) =>
  lines(
    `${task.key}  ${task.title}`,
    facts({ id: task.id, status: standing(task), approval: task.approvalState, ...told(task) }),
    task.summary && `\n${task.summary}`,
    task.resultSummary && `\nResult: ${task.resultSummary}`,
    !task.parentTaskId && `\n${subtaskTable(task.subtasks)}`,
    ...task.subtasks
      .filter(({ resultSummary }) => resultSummary)
      .map(({ key, title, resultSummary }) => `\n${key} ${title}: ${resultSummary}`),
  );

/** Files and links that whoever does the work should read, each with the note that follows it. */
function attachmentsOf(input: CommandInput) {
  // Order carries the meaning: `--ref a.md --ref-note spec --ref b.md` gives a.md with the note
  // "spec" and b.md without one. A second note after the same --ref replaces the first, and a note
  // before any --ref is refused.
  const attachments: { type: 'file' | 'url'; value: string; note?: string }[] = [];
  for (const [name, value] of input.inOrder('ref', 'ref-note')) {
    const last = attachments.at(-1);
    if (name === 'ref') attachments.push({ type: /^https?:\/\//.test(value) ? 'url' : 'file', value });
    else if (last) last.note = value;
    else throw misuse('--ref-note says what the --ref in front of it is for.');
  }
  // An empty array would look like a value that was given, and `task subtask update` refuses a
  // call without changes by finding nothing but undefined.
  return attachments.length > 0 ? attachments : undefined;
}

/**
 * Turns the empty list of an option that wasn't used into undefined, for the same reason as in
 * attachmentsOf. It follows that these options can replace a list but not empty it.
 */
const given = (values: string[]) => (values.length > 0 ? values : undefined);

/**
 * The names here must match those that workFields and attachmentsOf read. The three dots mark an
 * option that may come several times. With `--app a --app b` the order counts: a becomes the
 * primary target and b a further one.
 */
const WORK_OPTIONS = {
  '--detail <text>': 'what is wanted, for somebody who has not read the conversation',
  '--kind <word>': orList(Object.keys(CATEGORY_META)),
  '--app <id>...': 'the app it changes',
  '--estimate <size>': '10m, 30m, 45m, 1h or 1h+',
  '--ref <path or address>...': 'a file or link to read first',
  '--ref-note <text>...': 'what the --ref in front of it is for',
};

/**
 * Shared by `subtask add` and `subtask update`, and read by subtaskFields. What is said of the
 * role, the agent and the task to wait for is checked there before anything is sent; the estimate,
 * the scope and the effort go out as they were typed.
 */
const SUBTASK_OPTIONS = {
  ...WORK_OPTIONS,
  '--role <role>': 'the teammate who does it, such as web, api, designer or qa',
  '--scope <path>...': 'the files it may change; subtasks with the same ones run one after another',
  '--after <subtask id>...': 'a subtask that must be finished first',
  '--agent <agent>': "another agent than the role's own",
  '--model <model>': "another model than the role's own",
  '--effort <level>': "another effort than the role's own",
};

/** Only what was given: the rest of a changed record stays as it is. */
const workFields = (input: CommandInput) => ({
  summary: input.text('detail'),
  category: input.text('kind'),
  estimate: input.text('estimate'),
  targets: given(input.all('app'))?.map((appId, i) => ({ kind: 'app', appId, isPrimary: i === 0 })),
  attachments: attachmentsOf(input),
});

/** Somebody whom Brimlet doesn't know could not do the work. */
function known(input: CommandInput, name: string, ids: readonly string[]): string | undefined {
  // An option that wasn't given passes as undefined and is no error. The comparison is exact, so a
  // name in other capitals is refused, and the message lists the ids to choose from.
  const id = input.text(name);
  if (id === undefined || ids.includes(id)) return id;
  throw misuse(`There is no ${name} "${id}". Choose one of: ${ids.join(', ')}.`);
}

/** Some start only with a model, and the step would fail once its plan is approved. */
function otherAgent(input: CommandInput): string | undefined {
  // The name is checked first, so the question about the model comes up only for an agent that
  // exists. Just the --model of this call counts: changing a subtask to such an agent needs
  // --model in the same call, even where the subtask has a model already.
  const agent = known(input, 'agent', ROLE_AGENTS);
  const tool = agentTool(agent);
  if (!tool?.needsModel || input.text('model')) return agent;
  throw misuse(`${tool.name} starts only with a model. Name it, too, with --model.`);
}

/** One of Brimlet's own roles, or whoever the owner added to the team, as the team has the name. */
async function teammate(input: CommandInput, { get, place }: Desk): Promise<string | undefined> {
  const called = input.text('role');
  if (called === undefined) return undefined;
  const name = roleIdFor(called);
  // One of the built-in roles is settled without a request; the team is read only for a name that
  // isn't among them.
  if (ROLE_IDS.includes(name)) return name;
  const { roles = [] } = await get('/agent-config', { projectId: place.projectId });
  // Roles that are switched off are left out, so work can't be given to them, and so are the
  // built-in ones, which would otherwise stand twice in the list that a refusal prints.
  const added = roles.flatMap(({ role, enabled }) => (enabled && !ROLE_IDS.includes(role) ? role : []));
  // Capitals don't matter for an added role, but the team's own spelling is what is returned:
  // "painter" finds "Painter" and sends "Painter". Failing that, `known` compares the text as it
  // was typed, and either lets it through or names the choices.
  const meant = added.find((role) => role.toLowerCase() === name.toLowerCase());
  return meant ?? known(input, 'role', [...ROLE_IDS, ...added]);
}

/** `task` is the plan, or the subtask itself once it is there. */
const subtaskFields = async (input: CommandInput, desk: Desk, task: string) => ({
  ...workFields(input),
  role: await teammate(input, desk),
  scopePaths: given(input.all('scope')),
  dependsOn: await idsToWaitFor(input, desk, task),
  agentOverride: otherAgent(input),
  agentModelOverride: input.text('model'),
  agentEffortOverride: input.text('effort'),
});

/** What the plan doesn't have would be waited for without end. */
async function idsToWaitFor(input: CommandInput, desk: Desk, task: string): Promise<string[] | undefined> {
  // Without --after the plan isn't read at all, which spares a request and leaves the subtask's
  // present dependencies out of the change.
  const names = given(input.all('after'));
  if (!names) return undefined;
  // `task` may be the plan or one of its subtasks, since readPlan ends at the plan for both. That
  // way `subtask add` and `subtask update` look among the same subtasks.
  const { key: plan, subtasks } = answerBy(TaskDetail, await readPlan(task, desk));
  return names.map((name) => {
    // An id has to match exactly, while a key may be typed in small letters: "abc-12" is compared
    // as "ABC-12". The result is the id in either case, so keys never reach dependsOn.
    const found = subtasks.find(({ id, key }) => id === name || key === name.toUpperCase());
    if (found) return found.id;
    throw misuse(
      `${plan} has no subtask "${name}" to wait for. \`brimlet task subtask list --task ${plan}\` shows those it has.`,
    );
  });
}

/** The plan's own task as it came, also when one of its subtasks was named. */
export async function readPlan(id: string, { get }: Desk): Promise<unknown> {
  // Takes one request for a plan and a second one for a subtask. The record is parsed here just to
  // see its parent and handed on as it came, so each caller can read it by the schema it needs,
  // TaskDetail for the subtasks or ProjectTask for the rest.
  const task = await get(to('/project-tasks/:taskId', { taskId: id }));
  const { parentTaskId } = answerBy(ProjectTask, task);
  return parentTaskId ? get(to('/project-tasks/:taskId', { taskId: parentTaskId })) : task;
}

async function moveTask(input: CommandInput, { post, place }: Desk): Promise<unknown> {
  const status = input.need('status');
  // Inside a run, a status that counts as closed is refused before anything is sent; without a
  // runId the same move goes through. The code owner_only is one of those that EXIT_CODES in the
  // help turns into 4.
  if (place.runId && isClosed(status))
    throw new CommandRefusal(
      'owner_only',
      `Only the owner can mark work as ${status}. Say in your reply that it is ready.`,
    );
  return post(to('/project-tasks/:taskId/move', { taskId: input.need('id') }), { status });
}

/**
 * Takes the decision first and gives back the `run` of a command, so that approving and declining
 * share one check and one request.
 */
const decide = (decision: 'approved' | 'declined') => async (input: CommandInput, desk: Desk) => {
  const { place, post } = desk;
  // There are three cases: outside a run the decision is taken as the owner's, in a run that
  // answers the owner it may be recorded, and in any other run it is refused, as nobody there can
  // have heard the owner say it.
  if (place.runId && !place.answersOwner)
    throw new CommandRefusal(
      'owner_only',
      'Only the owner can decide about a plan, and the owner is not part of this run. Say in your reply that it waits.',
    );
  const note = input.text('note');
  return post(to('/project-tasks/:taskId/approval', { taskId: taskOf(input, desk, 'task') }), {
    decision,
    note,
  });
};

const showMove = ({ key, title, status }: ProjectTask) => `${key} ${title} is now ${status}.`;

const APPROVAL_OPTIONS = {
  '--task <id>': "the task, this run's own unless named",
  '--note <text>': "the owner's words, or the reason",
};

/**
 * The words in a `usage` are the names that `run` reads: one in angle brackets with input.need,
 * one in square brackets with input.text or taskOf. Renaming one means changing both places.
 */
export const task: Group = {
  name: 'task',
  about: 'the work in this project: file it, plan it in subtasks, start it, report it done',
  guide: `A task is a piece of work the owner would ask about by name. Its plan is a list of subtasks, each done by one
teammate. One subtask is a complete plan when one teammate can do the job in one go.

1. \`brimlet task create "<title>" --detail "<what is wanted>"\` files it and prints its id.
2. \`brimlet task subtask add "<title>" --task <id> --role <role> --detail "<brief>" --estimate 30m\`, once for each.
3. The owner approves the plan. Only when the owner has said so in this conversation:
   \`brimlet task approval approve --task <id> --note "<their words>"\`.
4. \`brimlet task start <id>\` starts what can start and says what waits for what. Never report work as started when
   it says that nothing did. A subtask that was stopped or has failed starts again once it is named itself, when the
   owner asks for it.

Inside a subtask, \`brimlet task show\` is the whole plan with what the others have finished, and
\`brimlet task done "<what now exists>"\` reports yours. Tasks are named by id or key (ABC-12); inside a run, the
run's own task is meant when none is named.`,
  commands: [
    listing({
      usage: 'task list',
      about: "The project's tasks, newest first",
      options: {
        '--status <status>': STATUSES,
        '--archived': 'archived ones too',
      },
      reads: ProjectTask,
      limit: 100,
      // `part` is what `listing` passes in for the piece of the list to fetch. It is spread last,
      // so its keys would win over one of the same name above it.
      run: (input, { get, place }, part) =>
        get('/project-tasks', {
          project: place.projectId,
          status: input.text('status'),
          includeArchived: input.text('archived'),
          ...part,
        }),
      print: (tasks) => table(tasks.map(taskRow), 'There are no tasks.'),
    }),
    command({
      usage: 'task show [id]',
      about: 'A task with its plan and what came out of it so far',
      reads: TaskDetail,
      run: (input, desk) => desk.get(to('/project-tasks/:taskId', { taskId: taskOf(input, desk) })),
      print: showTask,
    }),
    command({
      usage: 'task create <title...>',
      about: 'File a task; the owner approves its plan before anything starts',
      only: 'manager',
      options: {
        ...WORK_OPTIONS,
        '--goal <id>': 'the plan it belongs to',
        '--phase <name>': 'the phase of that plan',
      },
      reads: ProjectTask,
      // Who filed the task is told by the runId alone: with one it counts as an agent's, without
      // one as the owner's. The channel and its message are sent when the place has a channel and
      // are undefined otherwise.
      run: (input, { post, place }) =>
        post('/project-tasks', {
          projectId: needProject(place),
          title: input.need('title'),
          ...workFields(input),
          goalId: input.text('goal'),
          phase: input.text('phase'),
          channelId: place.channel?.id,
          channelMessageId: place.channel?.messageId,
          createdByKind: place.runId ? 'agent' : 'owner',
        }),
      print: ({ key, title, id }) => `Filed ${key} ${title}. Its id is ${id}.`,
    }),
    command({
      usage: 'task move <id> <status>',
      about: `Move a task: ${STATUSES}`,
      only: 'manager',
      reads: ProjectTask,
      run: moveTask,
      print: showMove,
    }),
    command({
      usage: 'task start [id]',
      about: 'Start what can start of an approved plan, or one subtask again that was stopped or failed',
      only: 'manager',
      run: async (input, desk) => {
        const { place } = desk;
        const id = taskOf(input, desk);
        // The request goes to the id that was named, so that one subtask can be started alone,
        // while the project and the conversation are those of its plan. A plan without a
        // conversation gets the one this call is made in.
        const plan = answerBy(ProjectTask, await readPlan(id, desk));
        return desk.post(to('/project-tasks/:taskId/dispatch', { taskId: id }), {
          projectId: plan.projectId,
          conversationId: plan.conversationId ?? place.conversationId,
          cwd: place.projectRoot ?? place.cwd,
        });
      },
      print: ({ started, held }) =>
        lines(
          started.length > 0 ? `Started: ${started.join(', ')}` : 'Nothing was started.',
          ...held.map(({ id, title, reason, kind }) =>
            kind === 'stopped'
              ? `"${title}" is not running: the owner stopped it. Once the owner wants it again, \`brimlet task start ${id}\` starts it.`
              : `"${title}" is not running: ${reason}.`,
          ),
        ),
    }),
    command({
      usage: 'task done [summary...]',
      about: 'Report the work of this run as finished',
      options: { '--task <id>': "another one than this run's own" },
      reads: ProjectTask,
      run: async (input, desk) => {
        // The subtask of this run comes before its task. Inside a subtask `task show` is the whole
        // plan, so taskOf alone would report the plan as ready in place of the one step.
        const id = input.text('task') ?? desk.place.stepId ?? taskOf(input, desk, 'task');
        const resultSummary = input.text('summary');
        // The result is stored before the move, so a failure here leaves the status as it was and
        // a ready task doesn't lack the summary that was given. Without a summary the earlier one
        // stays.
        if (resultSummary) await desk.patch(to('/project-tasks/:taskId', { taskId: id }), { resultSummary });
        // The status is fixed, so this move needs no check like the one in moveTask.
        return desk.post(to('/project-tasks/:taskId/move', { taskId: id }), { status: 'ready' });
      },
      print: showMove,
    }),
    command({
      usage: 'task approval approve',
      about: "Record the owner's approval of a plan, once the owner has given it",
      only: 'manager',
      options: APPROVAL_OPTIONS,
      reads: ProjectTask,
      run: decide('approved'),
      print: ({ key, title }) => `${key} ${title} is approved. \`brimlet task start ${key}\` starts it.`,
    }),
    command({
      usage: 'task approval decline',
      about: "Record that the owner doesn't want the plan",
      only: 'manager',
      options: APPROVAL_OPTIONS,
      reads: ProjectTask,
      run: decide('declined'),
      print: ({ key, title }) => `${key} ${title} is declined.`,
    }),
    command({
      usage: 'task subtask add <title...>',
      about: 'Add a subtask to a plan',
      only: 'manager',
      options: { '--task <id>': "the task, this run's own unless named", ...SUBTASK_OPTIONS },
      reads: ProjectTask,
      run: async (input, desk) => {
        const parentTaskId = taskOf(input, desk, 'task');
        // The title is asked for before subtaskFields is awaited, so a call without one is refused
        // before the team or the plan is read.
        return desk.post('/project-tasks', {
          projectId: desk.place.projectId,
          parentTaskId,
          title: input.need('title'),
          ...(await subtaskFields(input, desk, parentTaskId)),
          createdByKind: desk.place.runId ? 'agent' : 'owner',
        });
      },
      print: ({ key, title, id }) => `Added ${key} ${title}. Its id is ${id}.`,
    }),
    command({
      usage: 'task subtask list',
      about: 'The subtasks of a plan',
      options: { '--task <id>': "the task, this run's own unless named" },
      reads: TaskDetail,
      // When a subtask is named, this lists the plan it belongs to, itself included.
      run: (input, desk) => readPlan(taskOf(input, desk, 'task'), desk),
      print: ({ subtasks }) => subtaskTable(subtasks),
    }),
    command({
      usage: 'task subtask update <id>',
      about: 'Change a subtask that has not started',
      only: 'manager',
      options: { '--title <text>': 'what it is called', ...SUBTASK_OPTIONS },
      reads: ProjectTask,
      run: async (input, desk) => {
        const id = input.need('id');
        const changes = { title: input.text('title'), ...(await subtaskFields(input, desk, id)) };
        // This works because the helpers behind subtaskFields give undefined, not an empty list,
        // for what wasn't said. With no option at all they send no request either, so an empty
        // call ends here without having asked the daemon for anything.
        if (Object.values(changes).every((value) => value === undefined))
          throw misuse('Name what to change, such as --role or --detail.');
        return desk.patch(to('/project-tasks/:taskId', { taskId: id }), changes);
      },
      print: ({ key, title }) => `Changed ${key} ${title}.`,
    }),
    command({
      usage: 'task subtask move <id> <status>',
      about: `Move a subtask: ${STATUSES}`,
      only: 'manager',
      reads: ProjectTask,
      run: moveTask,
      print: showMove,
    }),
    command({
      usage: 'task subtask remove <id>',
      about: 'Take a subtask out of a plan',
      only: 'manager',
      reads: ProjectTask,
      run: (input, { remove }) => remove(to('/project-tasks/:taskId', { taskId: input.need('id') })),
      print: ({ key, title }) => `Removed ${key} ${title}.`,
    }),
    command({
      usage: 'task subtask send-back <id> <reason...>',
      about: 'Have finished work done again, with what is wrong with it',
      only: 'manager',
      reads: ProjectTask,
      // This asks for the reopening and nothing more; the work begins with a separate `task
      // start`, which the answer names.
      run: (input, { post }) =>
        post(to('/project-subtasks/:taskId/reopen', { taskId: input.need('id') }), {
          reason: input.need('reason'),
        }),
      print: ({ key, title }) =>
        `${key} ${title} is to be done again. \`brimlet task start ${key}\` starts it.`,
    }),
  ],
};
