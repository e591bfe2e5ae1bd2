/*
 * Starts runs of hosted agents in the background and streams their events to readers. startRun
 * checks the organization's balance, stores a queued row and returns it; work then talks with the
 * model, charges for each turn and records how the run ended. Events are stored under a number per
 * run before the emitter signals them. streamRun therefore reads events from the store and uses
 * the emitter only to wake up, which lets a reader join late or resume from a number.
 */
import { EventEmitter, once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { recordOf } from '@/common/daemon/json.pure';
import { AI_TASK_REF } from '@/common/steps/conversation-records';
import { changeAiTask, insertAiTask, TASK_OVER } from './ai-tasks';
import { Cards, SHOW_CARD } from './cards';
import type { Cloud } from './cloud';
import { askModel, hasModel, type ModelMessage, NO_MODEL } from './cloud-model';
import { balanceOf, settleCharge } from './credits';
import { Failure } from './failure';
import type { AgentRunRow, AiTaskRow, ConversationRow, HostedAgentRow } from './rows';

/** Runs of hosted agents, with the stream of events that tells of them. */

const PING_MS = 15_000;
const LAST = ['run.completed', 'run.failed'];

/**
 * The run's id serves as the event name. Each open stream adds a listener, so the limit is lifted
 * with 0.
 */
const news = new EventEmitter().setMaxListeners(0);

/**
 * The row is inserted before the signal goes out, so that a reader who wakes up finds it.
 */
function tell({ store }: Cloud, run: string, type: string, data: Record<string, unknown> = {}): void {
  store.insert('run_event', run, { seq: store.next(`event:${run}`), type, data });
  news.emit(run);
}

async function work(cloud: Cloud, agent: HostedAgentRow, run: AgentRunRow): Promise<void> {
  const { store } = cloud;
  store.change('agent_run', run.id, { status: 'running', started_at: store.now() });
  tell(cloud, run.id, 'run.started');
  try {
    // This check stands inside the try, so a run without a model ends as failed, with an event
    // that its readers see.
    if (!hasModel(cloud)) throw new Error(NO_MODEL);
    const output = await converse(cloud, agent, run, [
      { role: 'system', content: briefOf(cloud, agent) },
      { role: 'user', content: run.input.message },
    ]);
    tell(cloud, run.id, 'message.delta', { text: output });
    reply(cloud, agent, run, output);
    // No await may come between setting `ended_at` and telling the last event. streamRun stops
    // once it sees `ended_at`, so a pause here could close the stream before "run.completed" is
    // sent.
    store.change('agent_run', run.id, { status: 'completed', output, ended_at: store.now() });
    tell(cloud, run.id, 'run.completed', { output });
  } catch (error) {
    const { message } = error as Error;
    // The run may have been deleted while the model was working, and then there is no row left to
    // mark as failed.
    if (!store.get('agent_run', run.id)) return;
    store.change('agent_run', run.id, { status: 'failed', error: message, ended_at: store.now() });
    tell(cloud, run.id, 'run.failed', { error: message });
  }
}

/** What the agent is told before every message: who it is, and each skill that it was taught. */
function briefOf({ store }: Cloud, { id, name, role, instructions }: HostedAgentRow): string {
  const skills = store
    .list('agent_skills', { under: id })
    .flatMap((skill) => (skill.content ? `# ${skill.name ?? 'Skill'}\n${skill.content}` : []));
  return [instructions || `You are ${name}. Your role: ${role}.`, ...skills].join('\n\n');
}

const TURNS = 20;

/** Has the agent's model speak until it has nothing more to ask. */
async function converse(cloud: Cloud, agent: HostedAgentRow, run: AgentRunRow, messages: ModelMessage[]) {
  const talk = run.input.conversation_id && cloud.store.get('conversation', run.input.conversation_id);
  // Cards need a conversation to appear in. Without one the model is offered no tool, and its
  // first answer is final.
  const desk = talk ? new CardsInTalk(cloud, talk, run) : null;
  try {
    for (let turn = 0; turn < TURNS; turn++) {
      const answer = await askModel(cloud, agent.model, messages, desk ? [SHOW_CARD] : []);
      // Payment comes before the answer is looked at, so turns that only ask for a card are
      // charged too.
      pay(cloud, agent, run, turn, answer);
      const { content, tool_calls = [] } = answer.message;
      if (!desk || tool_calls.length === 0) return content ?? '';
      // The model's own message goes in before the results, as each result refers by
      // `tool_call_id` to a call made in it.
      messages.push(answer.message);
      for (const { id, function: call } of tool_calls) {
        const said = await desk.show(recordOf(JSON.parse(call.arguments || '{}')));
        messages.push({ role: 'tool', tool_call_id: id, content: said });
      }
    }
    // Reached when even the last permitted turn asked for a card. The error makes work mark the
    // run as failed.
    throw new Error(`There was no answer after ${TURNS} turns.`);
  } finally {
    desk?.close();
  }
}

/** Cards belong to a task. A conversation shows those of the tasks that its steps refer to. */
class CardsInTalk {
  private task: AiTaskRow | undefined;
  private cards: Cards | undefined;

  constructor(
    private readonly cloud: Cloud,
    private readonly talk: ConversationRow,
    private readonly run: AgentRunRow,
  ) {}

  show(asked: Record<string, unknown>): Promise<string> {
    // The task and its step are created with the first card, so a run that shows none leaves
    // neither behind. Later cards share the same task.
    this.cards ??= this.open();
    return this.cards.show(asked);
  }

  private open(): Cards {
    const { cloud, talk, run } = this;
    const { store } = cloud;
    const place = { project_id: run.project_id, user_id: talk.user_id };
    const task = insertAiTask(cloud, place, { task: run.input.message, is_primary: false });
    this.task = changeAiTask(cloud, task, { status: 'in_progress', by_cloud_agent: true });
    store.insert('step', talk.id, {
      seq: store.next(`step:${run.project_id}`),
      conversation_id: talk.id,
      run_id: null,
      subtask_id: null,
      message_id: null,
      type: 'task',
      title: 'Asked you',
      status: 'in_progress',
      agent: null,
      input: null,
      output: null,
      error: null,
      ref_type: AI_TASK_REF,
      ref_id: task.id,
      started_at: store.now(),
      ended_at: null,
    });
    return new Cards(cloud, task.id);
  }

  close(): void {
    this.cards?.close();
    // The task is read afresh because its status may have changed since it was opened. One that is
    // already over keeps its status.
    const task = this.task && this.cloud.store.get('ai_task', this.task.id);
    if (task && !TASK_OVER.includes(task.status)) changeAiTask(this.cloud, task, { status: 'completed' });
  }
}

function pay(
  { store }: Cloud,
  agent: HostedAgentRow,
  run: AgentRunRow,
  turn: number,
  answer: Awaited<ReturnType<typeof askModel>>,
): void {
  const { organization_id } = store.get('project', run.project_id)!;
  // Each turn needs a `turn_id` of its own: a run "r1" with three turns is charged as "r1", "r1:1"
  // and "r1:2".
  settleCharge(store, organization_id, {
    turn_id: turn === 0 ? run.id : `${run.id}:${turn}`,
    surface: 'agent_cloud',
    model: agent.model,
    costUsd: answer.costUsd,
    task_id: null,
    project_id: run.project_id,
    remark: `Run of ${agent.name}`,
    measured: {
      inputTokens: answer.inputTokens,
      outputTokens: answer.outputTokens,
      modelCalls: 1,
      agent: agent.id,
    },
  });
}

/** The agent's answer stands in the conversation that it was asked from. */
function reply({ store }: Cloud, agent: HostedAgentRow, { input }: AgentRunRow, content: string): void {
  // A run may have no conversation, or one that is gone by now. The answer then stays in the run's
  // output alone.
  const conversation = input.conversation_id && store.get('conversation', input.conversation_id);
  if (!conversation) return;
  const message = store.insert('message', conversation.id, {
    conversation_id: conversation.id,
    seq: store.next(`message:${conversation.id}`),
    role: 'assistant',
    sender: agent.handle,
    content,
    message_type: 'text',
    agent_role: agent.role,
    agent_type: null,
    agent_model: agent.model,
    context: null,
    mentions: [],
    user_id: null,
    author: null,
    subtask_id: null,
  });
  store.change('conversation', conversation.id, { last_message_at: message.created_at });
}

export function startRun(
  cloud: Cloud,
  agent: HostedAgentRow,
  input: AgentRunRow['input'],
  is_test = false,
): AgentRunRow {
  const { store } = cloud;
  const { organization_id } = store.get('project', agent.project_id)!;
  const available = balanceOf(store, organization_id);
  // A balance of exactly 0 is refused as well. The check is made once, before the run, and not
  // again between turns.
  if (available <= 0)
    throw new Failure(402, 'insufficient_credits', 'Your organization has no credit left.', {
      type: 'credit_error',
      required: 1,
      available,
    });
  const run = store.insert('agent_run', agent.id, {
    agent_id: agent.id,
    project_id: agent.project_id,
    status: 'queued',
    input,
    is_test,
    output: null,
    error: null,
    started_at: null,
    ended_at: null,
  });
  // Work begins only after the caller has the queued row in hand.
  setImmediate(() => store.inBackground(work(cloud, agent, run)));
  return run;
}

/** Sends the run's events from a number on, then as they come, until its last one or until the reader leaves. */
export async function streamRun({ store }: Cloud, run: string, after: number, response: ServerResponse) {
  const gone = new AbortController();
  response.on('close', () => gone.abort());
  // A line that starts with a colon is a comment in an event stream, so it keeps the connection
  // busy without reaching the reader as an event.
  const ping = setInterval(() => response.write(': still here\n\n'), PING_MS);
  let seen = after;
  try {
    while (!gone.signal.aborted) {
      // Listening begins before the store is read, so an event told after that reading still ends
      // the wait. Leaving rejects the promise; the catch turns that into a normal wake-up, and the
      // loop condition then ends the stream.
      const next = once(news, run, { signal: gone.signal }).catch(() => {});
      // With `after` at 3, sending begins at event 4.
      for (const event of store.list('run_event', { under: run, where: { seq: { above: seen } } })) {
        seen = event.seq;
        response.write(`id: ${event.seq}\nevent: ${event.type}\ndata: ${JSON.stringify(event.data)}\n\n`);
        if (LAST.includes(event.type)) return;
      }
      // Covers a reader who already has the last event: nothing is left to send, and no signal
      // would come to end the wait.
      if (store.get('agent_run', run)?.ended_at) return;
      await next;
    }
  } finally {
    clearInterval(ping);
    // Aborting also removes the listener that is still waiting when the loop returns early.
    gone.abort();
    response.end();
  }
}
