/*
 * Checks how messages, steps, artifacts and subtasks become the turns and rows of a thread, and
 * the smaller rules about questions, cards, links and summaries beside that. Messages are built by
 * one helper and go through groupIntoTurns, whose turns then feed the helpers for artifacts,
 * cards, asks and the timeline; createThreadLayout runs that whole path at once. The cases share
 * no changing state, so they can run in any order. A layout does remember its earlier calls, so
 * where a case calls the same one repeatedly, the order of those calls is part of what is checked.
 */
import { expect, it } from 'vitest';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { readAgentText } from '@/common/cards/agent-text.pure';
import type { ConversationMessage, ConversationStep } from '@/common/records/conversation';
import { addresseeOf, asksIn, openAsks } from '@/common/steps/talk.pure';
import {
  isLongSummary,
  subtaskCompletionSummary,
  summaryProse,
} from '@/src/components/common/summary-prose.pure';
import { activityFrom } from './activity.pure';
import { extractLinks } from './link-extraction.pure';
import { planIsOverUnannounced, retryOnAgent, stalledFor, subtaskRunningNow } from './manager-rules.pure';
import { createThreadLayout } from './thread-rows.pure';
import { buildTimeline, canRemoveSubtask, subtaskSay } from './timeline.pure';
import {
  artifactsByTurn,
  asksByMessage,
  asksOf,
  cardsOf,
  decisionAnchor,
  groupIntoTurns,
  lastAnswer,
  latestTurn,
  ranBy,
  splitBySubtask,
  stepAsks,
  type Turn,
  turnUnderWay,
  workedBy,
} from './turns.pure';

/**
 * Takes minutes from 0 to 59 of one fixed hour. The padding keeps the text a valid ISO time: at(5)
 * must give 10:05, as 10:5 is not one.
 */
const at = (minute: number) => `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z`;
/**
 * Unless a case says otherwise, messages share the time at(0), so that their place in the list
 * tells them apart. The content is the id, and `more` comes last so that it can replace any
 * default, the sender too.
 */
const say = (id: string, role: string, more: Partial<ConversationMessage> = {}): ConversationMessage => ({
  id,
  role,
  sender: role === 'user' ? 'user' : 'codex',
  content: id,
  created_at: at(0),
  ...more,
});
/**
 * Flattens a turn to id, prompt, narration and outcome, with null for a missing end, so that one
 * comparison shows both which messages a turn took and which of them gave it its id.
 */
const ids = ({ id, prompt, narration, outcome }: Turn) => [
  id,
  prompt?.id ?? null,
  narration.map((message) => message.id),
  outcome?.id ?? null,
];

it('reads a conversation as turns', () => {
  // Two messages carry a subtask. The user's u1 still opens a turn of the conversation, while the
  // assistant's s1 appears in no turn. The unreadable time of a1 must not lose it.
  const { conversation, bySubtask } = splitBySubtask([
    say('a0', 'assistant', { created_at: at(1) }),
    say('u1', 'user', { subtask_id: 's', created_at: at(5) }),
    say('s1', 'assistant', { subtask_id: 's' }),
    say('a1', 'assistant', { created_at: 'never' }),
    say('n1', 'system', { created_at: at(7) }),
    say('a2', 'assistant', { created_at: at(8) }),
    say('u2', 'user', { created_at: at(9) }),
  ]);
  const turns = groupIntoTurns(conversation);
  // A turn with an outcome bears the outcome's id, and one still without an answer its prompt's:
  // a2 against u2. What was said before the first prompt makes a turn with none.
  expect(turns.map(ids)).toEqual([
    ['a0', null, [], 'a0'],
    ['a2', 'u1', ['n1', 'a1'], 'a2'],
    ['u2', 'u2', [], null],
  ]);
  expect([...bySubtask.keys()]).toEqual(['s']);

  // An artifact goes to the turn in whose time it was made: minute 6 lies between u1 at 5 and u2
  // at 9, so it belongs to a2, and minute 30 to the last turn. What is older than the first turn,
  // or has no time, falls to the first.
  const made = artifactsByTurn(turns, [
    { id: 'first', created_at: at(0) },
    { id: 'mid', created_at: at(6) },
    { id: 'timeless', created_at: null },
    { id: 'last', created_at: at(30) },
  ]);
  expect(Object.fromEntries([...made].map(([turn, list]) => [turn, list.map(({ id }) => id)]))).toEqual({
    a0: ['first', 'timeless'],
    a2: ['mid'],
    u2: ['last'],
  });
});

