/*
 * Exercises the voice assistant's helpers from spoken words to shown results. Pure functions are
 * given sentences and must return an exact answer, verdict or text. The tools run against a
 * hand-made host and a fresh session, so what they would do shows up as calls on mocks and as the
 * text they return to the speaker. The feed for the bar is driven by successive snapshots of a
 * task, and what it emits is collected. State lives in the session, the feed and the shared
 * `startTask` mock, so the order of calls inside a test matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';
import { createHudFeed, hudArtifactKind } from './hud-feed';
import { ELEVENLABS_SUPPORTED_LANGUAGES } from './languages';
import { describeAiRequest, describeArtifacts, spokenResponse } from './spoken.pure';
import { verdictOf } from './spoken-answer.pure';
import type { VoiceHost } from './tool-host';
import { cleanAgentLine, inOrder, repeatFilter } from './transcript.pure';
import { buildVoiceTaskPayload, type VoiceContextItem } from './voice-context';
import { buildVoiceTools, newVoiceSession } from './voice-tools';

/**
 * An unchecked cast that lets a test give just the fields its case needs; code that reads another
 * field gets undefined.
 */
const record = <T>(fields: object) => fields as T;

test('the agent’s stage directions, tool calls and echoes stay out of the transcript', () => {
  // Brackets alone don't decide: the capitalised mood and the call with quotes and braces inside
  // go, also their surplus spaces, while `[sic]` stays.
  expect(cleanAgentLine('[Happy] Hi [call open_url({"a":"b"})] there [sic]')).toBe('Hi there [sic]');
  expect(cleanAgentLine('[calm] ')).toBe('');
  const isRepeat = repeatFilter();
  // The window is ten seconds, end excluded, and a repeat doesn't extend it: counted from the echo
  // at 9,999 the third "Hello" would be 1 ms old and still a repeat, but counted from 0 it is
  // 10,000 ms old and passes.
  expect([0, 9_999, 10_000].map((at) => isRepeat('Hello', at))).toEqual([false, true, false]);
});

test('tasks stand where they were started', () => {
  const line = (timestamp: number) => record<never>({ id: `line ${timestamp}`, timestamp });
  const task = (at: number) => ({ task: { created_at: new Date(at).toISOString() } });
  // Lines come oldest first and tasks newest first, so merging without sorting the tasks would
  // fail here.
  const order = inOrder([line(10), line(30)], [task(40), task(20), task(10)]);
  expect(
    order.map((item) => ('line' in item ? item.line.timestamp : Date.parse(item.made.task.created_at))),
  ).toEqual([10, 10, 20, 30, 40]);
  // The times alone can't tell the two entries at 10 apart; this pins that a task goes before a
  // line of the same moment.
  expect('made' in order[0]!).toBe(true);
});

/**
 * "Dark red" contains "Red", so "dark red" must reach c3 and not stop at c0. Spoken numbers count
 * from one while the ids count from zero: "option 2" is Blue, c1.
 */
const COLOURS = ['Red', 'Blue', 'Green', 'Dark red'].map((label, index) => ({ id: `c${index}`, label }));
// Words that don't clearly pick one option come back unchanged as the selection, so a refusal such
// as "anything but red" isn't turned into c0. An approval keeps the words as its message either
// way, and a yes with a condition counts as not approved.
test.each([
  ['choice', 'dark red', { selected: ['c3'] }],
  ['choice', 'please don’t take red', { selected: ['please don’t take red'] }],
  ['approval', 'Yes, go ahead', { approved: true, message: 'Yes, go ahead' }],
  ['approval', 'yes, but not the last one', { approved: false, message: 'yes, but not the last one' }],
  ['confirmation', 'Okay, wait', { confirmed: false }],
  ['confirmation', 'Ja, bitte!', { confirmed: true }],
  ['confirmation', 'Ja, aber nicht heute', { confirmed: false }],
  ['choice', 'option 2', { selected: ['c1'] }],
  ['choice', 'the second one, please', { selected: ['c1'] }],
  ['choice', 'option two', { selected: ['c1'] }],
  ['choice', 'just a second', { selected: ['just a second'] }],
  ['choice', 'not 2, the green one', { selected: ['not 2, the green one'] }],
  ['choice', 'I want you to take anything but red', { selected: ['I want you to take anything but red'] }],
  ['choice', 'I’d like the red one, please', { selected: ['c0'] }],
  ['choice', 'the one of green, please', { selected: ['c2'] }],
  ['choice', '7', { selected: ['7'] }],
  ['input', ' Friday ', { value: 'Friday' }],
])('%s answered with "%s"', (type, words, response) => {
  // All types get the same options, so the approval, confirmation and input rows also show that
  // options don't disturb them.
  expect(spokenResponse({ type, title: '', message: '', options: COLOURS }, words)).toEqual(response);
});

