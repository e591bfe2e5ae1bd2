/*
 * Runs a task as a conversation between a cloud model and the tools of a connected computer.
 * `startCloudAgent` returns the task row at once and lets `work` run later; `work` sends the
 * messages so far to the model, stores and charges the answer, carries out the tool calls in it
 * and feeds their results into the next turn. An answer without tool calls completes the task, and
 * a thrown error marks it failed. The task row in the store is the shared state: it is read again
 * after each wait, since a task can be cancelled meanwhile.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { recordOf } from '@/common/daemon/json.pure';
import { fileMentionLines } from '@/common/mentions/file-mentions.pure';
import { isSaid } from '@/common/tasks/ai-task-talk.pure';
import { addTaskStep, changeAiTask, TASK_OVER } from './ai-tasks';
import { Cards, SHOW_CARD } from './cards';
import { MANAGED_MODELS } from './catalog/models';
import type { Cloud } from './cloud';
import {
  askModel,
  DEFAULT_MODEL,
  hasModel,
  type ModelMessage,
  type ModelTool,
  NO_MODEL,
} from './cloud-model';
import { balanceOf, settleCharge } from './credits';
import type { AiTaskRow, DeviceTool } from './rows';

/** A cloud agent at work on a task: it thinks with a cloud model and acts on the user's connected computer. */

const TURNS = 60;
/**
 * Counts characters of the JSON text that goes back to the model; the stored step keeps the result
 * uncut.
 */
const RESULT_SHOWN = 20_000;
/** How many requests of a thread a further one comes with. */
const REMEMBERED = 20;

const NO_CREDIT = 'Your organization has no credit left. Choose an agent on this computer to go on.';
/**
 * A model that is missing from the list counts as paid, so it needs credit.
 */
const isFree = (model: string) => MANAGED_MODELS.some((each) => each.value === model && each.isFree);
const INTERRUPTED = 'Brimlet was closed before this was finished.';

const ASK: ModelTool = {
  name: 'ask_user',
  description: 'Asks the user one question and waits for the answer.',
  parameters: { type: 'object', properties: { question: { type: 'string' } }, required: ['question'] },
};

const instructions = (task: AiTaskRow) =>
  [
    "You work on a task for a user, on the user's own computer, through the tools you are given.",
    'Ask only when you cannot go on without an answer. When you are done, say in a few sentences what came of it.',
    task.directory && `The work is about this folder: ${task.directory}`,
  ]
    .filter(Boolean)
    .join('\n');

/** What was asked for, with the files that came along. */
function requestOf({ task, files }: AiTaskRow): ModelMessage {
  // An attachment with an empty or missing description is noted by its name instead.
  const attached = files
    .map(recordOf)
    .map(({ url, description, name }) => ({ type: 'file', value: url, note: description || name }));
  const lines = fileMentionLines(attached);
  return { role: 'user', content: lines.length > 0 ? [task, '', 'Attached:', ...lines].join('\n') : task };
}

/**
 * A tool as the computer lists it, with its parameters in a flat list; `schemaOf` turns that into
 * the JSON schema a model expects.
 */
interface ListedTool extends DeviceTool {
  parameters?: { name: string; type: string; description: string; required: boolean }[];
}

const schemaOf = ({ name, description, parameters = [] }: ListedTool): ModelTool => ({
  name,
  description,
  parameters: {
    type: 'object',
    properties: Object.fromEntries(
      parameters.map(({ name, type, description }) => [
        name,
        // Models refuse a list that says nothing of its items.
        { type, description, ...(type === 'array' && { items: {} }) },
      ]),
    ),
    required: parameters.filter(({ required }) => required).map((each) => each.name),
  },
});

/**
 * Serves one task for one run. It keeps the task's id rather than its row, so each getter below
 * works from what the store holds at that moment.
 */
class CloudAgent {
  private readonly cards: Cards;

  constructor(
    private readonly cloud: Cloud,
    private readonly id: string,
  ) {
    this.cards = new Cards(cloud, id);
  }

  private get task(): AiTaskRow | undefined {
    return this.cloud.store.get('ai_task', this.id);
  }

  /** Whether the task was cancelled or deleted meanwhile. */
  private get isOver(): boolean {
    // A deleted task has no row and counts as over, so code that has just seen `isOver` be false
    // may use `this.task!`.
    return !this.task || TASK_OVER.includes(this.task.status);
  }

  private get organization(): string {
    return this.cloud.store.get('project', this.task!.project_id)!.organization_id;
  }

  /**
   * Picks the computer to act on. A task that names a device may do so by either of its two ids,
   * and gets null if that device is offline, not some other computer. A task that names none gets
   * the connected device that was seen last.
   */
  private get device(): string | null {
    const { store, bridge } = this.cloud;
    const { device_id, user_id } = this.task!;
    const own = store.list('device', { under: user_id, order: 'last_seen desc' });
    const found = own.find(({ id, device_id: named }) =>
      device_id ? [id, named].includes(device_id) : bridge.isConnected(id),
    );
    return found && bridge.isConnected(found.id) ? found.id : null;
  }