it('shows news of the plan by itself, and goes on with the turn around it', () => {
  const news = (id: string) => say(id, 'assistant', { sender: 'brimlet', message_type: 'status' });
  const turns = groupIntoTurns([
    news('n1'),
    say('u1', 'user'),
    news('n2'),
    say('a1', 'assistant'),
    news('n3'),
    say('a2', 'assistant'),
  ]);
  // The news n2 arrives between the prompt and its answer without cutting the turn in two: u1
  // keeps both a1 and a2. That turn stands where its prompt stood, hence before n2, though its
  // outcome was said last.
  expect(turns.map(ids)).toEqual([
    ['n1', null, [], 'n1'],
    ['a2', 'u1', ['a1'], 'a2'],
    ['n2', null, [], 'n2'],
    ['n3', null, [], 'n3'],
  ]);
  // News is passed over here: n3 ends the list, yet the latest turn is the one that somebody asked
  // for.
  expect(latestTurn(turns)?.id).toBe('a2');
});

it('explains once why a request failed, however often it was tried again', () => {
  const ended = (id: string, content: string) =>
    say(id, 'system', { sender: 'brimlet', message_type: 'status', content });
  const messages = [
    say('u', 'user'),
    ended('1', 'No network.'),
    ended('2', 'No network.'),
    ended('3', 'No key.'),
  ];
  // The two equal messages become one turn under the later id, 2, while a different reason keeps
  // its own. The request itself stays unanswered and so goes by the prompt's id.
  expect(groupIntoTurns(messages).map(({ id }) => id)).toEqual(['u', '2', '3']);
});

it.each([
  ['both asked before anybody answered', ['u1', 'u2', 'a1', 'b1', 'a2', 'b2']],
  ['one asked while the other was answered', ['u1', 'a1', 'u2', 'a2', 'b1', 'b2']],
  ['Brimlet had news for one as it began', ['u1', 'u2', 'a0', 'b1', 'a1', 'b2', 'a2']],
])('two agents that answer at once have their own turns: %s', (_, order) => {
  // The first letter of an id picks the run. Prompts begin with u, which has no entry, so they
  // carry no run and must be matched to the runs by other means.
  const runs: Record<string, string> = { a: at(1), b: at(2) };
  const messages = order.map((id) =>
    say(id, id.startsWith('u') ? 'user' : id === 'a0' ? 'system' : 'assistant', {
      context: { run: runs[id[0]!] },
      ...(id === 'a0' && { message_type: 'status' }),
    }),
  );
  // The third order contains a0, a status message that forms a turn of its own. Without news the
  // three orders must give the same two turns, even where a2 is said after u2.
  const turns = groupIntoTurns(messages).filter(({ isNews }) => !isNews);
  expect(turns.map(ids)).toEqual([
    ['a2', 'u1', ['a1'], 'a2'],
    ['b2', 'u2', ['b1'], 'b2'],
  ]);
});