// Short labels hide inside other words: "don’t" has "on" in it, and "C++" begins with "C". A match
// has to be a whole label, yet Chinese has no spaces to mark one, so 红色 must be found inside
// 我要红色的.
test.each([
  ['please don’t', 'please don’t'],
  ["I don't know", "I don't know"],
  ['No, off', 'No, off'],
  ['turn it on', 'On'],
  ["I'll turn it on", "I'll turn it on"],
  ['Can you turn it on?', 'Can you turn it on?'],
  ["I'd go with off, thanks", 'Off'],
  ['我要红色的', '红色'],
  ['C++', 'C++'],
])('of words that others have in them, “%s” chooses %s', (words, selected) => {
  // Plain strings instead of id and label pairs; the selection is then the option's own text, in
  // its own spelling, so "turn it on" gives "On".
  const options = ['On', 'Off', '红色', 'C', 'C++'];
  const asked = { type: 'choice', title: '', message: '', options };
  expect(spokenResponse(asked, words)).toEqual({ selected: [selected] });
});

// Three outcomes: yes, no, and null for whatever isn't plainly one of them. "Yes, no problem" is a
// yes despite its "no", while "Yes and no", a question or an added condition gives null.
test.each([
  [
    'yes',
    [
      'Alright',
      'I approve',
      'Um, yes',
      'Yes, no problem',
      'Yes, go ahead, thank you',
      'Please do',
      'Oui, merci',
    ],
  ],
  ['no', ['Of course not', 'No way', 'Please don’t', 'No, don’t do it', 'Not now, thanks', 'Nein, danke']],
  // Whoever declines or does it alone often has the words of a yes.
  [
    null,
    [
      'I’ll do it, thanks',
      'Okay, I’ll do it',
      'I’d like to do that',
      'All good, thanks',
      'It’s okay, thank you',
      'I’m good, thanks',
      'Ja, mach ich',
      'Sí, lo hago yo',
      'Okay, let me think about it',
      'Yes?',
      'Yes if Anna agrees',
      'Yes and no',
      'Okay, I refuse',
      'I’m not sure',
      'Do you agree',
      'Don’t stop',
      'Cancel it',
      'Yes, cancel it and keep the others',
    ],
  ],
])('a %s is a sentence that says nothing else', (meaning, answers) => {
  // Comparing the sentence together with its verdict makes a failure print which sentence was
  // misjudged.
  for (const answer of answers) expect([answer, verdictOf(answer)]).toEqual([answer, meaning]);
});

test('what is told aloud stays short', () => {
  // The message is one character over the limit of 200, so the cut and its three dots show. None
  // of the six options appears in the expected sentence.
  const options = Array.from({ length: 6 }, (_, index) => ({ id: String(index), label: 'x' }));
  const asked = { type: 'choice', title: 'Colour', message: 'y'.repeat(201), options };
  expect(describeAiRequest(asked)).toBe(`The agent needs your decision. Colour. ${'y'.repeat(200)}...`);
  // Three names are read out and the rest is counted: 4 files leave "1 more".
  expect(describeArtifacts(['a', 'b', 'c', 'd'].map((name) => ({ name })))).toBe(
    'The task produced 4 files including a, b, c, and 1 more.',
  );
});

/**
 * The label holds angle brackets and the address holds quotes, the characters that could close a
 * tag or an attribute in the prompt.
 */
const tab: VoiceContextItem = {
  id: 'tab-0',
  type: 'browser_tab',
  label: 'A <b>',
  value: 'A | https://a.de',
  description: '',
  url: 'https://a.de/?q="x"',
};