  /** What agents said and asked in a task, and what was answered. Some answer by asking for more. */
  private talkIn({ id }: AiTaskRow): string {
    // Steps and questions come from two tables, so they are merged by `created_at` to read in the
    // order they happened. A question without a response stands alone, without the line for the
    // answer.
    const { store } = this.cloud;
    const said = store.list('ai_task_step', { under: id }).filter(isSaid);
    const asked = store.list('ai_request', { under: id, where: { type: 'input' } });
    const lines = [
      ...said.map(({ created_at, description }) => ({ created_at, text: description })),
      ...asked.map(({ created_at, message, response }) => ({
        created_at,
        text: response ? `${message}\nThe user answered: ${JSON.stringify(response)}` : message,
      })),
    ];
    lines.sort((a, b) => a.created_at.localeCompare(b.created_at));
    return lines.map(({ text }) => text).join('\n\n');
  }

  /** What was asked for in this thread before, and what came of it. */
  private get earlier(): ModelMessage[] {
    const { store } = this.cloud;
    const { id, primary_task_id: first } = this.task!;
    if (!first) return [];
    const others = store.list('ai_task', { where: { primary_task_id: first } });
    const thread = [store.get('ai_task', first), ...others].filter((task) => task !== undefined);
    // Takes the requests just before this one in the thread. With this task at index 25, `slice(5,
    // 25)` gives the 20 tasks at 5 to 24; at index 3 the start is held at 0 and gives three.
    const at = thread.findIndex((task) => task.id === id);
    return thread.slice(Math.max(0, at - REMEMBERED), at).flatMap((task) => {
      // A task in which nothing was said adds its request alone, so the model gets no empty
      // assistant message.
      const content = this.talkIn(task);
      return content ? [requestOf(task), { role: 'assistant', content }] : [requestOf(task)];
    });
  }

  /**
   * Asking and showing a card work without a computer, so these two are offered in any case. The
   * computer's own tools are added if its answer holds a list, minus the ones switched off for
   * that device.
   */
  private async tools(device: string | null): Promise<ModelTool[]> {
    if (!device) return [ASK, SHOW_CARD];
    const answer = await this.cloud.bridge.command(device, { capability: 'tool', action: 'list' });
    const off = this.cloud.store.get('device', device)?.disabled_tools ?? [];
    const listed = Array.isArray(answer.data) ? (answer.data as ListedTool[]) : [];
    return [ASK, SHOW_CARD, ...listed.filter(({ name }) => !off.includes(name)).map(schemaOf)];
  }

  private step(type: string, name: string, status: string, more: object = {}): string {
    return addTaskStep(this.cloud, this.id, type, name, status, more).id;
  }

  /**
   * Puts the question in the store and looks every half second whether its status is still
   * `pending`. There is no time limit here: the wait lasts until the request is settled or the
   * task is over.
   */
  private async ask(question: string): Promise<string> {
    const { store } = this.cloud;
    const { project_id } = this.task!;
    const { id } = store.insert('ai_request', this.id, {
      task_id: this.id,
      project_id,
      type: 'input',
      title: 'A question for you',
      message: question,
      options: null,
      priority: 'normal',
      metadata: null,
      timeout_seconds: null,
      status: 'pending',
      response: null,
    });
    changeAiTask(this.cloud, this.task!, { status: 'waiting_human' });
    for (;;) {
      await sleep(500);
      // For a task that is over, `request` is undefined, which differs from `pending` and so ends
      // the loop. The text returned then goes unused, because `work` checks `isOver` right after.
      const request = this.isOver ? undefined : store.get('ai_request', id);
      if (request?.status !== 'pending')
        return JSON.stringify(request?.response ?? 'The user gave no answer.');
    }
  }

  /**
   * Carries out one tool call and returns the text the model gets for it. The two built-in tools
   * are handled first and make no `tool_call` step here; any other name is sent to the computer as
   * an action.
   */
  private async act(device: string | null, name: string, input: string): Promise<string> {
    const params = recordOf(JSON.parse(input || '{}'));
    if (name === ASK.name) return this.ask(String(params.question));
    if (name === SHOW_CARD.name) return this.cards.show(params);
    const step = this.step('tool_call', name, 'in_progress', { metadata: { input: params } });
    // The step above records `params` as the model wrote them, while the computer gets what
    // `withSecrets` returns. The answer goes through `withoutSecrets` before it is stored or shown
    // to the model.
    const sent = { capability: 'tool', action: name, params: this.cards.withSecrets(params) };
    const result = device
      ? this.cards.withoutSecrets(await this.cloud.bridge.command(device, sent))
      : { status: 'error', error: 'The computer is not connected.' };
    // Any status but `success` counts as failed. The failure is still returned as a result, so the
    // model can read the error and try something else.
    const failed = result.status !== 'success';
    this.cloud.store.change('ai_task_step', step, {
      status: failed ? 'failed' : 'completed',
      results: result,
      error_message: failed ? (result.error ?? 'It failed.') : null,
    });
    return JSON.stringify(result).slice(0, RESULT_SHOWN);
  }