it('shows the words of an agent, and its blocks as cards', () => {
  const card = '```brimlet-card\n{"kind":"summary","title":"Cups"}\n```';
  const plan = '```subtasks\n[{"title":"x"}]\n```';
  const ask = '```brilet_ask\n{"kind":"question"}\n```';
  const content = `Done.\n\n${card}\n\n${plan}\n\n${ask}\n\nBye.`;
  // Blocks go together with the blank lines around them, so that a single paragraph break is left
  // between the words before and after.
  expect(readAgentText(content).words).toBe('Done.\n\nBye.');
  const turns = groupIntoTurns([
    say('u', 'user'),
    say('n', 'assistant', { content: `${card}\n${ask}` }),
    say('p', 'assistant', { content }),
    say('v', 'user'),
    say('o', 'assistant'),
  ]);
  // The narration n and the outcome p hold the same card, and it must be shown once.
  expect(cardsOf(turns[0]!).map(({ title }) => title)).toEqual(['Cups']);

  const brokeOff = '```brimlet-card\n{"kind":"error","title":"Broke off","message":"Ask again."}\n```';
  const report = `Couldn’t finish this turn.\n\n${brokeOff}`;
  const tried = [say('u', 'user'), say('e', 'assistant', { content: report, created_at: '2026-01-01' })];
  const answer = say('a', 'assistant', { created_at: '2026-01-02' });
  const titles = (messages: ConversationMessage[]) => cardsOf(groupIntoTurns(messages)[0]!).length;
  // Counts the cards of the first turn, despite its name. An error card stands while it is the
  // last word (1) and goes once an answer follows it (0).
  expect([titles(tried), titles([...tried, answer])]).toEqual([1, 0]);
  const again = say('e2', 'assistant', { content: report, created_at: '2026-01-02' });
  // Two reports of failed tries, one as narration and one as outcome, both drop out of a turn that
  // is being worked on again.
  expect(turnUnderWay(groupIntoTurns([...tried, again])[0]!)).toMatchObject({ narration: [], outcome: null });
  // Replaces the first "error" in the block, which is the card's kind. A warning, unlike an error,
  // must outlast the answer that comes after it.
  const warned = say('w', 'system', {
    content: brokeOff.replace('error', 'warning'),
    created_at: '2026-01-01',
  });
  expect(titles([say('u', 'user'), warned, answer])).toBe(1);
  expect(asksOf(turns[0]!).map(({ messageId }) => messageId)).toEqual(['p']);
  const asks = (...messages: ConversationMessage[]) => openAsks(messages).length;
  // The same question is open when it stands alone, and stays so while the user's message is still
  // being sent, which the id prefix marks. It closes once that message is there. Another message
  // of an assistant does not close it.
  expect([
    asks(say('p', 'assistant', { content })),
    asks(say('p', 'assistant', { content }), say('sending-v', 'user')),
    asks(say('p', 'assistant', { content }), say('v', 'user')),
    asks(say('v', 'user'), say('n', 'assistant', { content }), say('o', 'assistant')),
  ]).toEqual([1, 1, 0, 1]);
  // While a decision is due, the anchor is p, whose text holds the subtasks block, and not the
  // later turn o. With p cut away it falls to o, and with nothing to decide there is none.
  expect([
    decisionAnchor(turns, true),
    decisionAnchor(turns.slice(1), true),
    decisionAnchor(turns, false),
  ]).toEqual(['p', 'o', null]);
});

it('keeps what a step asks open until whoever asked has heard of it, or does the step again', () => {
  const asked = (step: string, title: string, agent_role = 'web') =>
    say(`${step}-${title}`, 'assistant', {
      subtask_id: step,
      agent_role,
      created_at: at(5),
      content: `\`\`\`brimlet-ask\n{"kind":"question","title":"${title}"}\n\`\`\``,
    });
  // The first question is put twice by the same step, and has to count once below. Steps a and b
  // are asked by the role web, c by pm.
  const said = [asked('a', 'PAY'), asked('a', 'PAY'), asked('b', 'MAIL'), asked('c', 'MAP', 'pm')];
  const [pay] = asksIn(said[0]!);
  // With `asks`, the reply names the questions that it answers; without, it is merely addressed to
  // a role.
  const to = (value: string, asks?: string[]) =>
    say('u', 'user', { mentions: [{ type: 'agent', label: value, value, asks }] });
  // Gives the steps with a live question as one string, such as 'bc'. The reply bears the time
  // at(0), before the questions at minute 5, yet it counts as later because it is appended to the
  // list.
  const open = (reply?: ConversationMessage, ...steps: { id: string; resumedAt: string }[]) =>
    stepAsks(reply ? [...said, reply] : said, steps)
      .filter(({ live }) => live)
      .map(({ turnId }) => turnId)
      .join('');
  // Naming one question closes that one, and writing to web closes those of web, a and b. A
  // message without a mention goes to the manager and closes c. A step begun again at minute 6
  // drops its question of minute 5, but a restart at minute 4 came before it and changes nothing.
  expect({
    unanswered: open(),
    answered: open(to('web', [pay!.ask.id])),
    askerWasWrittenTo: open(to('web')),
    anotherWasWrittenTo: open(to('designer')),
    managerWasWrittenTo: open(say('u', 'user')),
    begunAgain: open(undefined, { id: 'a', resumedAt: at(6) }, { id: 'b', resumedAt: at(4) }),
  }).toEqual({
    unanswered: 'abc',
    answered: 'bc',
    askerWasWrittenTo: 'c',
    anotherWasWrittenTo: 'abc',
    managerWasWrittenTo: 'ab',
    begunAgain: 'bc',
  });
});