test('a task names what it is about, and nothing in a title can end its element', () => {
  const mail = { id: 'conn-0', type: 'connection', label: 'Mail', value: 'gmail', description: '' } as const;
  const { task, metadata } = buildVoiceTaskPayload('Read it', [tab, mail]);
  // The tab becomes an element with its label and address escaped, ahead of the spoken task. The
  // connection adds no element here; it is found in the metadata alone.
  expect(task).toBe(
    '<system_context>\n  <browser_tab label="A &lt;b&gt;" url="https://a.de/?q=&quot;x&quot;">A | https://a.de</browser_tab>\n</system_context>\nRead it',
  );
  // Tags keep the raw label, because escaping belongs to the prompt text. An array in
  // `toMatchObject` must match in length, so these are exactly two tags, in the order given.
  expect(metadata).toMatchObject({
    source: 'voice_agent',
    context_tags: [{ label: 'A <b>' }, { value: 'gmail' }],
  });
});

/**
 * Shared by the tests below, so a test can replace its behaviour and the next one starts from the
 * default again.
 */
const startTask = vi.fn<VoiceHost['startTask']>();
let count = 0;
beforeEach(() => {
  // `mockReset` drops recorded calls and any earlier rejection before the default is put back.
  // `onCreated` runs before the promise resolves, as with a host that reports the task early.
  startTask.mockReset().mockImplementation(async (request, onCreated) => {
    const task = record<AiAgentTask>({ id: `t${++count}`, task: request.prompt, status: 'pending' });
    onCreated(task);
    return task;
  });
});

test('tasks of one talk follow on each other until another subject begins; one is created at a time', async () => {
  // The counter runs on across tests; the ids t1 to t7 expected below need it to start at zero.
  count = 0;
  const session = newVoiceSession({ onTask: () => {}, note: () => {} });
  session.context.set(tab.id, tab);
  // Reassigned later on purpose: the tools get a function that returns the host, so a change of
  // project or directory counts from the next call.
  let host = record<VoiceHost>({ projectId: 'p', model: 'local:codex', startTask });
  const { create_task } = buildVoiceTools(() => host, session);
  const create = (more: object = {}) => create_task!({ task_description: 'Do it', ...more });

  // Both calls begin before either has finished, so the second is turned away without reaching
  // `startTask`. The unknown id tab-9 doesn't make the first one fail.
  const [first, second] = await Promise.all([create({ context_ids: 'tab-9' }), create()]);
  expect(first).toContain('Primary task created successfully with ID: t1.');
  expect(second).toBe('A task is already being created. Wait for it to start, then try again.');
  // Ids arrive as one comma-separated string; tab-9 is skipped and tab-0 still gets into the
  // prompt.
  expect(await create({ context_ids: 'tab-9, tab-0' })).toContain('follow-up to the primary task t1');
  // Starts t3 without a primary task, and the plain call after it follows t3 instead of t1.
  await create({ start_new_task: true });
  await create();
  // Another project breaks the chain, as does another directory two lines on: t5 and t6 have no
  // primary task, and t7 follows t6.
  host = { ...host, projectId: 'other' };
  await create();
  host = { ...host, directory: '/shop' };
  await create({ context_ids: 'tab-0' });
  await create();
  // A prompt starting with "<" carries a context item. Seven rows for eight calls, since the
  // refused one never got this far.
  expect(
    startTask.mock.calls.map(([request]) => [request.prompt.at(0), request.primaryTaskId, request.directory]),
  ).toEqual([
    ['[', undefined, undefined],
    ['<', 't1', undefined],
    ['[', undefined, undefined],
    ['[', 't3', undefined],
    ['[', undefined, undefined],
    ['<', undefined, '/shop'],
    ['[', 't6', '/shop'],
  ]);
  // A failed start comes back as text the assistant can say, not as an exception.
  startTask.mockRejectedValue(new Error('No credit left.'));
  expect(await create()).toBe('Failed to create task: No credit left.');
});