  /**
   * The turn number makes the charge's id distinct within a run: the third turn of task `abc` is
   * charged as `abc:2`.
   */
  private pay(model: string, turn: number, answer: Awaited<ReturnType<typeof askModel>>): void {
    const { store } = this.cloud;
    const { project_id } = this.task!;
    settleCharge(store, this.organization, {
      turn_id: `${this.id}:${turn}`,
      surface: 'computer',
      model,
      costUsd: answer.costUsd,
      task_id: this.id,
      project_id,
      remark: `Cloud agent on ${model}`,
      measured: { inputTokens: answer.inputTokens, outputTokens: answer.outputTokens, modelCalls: 1 },
    });
  }

  async work(): Promise<void> {
    const task = this.task!;
    changeAiTask(this.cloud, task, { status: 'in_progress', by_cloud_agent: true });
    const model = task.model ?? DEFAULT_MODEL;
    const device = this.device;
    const tools = await this.tools(device);
    // The order matters to the model: instructions first, then the earlier talk of the thread, and
    // the present request last.
    const messages: ModelMessage[] = [
      { role: 'system', content: instructions(task) },
      ...this.earlier,
      requestOf(task),
    ];
    for (let turn = 0; turn < TURNS; turn++) {
      // Checked before each turn, since the turns before it may have used up the credit.
      if (!isFree(model) && balanceOf(this.cloud.store, this.organization) <= 0) throw new Error(NO_CREDIT);
      // `splice(0)` empties the list as it reads it, so each piece of news reaches the model once.
      for (const content of this.cards.news.splice(0)) messages.push({ role: 'user', content });
      const answer = await askModel(this.cloud, model, messages, tools);
      // The model can take minutes. If the task ended meanwhile, its answer is dropped and the
      // status that ended the task stays.
      if (this.isOver) return;
      const { content, tool_calls = [] } = answer.message;
      // The answer must stand before the tool results, because each of those refers by
      // `tool_call_id` to a call in it.
      messages.push(answer.message);
      if (content)
        this.step('ai-message', 'Message', 'completed', { description: content, results: content });
      this.pay(model, turn, answer);
      if (tool_calls.length === 0) {
        changeAiTask(this.cloud, this.task!, { status: 'completed' });
        return;
      }
      // Calls run one after another, so a later one finds what an earlier one did. The check after
      // each stops the rest once the task is over.
      for (const { id, function: call } of tool_calls) {
        const result = await this.act(device, call.name, call.arguments);
        if (this.isOver) return;
        messages.push({ role: 'tool', tool_call_id: id, content: result });
      }
    }
    throw new Error(`The task was not done after ${TURNS} steps of thinking.`);
  }

  end(): void {
    this.cards.close();
  }

  /**
   * A task that was cancelled or deleted is left as it is, even if the work then breaks off with
   * an error.
   */
  fail(error: Error): void {
    if (!this.isOver)
      changeAiTask(this.cloud, this.task!, { status: 'failed', error_message: error.message });
  }
}

/** Hands a task to a cloud agent, which reports as it works. */
export function startCloudAgent(cloud: Cloud, task: AiTaskRow): AiTaskRow {
  // Without a model the task fails right here, and the failed row is what the caller gets.
  if (!hasModel(cloud)) return changeAiTask(cloud, task, { status: 'failed', error_message: NO_MODEL });
  const agent = new CloudAgent(cloud, task.id);
  // The task is answered as it was made, before the agent changes it.
  const work = () =>
    agent
      .work()
      .catch((error: Error) => agent.fail(error))
      .finally(() => agent.end());
  setImmediate(() => cloud.store.inBackground(work()));
  return task;
}

/** After a restart no cloud agent works any more on what it had taken. */
export function closeInterruptedWork(cloud: Cloud): void {
  // Must run before new agents start: it takes everything without an `ended_at` for interrupted,
  // which would include work just begun. Tasks are also matched by `by_cloud_agent`, which `work`
  // sets, so a task that no cloud agent took up is left alone.
  const { store } = cloud;
  const error = `${INTERRUPTED} Start it again.`;
  for (const run of store.list('agent_run', { where: { ended_at: null } }))
    store.change('agent_run', run.id, { status: 'failed', error, ended_at: store.now() });
  for (const run of store.list('execution', { where: { ended_at: null } }))
    store.change('execution', run.id, { status: 'error', error, ended_at: store.now() });
  for (const task of store.list('ai_task', { where: { ended_at: null, by_cloud_agent: true } }))
    changeAiTask(cloud, task, {
      status: 'failed',
      error_message: `${INTERRUPTED} What was done stays; ask again to go on from there.`,
    });
}