it('takes what is typed below a single question for its answer', () => {
  const asked = (name: string) =>
    `\`\`\`brimlet-ask\n${JSON.stringify({ kind: 'question', title: name })}\n\`\`\``;
  const talk = (...questions: string[]) => [
    say('a', 'assistant', { content: questions.map(asked).join('\n') }),
    say('u', 'user', { content: 'Blue' }),
  ];
  const answers = (messages: ConversationMessage[]) =>
    asksByMessage(messages).map(({ answer, answerSource }) => [answer, answerSource]);
  // Below a single question the text is recorded as its answer. Below two nobody can tell which
  // one was meant, so both get the text, marked as context.
  expect(answers(talk('Which colour?'))).toEqual([['Blue', 'recorded']]);
  expect(answers(talk('Which colour?', 'Which size?'))).toEqual([
    ['Blue', 'context'],
    ['Blue', 'context'],
  ]);
});

it('asks for a key until it is given or declined, whatever is written meanwhile', () => {
  const ask = (fields: object) => `\`\`\`brimlet-ask\n${JSON.stringify(fields)}\n\`\`\``;
  const key = ask({ kind: 'secret', key: 'PAY_KEY' });
  const asked = say('a', 'assistant', {
    content: `${key}\n${ask({ kind: 'question', title: 'Which bank?' })}`,
  });
  // The asks come in the order of their blocks: the key first, then the question.
  const [secret, bank] = asksIn(asked);
  // Without further arguments the list of replies is empty, which makes it a plain message that
  // answers nothing by name.
  const reply = (content: string, ...answered: (typeof secret)[]) =>
    say('u', 'user', {
      content,
      ask_replies: answered.map((one) => ({ sourceMessageId: 'a', askId: one!.ask.id, text: content })),
    });
  const open = (...written: ConversationMessage[]) =>
    openAsks([asked, ...written]).map(({ ask: { kind } }) => kind);
  // A plain message closes the question about the bank but not the one for the key. The key needs
  // a reply that names it, and that may come in a later message.
  expect(open(reply('Where do I find it?'))).toEqual(['secret']);
  expect(open(reply('The old one', bank))).toEqual(['secret']);
  expect(open(reply('Where do I find it?'), reply('PAY_KEY is set.', secret))).toEqual([]);
  const again = say('b', 'assistant', { content: ask({ kind: 'secret', key: 'PAY_KEY', title: 'Still' }) });
  // Asking again for the same key replaces the older request, though title and message differ. The
  // lists must also be equally long, so a second open request would fail here.
  expect(openAsks([asked, reply('Later'), again])).toMatchObject(asksIn(again));
  const given = reply('PAY_KEY is set.', secret);
  // An answer stays with the request that it was given to, also when the same key is asked for
  // afterwards.
  expect(asksByMessage([asked, given, again]).find(({ ask }) => ask.id === secret!.ask.id)).toMatchObject({
    answer: 'PAY_KEY is set.',
  });
});

it('tells who wrote a message', () => {
  const runsOn = { agentType: 'claude_code', model: 'opus' };
  // What a message tells of itself comes first. A sender that is no agent falls back to what the
  // thread runs on. In the last case the agent differs from that, so its model is left null and
  // not borrowed.
  expect([
    ranBy(say('a', 'assistant', { agent_model: 'gpt-5', context: { effort: 'high' } }), runsOn),
    ranBy(say('a', 'assistant', { sender: 'brimlet' }), runsOn),
    ranBy(say('a', 'assistant'), runsOn),
  ]).toEqual([
    { agentType: 'codex', model: 'gpt-5', effort: 'high' },
    { agentType: 'claude_code', model: 'opus', effort: null },
    { agentType: 'codex', model: null, effort: null },
  ]);
  // Without a word it is known by the steps, whoever was chosen since.
  const by = (...agents: string[]) => agents.map((agent) => ({ agent, ref_type: null }));
  const asked = { agent: 'codex', ref_type: 'agent_delegation' };
  // Steps of the app or the owner do not tell who worked, nor does a step that hands work on,
  // although it bears an agent's name. Where the agent found is the chosen one, its model is known
  // too; an empty list falls back to that choice.
  const worked = [by('codex', 'brimlet'), by('claude', 'owner'), [...by('claude'), asked], by()];
  expect(worked.map((steps) => workedBy(steps, runsOn))).toEqual([
    { agentType: 'codex' },
    runsOn,
    runsOn,
    runsOn,
  ]);
});