test('who names no task means the newest one, also before the page shows it', async () => {
  const stopTask = vi.fn(async () => {});
  // The host goes on showing this task for the whole test, even after a newer one is created; that
  // is the gap under test.
  const shown = record<AiAgentTask>({ id: 'old', task: 'Sort', status: 'in_progress' });
  // Names each task after its id and calls it pending, which makes a status read from here
  // distinguishable from the one the host shows.
  const readTask = async (id: string) => ({
    task: record<AiAgentTask>({ id, task: id, status: 'pending' }),
    steps: [],
  });
  const given = { projectId: 'p', model: 'local:codex', startTask, stopTask, readTask };
  const host = record<VoiceHost>({ ...given, task: shown, steps: [] });
  const session = newVoiceSession({ onTask: () => {}, note: () => {} });
  const { create_task, cancel_task, get_task_status } = buildVoiceTools(() => host, session);
  // The session has created nothing yet, so the task on the page is the one meant.
  await cancel_task!({});
  await create_task!({ task_description: 'Do it' });
  await cancel_task!({});
  // Taken from the session because the id depends on how many tasks earlier tests created.
  const [newest] = session.taskIds;
  expect(stopTask.mock.calls).toEqual([['old'], [newest]]);
  expect(await get_task_status!({})).toBe(`Task "${newest}" is waiting to start.`);
  // "Sort" and "in progress" come from the host's own task; `readTask` would have said "old" and
  // pending.
  expect(await get_task_status!({ task_id: 'old' })).toContain('Task "Sort" is in progress');
});

test('a yes in words doesn’t stand for an app that nobody made', async () => {
  const respond = vi.fn(async () => ({ ok: true }) as const);
  const asked = record<AiRequest>({ id: 'a', type: 'create_app', title: 'A page for the shop' });
  const host = record<VoiceHost>({ readRequests: async () => [asked], respond });
  const { respond_to_ai_request: answer } = buildVoiceTools(
    () => host,
    newVoiceSession({ onTask: () => {}, note: () => {} }),
  );
  // Agreeing isn't enough for `create_app`: the reply points to the button and nothing is sent.
  expect(await answer!({ response_text: 'Yes' })).toContain('press "Add the app"');
  expect(respond).not.toHaveBeenCalled();
  // Declining needs no app to exist, so it goes through by voice.
  await answer!({ response_text: 'No, thanks' });
  expect(respond).toHaveBeenCalledOnce();
});

test('of several questions, one is only answered by its name', async () => {
  const respond = vi.fn(async () => ({ ok: true }) as const);
  const asked = ['Send the letter?', 'Delete it?'].map((title, index) =>
    record<AiRequest>({ id: `r${index}`, type: 'confirmation', title, message: '' }),
  );
  const host = record<VoiceHost>({ readRequests: async () => asked, respond });
  const session = newVoiceSession({ onTask: () => {}, note: () => {} });
  const { respond_to_ai_request: answer } = buildVoiceTools(() => host, session);
  // With two requests open, a bare yes could confirm the wrong one. The reply lists the questions
  // with their ids so the next call can name one.
  expect(await answer!({ response_text: 'Yes' })).toContain('Delete it? Its request_id is r1.');
  expect(respond).not.toHaveBeenCalled();
  await answer!({ response_text: 'Yes', request_id: 'r1' });
  // Exactly once, with r1: the earlier, ambiguous yes left nothing behind that is sent later.
  expect(respond).toHaveBeenCalledExactlyOnceWith('r1', { confirmed: true });
});

test('what can’t be read is told, beside what can, and asked for again', async () => {
  const listBrowserTabs = vi.fn(async () => [{ title: 'Bread', url: 'https://bread.example', browser: 'X' }]);
  // Applies to the first call alone; later calls fall back to the list with one tab.
  listBrowserTabs.mockRejectedValueOnce(new Error('No browser answered.'));
  vi.stubGlobal('window', { desktopApi: { listBrowserTabs, listExecutables: async () => [] } });
  const host = record<VoiceHost>({ projectId: '' });
  const session = newVoiceSession({ onTask: () => {}, note: () => {} });
  const context = buildVoiceTools(() => host, session).get_available_context!;
  // Without a category the failure is told, and the empty list of apps isn't mentioned. Asked for
  // by name, as in the next line, the empty list gets an answer.
  expect(await context({})).toBe('Couldn’t read tabs: No browser answered.');
  expect(await context({ category: 'apps' })).toBe('No apps found.');
  // The earlier failure wasn't remembered as an empty list: the tabs are read anew and the first
  // gets the id tab-0.
  expect(await context({ category: 'tabs' })).toContain('tab-0: Bread');
  vi.unstubAllGlobals();
});