it('tells whom a person wrote to', () => {
  const to = (type: string, value: string, label: string) =>
    addresseeOf({ mentions: [{ type, value, label }] });
  // The role is read from the label here, as the value names none. A mention of a file gives no
  // addressee, even with a role's name as its value.
  expect(to('agent', 'role-7', 'Software Tester')).toEqual({ role: 'qa' });
  expect(to('cloud_agent', 'x', 'Mia')).toMatchObject({ identity: { name: 'Mia' } });
  expect(to('file', 'qa', 'qa')).toEqual({});
});

it('puts the steps of a plan where they began', () => {
  // The outcomes are all at minute 50, after every step below, so it is the prompts' times that
  // place a turn. 'soon' stands for a time that cannot be read.
  const turn = (id: string, created_at: string): Turn => ({
    id,
    prompt: say(id, 'user', { created_at }),
    narration: [],
    outcome: say(`${id}-o`, 'assistant', { created_at: at(50) }),
  });
  const task = (id: string, status: string, startedAt?: string) => ({ id, title: id, status, startedAt });
  const timeline = buildTimeline(
    [turn('t1', at(10)), turn('t2', 'soon'), turn('t3', at(20))],
    [
      task('hidden', ' todo '),
      task('b', 'working', at(10)),
      task('c', 'pending'),
      task('d', 'todo'),
      { ...task('again', 'ready', at(10)), resumedAt: at(30) },
    ],
    { activeSubtaskIds: new Set(['d']) },
  );
  // A waiting step is left out, its status read without the spaces, unless it is active like d.
  // What has not begun goes to the end, and a resumed step stands at minute 30, not at its first
  // start. With equal times the turn comes before the step.
  expect(timeline.map((entry) => entry.key)).toEqual([
    'turn:t1',
    'turn:t2',
    'subtask:b',
    'turn:t3',
    'subtask:again',
    'subtask:c',
    'subtask:d',
  ]);
  // The number counts the whole plan: the hidden first step still takes 1, so b is 2.
  expect(timeline.find(({ key }) => key === 'subtask:b')).toMatchObject({ index: 2 });

  const together = buildTimeline(
    [turn('t1', at(10))],
    [
      task('one', 'working', '2030-01-01T10:00:20.130Z'),
      task('two', 'working', '2030-01-01T10:00:20.118Z'),
      task('three', 'working', '2030-01-01T10:00:15.000Z'),
    ],
  );
  // Two steps begun 12 milliseconds apart keep the order of the plan, though the second has the
  // earlier time. A lead of five seconds does move a step up.
  expect(together.map((entry) => entry.key).slice(-3)).toEqual([
    'subtask:three',
    'subtask:one',
    'subtask:two',
  ]);

  const states: [
    status: string,
    startedAt: string | null,
    tone: string,
    text: string | null,
    removable: boolean,
  ][] = [
    ['working', at(1), 'working', null, false],
    ['blocked', null, 'failed', "Didn't finish.", true],
    ['todo', at(1), 'stopped', 'Stopped before it finished.', false],
    ['todo', null, 'waiting', 'Not started yet.', true],
    ['checking', at(1), 'done', 'Finished — being checked.', false],
    ['failed', null, 'failed', "Didn't finish.", false],
  ];
  for (const [status, startedAt, tone, text, removable] of states) {
    expect([status, subtaskSay({ status, startedAt, resultSummary: ' ' })]).toEqual([status, { tone, text }]);
    expect([status, canRemoveSubtask({ status, startedAt })]).toEqual([status, removable]);
  }
});

it('knows what runs, what runs again, and what has gone silent', () => {
  const subtask = { id: 's', title: 's', status: 'failed', agentType: 'codex' };
  // A status of working is not enough to run when nobody is active; a pending step is, where the
  // active ones are unknown. A retry is told for a failed step or one that notes where it failed,
  // and as switched when the two agents differ. The false flag rules it out.
  expect([
    subtaskRunningNow({ id: 's', status: 'working' }, [], new Set()),
    subtaskRunningNow({ id: 's', status: 'todo' }, [{ status: 'pending' }], null),
    retryOnAgent(subtask, { agentType: 'cursor' }, true),
    retryOnAgent(subtask, { agentType: 'codex' }, true)?.switched,
    retryOnAgent(subtask, {}, false),
    retryOnAgent({ status: 'working', agentType: 'codex', failedOn: 'claude_code' }, {}, true),
    retryOnAgent({ status: 'working', agentType: 'codex' }, { agentType: 'cursor' }, true),
  ]).toEqual([
    false,
    true,
    { agent: 'codex', switched: true },
    false,
    null,
    { agent: 'codex', switched: true },
    null,
  ]);

  const now = Date.parse(at(20));
  const silence = (...minutes: number[]) =>
    stalledFor(
      minutes.map((minute) => ({ created_at: at(minute), status: 'completed' })),
      now,
    );
  // Counted from the last step to minute 20: five minutes of silence are reported in milliseconds,
  // four are not. Without steps there is nothing to measure from.
  expect([silence(1, 15), silence(1, 16), silence()]).toEqual([300_000, null, null]);
  // Tried again after it was stopped.
  expect(stalledFor([{ created_at: at(1), status: 'cancelled' }], now)).toBeNull();
  // One failed and one ready step leave nothing to be done, so the plan is over with 1 of 2
  // failed. A step still to do, or a plan already accepted, gives null.
  expect(planIsOverUnannounced('working', [subtask, { ...subtask, status: 'ready' }], false)).toEqual({
    failed: 1,
    total: 2,
  });
  expect(planIsOverUnannounced('working', [{ ...subtask, status: 'todo' }], false)).toBeNull();
  expect(planIsOverUnannounced('accepted', [{ ...subtask, status: 'ready' }], false)).toBeNull();
});

it('leaves the telling to the teammates at work, until the manager does something too', () => {
  const subtask = { id: 's', title: 's', status: 'working', startedAt: at(5) };
  const step = { id: 'x', type: 'command', title: 'Look', status: 'in_progress', created_at: at(6) };
  const records = { messages: [say('u', 'user')], artifacts: [], pendingAsks: [], deciding: false };
  // Makes a new layout for each call, so that no case sees the rows of the one before.
  const rows = (steps: ConversationStep[], subtasks = [subtask]) =>
    createThreadLayout()({ ...records, steps, subtasks, running: true }).map(({ kind }) => kind);
  // The same step decides by whom it is done: under the subtask it brings no row for the manager,
  // without one it does. Where there is no plan, the running manager has a row even before the
  // first step.
  expect(rows([{ ...step, subtask_id: 's' }])).toEqual(['prompt', 'subtask']);
  expect(rows([step])).toEqual(['prompt', 'answer', 'subtask']);
  expect(rows([], [])).toEqual(['prompt', 'answer']);

  // Once the manager has answered, that answer reads as finished while the plan is worked on.
  const messages = [say('u', 'user'), say('a', 'assistant', { created_at: at(4) })];
  const isLive = (steps: ConversationStep[]) =>
    createThreadLayout()({ ...records, messages, steps, subtasks: [subtask], running: true }).flatMap(
      (row) => (row.kind === 'answer' ? row.live : []),
    );
  // The turn has an outcome, so running alone no longer makes it live; what remains is whether the
  // manager has activity worth telling.
  expect([isLive([{ ...step, subtask_id: 's' }]), isLive([step])]).toEqual([[false], [true]]);
});

it('shows another try below the news of how the one before ended, from its first moment', () => {
  const end = say('end', 'system', { sender: 'brimlet', message_type: 'status', created_at: at(2) });
  const records = { steps: [], artifacts: [], subtasks: [], pendingAsks: [], deciding: false };
  // One layout serves all the calls below, because it remembers the last turn from before the work
  // began. Their order must stay.
  const layOut = createThreadLayout();
  // Writes an answer as its outcome's id, with an ellipsis while it is live.
  const rows = (running: boolean, messages: ConversationMessage[]) =>
    layOut({ ...records, messages, running }).map((row) =>
      row.kind === 'answer' ? `${row.turn.outcome?.id ?? 'nothing yet'}${row.live ? ' …' : ''}` : row.kind,
    );
  const [asked, half] = [say('u', 'user'), say('half', 'assistant', { created_at: at(1) })];
  expect(rows(true, [asked, half])).toEqual(['prompt', 'half …']);
  // It has ended, and its agent is about to.
  expect(rows(true, [asked, half, end])).toEqual(['prompt', 'half …', 'end']);
  // This call at rest makes the news the last turn known before the next run. Without it the next
  // call, with the same arguments as the one before this, would add no row for the new try.
  expect(rows(false, [asked, half, end])).toEqual(['prompt', 'half', 'end']);
  expect(rows(true, [asked, half, end])).toEqual(['prompt', 'half', 'end', 'nothing yet …']);
  const answer = say('whole', 'assistant', { created_at: at(3) });
  // The first words of the new try take over the row that was held for it, so no empty one remains
  // beside them.
  expect(rows(true, [asked, half, end, answer])).toEqual(['prompt', 'half', 'end', 'whole …']);
});