test('the bar hears of each change once, and of no task that was over before', () => {
  const shown: VoiceHudContent[] = [];
  const feed = createHudFeed((content) => shown.push(content));
  // Empties the array in place while reading it, so each call yields just what came since the last
  // one. The feed's callback pushes into this same array, so it must not be replaced.
  const news = () =>
    shown
      .splice(0)
      .map((content) => ('status' in content ? `${content.type} ${content.status}` : content.type));
  const task = (id: string, status: string) => record<AiAgentTask>({ id, status, task: 'Sort' });
  const step = (status: string, more = {}) => record<TaskStep>({ id: 's', name: 'Look', status, ...more });

  // A task already completed when first seen is old news and stays silent.
  feed.onSteps(task('old', 'completed'), [step('completed')]);
  expect(news()).toEqual([]);
  feed.onSteps(task('new', 'in_progress'), [step('in_progress')]);
  // The same snapshot again adds nothing, as after a refetch without changes.
  feed.onSteps(task('new', 'in_progress'), [step('in_progress')]);
  expect(news()).toEqual(['task_progress in_progress']);
  const metadata = { screenshotUrl: 'a.png', recordingUrl: 'a.mp4' };
  const failed = step('failed', { errors: { code: 1 }, metadata });
  feed.onSteps(task('new', 'in_progress'), [failed]);
  // Read by index before `news` clears the array: progress and step result come first, the message
  // third. An error that is an object is written out as JSON.
  expect(shown[2]).toMatchObject({ text: 'Step failed: Look — {"code":1}' });
  // One failed step gives its result, a message, and an artifact each for the screenshot and the
  // recording.
  expect(news()).toEqual([
    'task_progress in_progress',
    'step_result failed',
    'message',
    'artifact',
    'artifact',
  ]);
  // The step is unchanged in both rounds, so the new status of the task is all that is told.
  for (const status of ['failed', 'cancelled']) {
    feed.onSteps(task('new', status), [failed]);
    expect(news()).toEqual([`task_progress ${status}`]);
  }
  feed.onSteps(task('new', 'completed'), [step('in_progress')]);
  // Checks the fields directly, as the last `news` left the array empty. The step counts as 1 of 1
  // although it is still in progress.
  expect(shown).toMatchObject([{ status: 'completed', currentStep: 1, totalSteps: 1 }]);
});

// The extension decides first, in any case of letters, even over a type of "code". Without one the
// MIME type is used, and "file" is what remains.
test.each([
  [{ name: 'report.CSV' }, 'csv'],
  [{ name: 'data.json', type: 'code' }, 'json'],
  [{ name: 'page.html', type: 'code' }, 'html'],
  [{ name: 'x', mime_type: 'IMAGE/png' }, 'image'],
  [{ name: 'notes' }, 'file'],
])('%j is shown as %s', (artifact, kind) => expect(hudArtifactKind(artifact)).toBe(kind));

test('every language has its code, name and flag', () => {
  // The exact length makes a dropped or doubled entry fail; adding a language means raising it.
  expect(ELEVENLABS_SUPPORTED_LANGUAGES).toHaveLength(72);
  // Two flags built differently: Wales is a black flag followed by invisible tag characters,
  // easily lost when edited, and Brazil is a pair of regional letters.
  const shown = ELEVENLABS_SUPPORTED_LANGUAGES.filter(({ code }) => ['cy', 'pt-br'].includes(code));
  expect(shown).toEqual([
    { code: 'cy', label: 'Welsh', flag: '🏴󠁧󠁢󠁷󠁬󠁳󠁿' },
    { code: 'pt-br', label: 'Brazilian Portuguese', flag: '🇧🇷' },
  ]);
});