it('puts a question of whoever works on the plan where the reader is, also when nobody wrote there', () => {
  const subtask = { id: 's', title: 's', status: 'working', startedAt: at(5) };
  const ask = { id: 'q', kind: 'question', title: 'Which one?' } as AgentAsk;
  const records = { steps: [], artifacts: [], subtasks: [subtask], running: true, deciding: false };
  const rows = (...messages: ConversationMessage[]) =>
    createThreadLayout()({ ...records, messages, pendingAsks: [ask] }).map((row) =>
      'pendingAsks' in row && row.pendingAsks.length > 0 ? `${row.kind} asks` : row.kind,
    );
  // The ask goes to whichever stands last, a subtask or the newest turn. After a subtask it needs
  // a row of its own at the end, also where there are no turns.
  expect(rows()).toEqual(['subtask', 'asks asks']);
  expect(rows(say('u', 'user'))).toEqual(['prompt', 'subtask', 'asks asks']);
  const later = say('v', 'user', { created_at: at(9) });
  // Minute 9 puts the prompt below the step begun at minute 5. Now the newest turn is last and
  // takes the ask into its answer, which is drawn for that reason even without an outcome.
  expect(rows(later)).toEqual(['subtask', 'prompt', 'answer asks']);
});

it('says what an agent does now', () => {
  const step = (type: string, status: string): ConversationStep => ({
    id: type,
    type,
    title: 'Run the tests',
    status,
    created_at: at(3),
  });
  // A question to the user outweighs a command that is running, and a running step outweighs a
  // later finished one. A failed call settles the activity but is not counted as done: one
  // completed and one failed give 1.
  expect([
    activityFrom([]).text,
    activityFrom([], true).text,
    activityFrom([step('command', 'in_progress'), { ...step('ask', 'in_progress'), ref_type: 'local_ask' }])
      .text,
    activityFrom([step('command', 'completed'), step('tool_call', 'failed')]),
    activityFrom([step('command', 'in_progress'), step('tool_call', 'completed')]),
  ]).toEqual([
    'Starting up',
    'Thinking about the next action',
    'Waiting for your answer',
    { kind: 'thinking', text: 'Thinking about the next action', settled: true, done: 1, openedAt: null },
    { kind: 'running', text: 'Run the tests', settled: false, done: 1, openedAt: at(3) },
  ]);
});

it('gives cards to the first two links that lead to pages', () => {
  // Addresses that differ in the case of the host or a closing slash count once, and a third page
  // gets no card. Links in code, to a PDF or with another scheme are left out. A bracket stays if
  // it was opened within the address; the 50,000 that were not are cut off, which has to finish
  // within the time a test is given.
  const texts: [text: string, links: string[]][] = [
    [
      'https://a.example/x. and https://A.example/x/ then https://b.example, https://c.example',
      ['https://a.example/x', 'https://b.example'],
    ],
    ['`https://code.example` ```\nhttps://fence.example\n```', []],
    [
      '(see https://a.example/wiki/Cup_(sport)) or https://a.example/a.PDF',
      ['https://a.example/wiki/Cup_(sport)'],
    ],
    ['**https://a.example** 和https://b.example/c，再见', ['https://a.example', 'https://b.example/c']],
    ['javascript:alert(1) <https://a.example/?q=1>!', ['https://a.example/?q=1']],
    [`https://a.example/${')'.repeat(50_000)}`, ['https://a.example/']],
  ];
  expect(texts.map(([text]) => extractLinks(text))).toEqual(texts.map(([, links]) => links));
});

it('makes a card out of a closing message', () => {
  // Lines that begin with a date look like a numbered list to Markdown, which would renumber them.
  // The dots are escaped, and no bullets are taken from them.
  expect(summaryProse('Days:\n17. May: open\n3. June: closed')).toMatchObject({
    lead: 'Days:\n17\\. May: open\n3\\. June: closed',
    bullets: [],
    asWritten: true,
  });
  // Both kinds of list mark give bullets. A line with nothing but a space ends the list, and the
  // lines after it are joined into one paragraph.
  expect(summaryProse('The cart works.\n\n- Prices add up\n1) It keeps\n \nLook at it\non a phone.')).toEqual(
    {
      lead: 'The cart works.',
      bullets: ['Prices add up', 'It keeps'],
      paragraphs: ['Look at it on a phone.'],
    },
  );
  // What has an order of its own is shown in it, once it is shown whole.
  const report =
    'I changed:\n- the cart\n  and its prices\n\n## Try it\n```\nnpm ci\n\nnpm start\n```\n| a |';
  // An indented line continues its bullet, and the heading is dropped. The fenced block keeps its
  // blank line, since a split there would break the fence.
  expect(summaryProse(report)).toEqual({
    lead: 'I changed:',
    bullets: ['the cart and its prices'],
    paragraphs: ['```\nnpm ci\n\nnpm start\n```', '| a |'],
    asWritten: true,
  });
  // Four short bullets are not long yet, a text of 421 characters is.
  expect([
    isLongSummary(summaryProse('- a\n- b\n- c\n- d')),
    isLongSummary(summaryProse('x'.repeat(421))),
  ]).toEqual([false, true]);

  // The newer note equals the result 'All done' except for its white space, and has to be
  // recognised as its source all the same.
  const notes = [
    { id: 'old', text: 'First', at: at(1) },
    { id: 'new', text: 'All \n done', at: at(9) },
  ];
  const artifacts = [{ kind: 'summary', data: { summary: ' ' }, promoted_note: 'Kept' }];
  // The result comes before the artifacts, and these before the notes. A blank summary gives way
  // to the promoted note. A step still at work has no closing message, whatever its result says.
  expect([
    subtaskCompletionSummary({ status: 'working', resultSummary: 'x' }),
    subtaskCompletionSummary({ status: ' Checking ', notes }),
    subtaskCompletionSummary({ status: 'done', resultSummary: 'All done', artifacts, notes }),
    subtaskCompletionSummary({ status: 'done', artifacts, notes }),
    subtaskCompletionSummary({ status: 'done' }),
  ]).toEqual([
    null,
    { text: 'All \n done', sourceNoteId: 'new' },
    { text: 'All done', sourceNoteId: 'new' },
    { text: 'Kept', sourceNoteId: null },
    null,
  ]);
});

it('what is said while the checks are put right replaces no answer, a question does', () => {
  const talk = [
    say('u', 'user', { created_at: at(1) }),
    say('done', 'assistant', { created_at: at(2) }),
    say('ok', 'assistant', { created_at: at(4) }),
  ];
  // The third argument holds the times of failed checks in milliseconds, here minute 3, between
  // the two answers.
  const answer = (messages: typeof talk) =>
    groupIntoTurns(messages, undefined, [Date.parse(at(3))])[0]?.outcome?.id;
  expect(answer(talk)).toBe('done');
  const check = {
    id: 'c',
    type: 'tool_call',
    title: 'Verify the work',
    status: 'failed',
    ref_type: 'verify',
    created_at: at(3),
  };
  // The same rule, read from the steps: a failed check between them keeps the earlier answer, a
  // completed one lets the later stand.
  expect(lastAnswer(talk, [check])?.id).toBe('done');
  expect(lastAnswer(talk, [{ ...check, status: 'completed' }])?.id).toBe('ok');
  // The last check tells how the work stands.
  const steps = [
    { ...check, id: 'first', created_at: at(1) },
    check,
    { ...check, id: 'last', created_at: at(5) },
  ];
  const rows = createThreadLayout()({
    messages: talk,
    steps,
    artifacts: [],
    subtasks: [],
    pendingAsks: [],
    running: false,
    deciding: false,
  });
  const answers = rows.flatMap((row) => (row.kind === 'answer' ? row.steps : []));
  // The checks at minutes 1, 3 and 5 land in the rows in order of time, whichever message they
  // were grouped under.
  expect(answers.map(({ id }) => id)).toEqual(['first', 'c', 'last']);
  const question = '```brimlet-ask\n{"kind":"choice","title":"Which price?"}\n```';
  const asks = say('asks', 'assistant', { created_at: at(5), content: question });
  // A question needs the reader, so it becomes the outcome although it is said after the failed
  // check.
  expect(answer([...talk, asks])).toBe('asks');
});
