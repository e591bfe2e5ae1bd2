/*
 * Pins down how the steps of a conversation are shown: which reply they hang under, how they fold
 * into groups, what titles and summaries they get, and how questions are paired with answers. The
 * tests hand plain objects to pure functions, so nothing is rendered or loaded. Two builders
 * supply the timed steps, and a default id such as s5 also tells the minute.
 */
import { expect, it } from 'vitest';
import { verifyViewOf } from '@/common/apps/verify-result';
import type { ConversationStep } from '@/common/records/conversation';
import { answerSummary, askHistory } from './ask-history.pure';
import { isFileReadStep, parseReadOutput, soleFileNameOf, stepOutputText } from './step-files.pure';
import { buildDiffLines, displayStepTitle, echoesOutput, readStep } from './step-reading.pure';
import { groupStepsByReply, LIVE, redundantSoleGroup, segmentWorkLog, summarise } from './work-log.pure';

const at = (minute: number) => `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z`;
/**
 * The overrides are spread last and win over the defaults, the id included. Steps built without a
 * minute share the id s0, so give one wherever ids are compared.
 */
const step = (more: Partial<ConversationStep> = {}, minute = 0): ConversationStep => ({
  id: `s${minute}`,
  type: 'tool_call',
  title: 'Read a file',
  status: 'completed',
  created_at: at(minute),
  ...more,
});

it('puts steps under the reply they led to', () => {
  const replies = [
    { id: 'late', role: 'assistant', created_at: at(20) },
    { id: 'early', role: 'assistant', created_at: at(10) },
    { id: 'question', role: 'user', created_at: at(12) },
    { id: 'unanswered', role: 'user', created_at: at(22) },
    { id: 'next', role: 'user', created_at: at(24) },
    { id: 'timeless', role: 'assistant', created_at: '' },
  ];
  // Minute 11 lies after the early reply but before the question at 12, so it still counts as
  // early work, while minute 12 already goes to late. A link to a reply beats the time, as for the
  // step at 30; a link to a user's message does not, so the step at 15 lands under late.
  const steps = [
    step({}, 5),
    step({}, 10),
    step({}, 11),
    step({}, 12),
    step({ message_id: 'early' }, 30),
    step({ message_id: 'question' }, 15),
    step({}, 23),
    step({}, 31),
    step({ id: 'odd', created_at: 'soon' }, 2),
  ];
  const groups = groupStepsByReply(steps, replies);
  // The question at 22 got no reply before the next one at 24, so it keeps the step at 23 itself.
  // LIVE takes the step later than every message and the one whose time cannot be read.
  expect(Object.fromEntries([...groups].map(([id, list]) => [id, list.map((one) => one.id)]))).toEqual({
    early: ['s5', 's10', 's11', 's30'],
    late: ['s12', 's15'],
    unanswered: ['s23'],
    [LIVE]: ['s31', 'odd'],
  });
});

it('leaves the work of a run that was cut off where it was, also once another try has answered', () => {
  const end = { role: 'system', message_type: 'status' };
  const said = [
    { id: 'request', role: 'user', created_at: at(1) },
    { id: 'begun', role: 'assistant', created_at: at(3) },
    { id: 'limit', ...end, created_at: at(5) },
    { id: 'closed', ...end, created_at: at(7) },
    { id: 'answer', role: 'assistant', created_at: at(10) },
  ];
  // The steps at 2, 4 and 6 stay with what was begun at 3. Only the step at 8, after the last
  // closing status at 7, goes to the answer.
  const groups = groupStepsByReply([step({}, 2), step({}, 4), step({}, 6), step({}, 8)], said);
  expect([...groups].map(([id, steps]) => [id, steps.length])).toEqual([
    ['begun', 3],
    ['answer', 1],
  ]);
  // With no reply begun before the cut-off, the question keeps the step instead of the later
  // answer.
  expect([...groupStepsByReply([step({}, 2)], [said[0]!, said[2]!, said[4]!]).keys()]).toEqual(['request']);
  expect([...groupStepsByReply([step({}, 4)], said.slice(2)).keys()], 'read from there on').toEqual([
    'limit',
  ]);
});

it('folds ordinary work and leaves failures and notes standing', () => {
  const edit = { type: 'file_edit' };
  const steps = [
    step({}, 1),
    step({}, 2),
    step({}, 3),
    step({ type: 'command', status: 'failed' }, 4),
    step(edit, 5),
    step(edit, 6),
    step(edit, 9),
  ];
  // reverse() turns the array round in place: the log is handed the newest first and still has to
  // come out in time order, and the slice further down sees the reversed array.
  const log = segmentWorkLog(steps.reverse(), [
    { id: 'n', text: 'Now the tests.', at: at(7) },
    { id: 'lost', text: 'When?', at: 'never' },
  ]);
  // The failure at 4 parts the reads from the edits, and the note at 7 parts the edits at 5 and 6
  // from the one at 9, which then stands as a single step. The note with an unreadable time is
  // dropped.
  expect(log.map((entry) => (entry.kind === 'group' ? entry.label : entry.key))).toEqual([
    'Looked at 3 things',
    's4',
    'Changed 2 files',
    'n',
    's9',
  ]);
  // In the reversed array the last three are the reads at 3, 2 and 1, which make one group.
  const sole = segmentWorkLog(steps.slice(-3));
  expect(redundantSoleGroup(sole, ' looked  at 3 THINGS ')).toBe(sole[0]);
  expect(redundantSoleGroup(log, 'Looked at 3 things')).toBeNull();
});

it('sums work up in words', () => {
  const failed = { type: 'command', status: 'failed' };
  // Each case pairs by position with a text below. Paths are counted once, so a.md, b.md, a.md
  // makes 2 files, while a single step listing three changes makes 3.
  expect([
    summarise([]),
    summarise([
      step({ title: 'Recorded decision: one database' }),
      step({ ref_type: 'agent_created_document' }),
    ]),
    summarise([step(), step({ type: 'mcp_call' }), step(failed), step(failed)]),
    summarise([step({ input: { brimlet_tool: 'mcp__notes__list' } }), step({ type: 'deployment' })]),
    summarise(['a.md', 'b.md', 'a.md'].map((path) => step({ type: 'file_edit', input: { path } }))),
    summarise([
      step({ type: 'file_edit', input: { changes: [{ path: 'a.md' }, { path: 'b.md' }, { path: 'c.md' }] } }),
    ]),
    summarise([step({ type: 'command', status: 'cancelled' })]),
    summarise(
      ['connect', 'execute'].map((action) =>
        step({ type: 'app_action', ref_type: 'connection', input: { action } }),
      ),
    ),
    // Stopped, and then gone on with.
    summarise([
      step({ type: 'command', status: 'cancelled' }),
      step({ type: 'command', status: 'completed' }),
    ]),
  ]).toEqual([
    'No work recorded',
    '2 steps',
    'Used 1 connected tool · looked at 1 thing · ran 2 commands · 2 failures',
    'Used 1 connected tool · published 1 time',
    'Changed 2 files',
    'Changed 3 files',
    'Ran 1 command · stopped',
    'Used 1 connected tool',
    'Ran 2 commands',
  ]);
});

it('calls reading with an editor what it is', () => {
  const title = (command: string) => displayStepTitle({ title: 'Edit text in a file', input: { command } });
  // A command that writes in place keeps the stored title, also where the flag is bundled as in
  // -ni.bak. A shell wrapper such as bash -lc is looked through to the command inside.
  const titles: [command: string, title: string][] = [
    ["sed -n '1,40p' src/a.ts && sed -n 5p 'lib/b.ts'", 'Read project files'],
    ["sed -n '1,40p' src/a.ts", 'Read a.ts'],
    ['bash -lc "sed -n 1,9p docs/plan.md"', 'Read plan.md'],
    ["awk '{print $1}'", 'Read text from a file'],
    ['sed -n 1,9p PLAN.md; brimlet  task show X-1', 'Review project instructions and records'],
    ['sed -n 1,9p .claude/skills/charts/SKILL.md', 'Read the charts skill'],
    ["sed -i 's/a/b/' a.ts", 'Edit text in a file'],
    ["sed -ni.bak 's/a/b/p' a.ts", 'Edit text in a file'],
    ["awk -i inplace '{print}' a.txt", 'Edit text in a file'],
    ['perl -pe 1 a.txt', 'Edit text in a file'],
  ];
  expect(titles.map(([command]) => title(command))).toEqual(titles.map(([, expected]) => expected));
  expect(displayStepTitle({ title: '  ', input: null })).toBe('Worked on something');
});

it('reads what a step changed, printed and proved', () => {
  const edits = [
    { old_string: 'a\nb', new_string: 'c' },
    { old_string: 'x' },
    { old_string: '', new_string: 'd' },
  ];
  // The edit without a new_string is left out whole, while an empty old_string still gives a bare
  // minus line.
  expect(buildDiffLines({ edits })).toEqual(['- a', '- b', '+ c', '- ', '+ d']);
  expect([buildDiffLines({ content: 'a\nb\n' }), buildDiffLines({ path: 'a' })]).toEqual([
    ['+ a', '+ b'],
    null,
  ]);

  const checks = [
    { name: 'build', ok: false, output: ' no such file ' },
    { name: 'lint', ok: true, output: 'fine' },
  ];
  // Colour codes are stripped, but [info] has no escape character before it and must survive. A
  // blank error counts as none.
  const read = readStep({
    input: { cmd: 'npm test', filePath: 'a.ts' },
    output: {
      stdout: '\x1b[32mok\x1b[0m [info]',
      result: 'done',
      brimlet_verify: { ok: false, ran: true, checks },
    },
    error: '  ',
  });
  expect(read).toMatchObject({
    command: 'npm test',
    path: 'a.ts',
    error: null,
    output: 'ok [info]\ndone',
    raw: null,
  });
  expect(read.verify).toMatchObject({ headline: '1 of 2 checks failed: build.', passed: 1 });
  expect(read.verify?.checks.map(({ output }) => output)).toEqual(['no such file', null]);
  expect(verifyViewOf({ checks: [...checks, { name: 'x' }] })).toBeNull();

  const raw = (input: Record<string, unknown>) => readStep({ input, output: { list: [] }, error: null }).raw;
  // A lone query is shown as plain text and mixed input as indented JSON. Null means that the
  // input adds nothing worth showing.
  expect([
    raw({ query: 'cups' }),
    raw({ timeout: 5, a: '' }),
    raw({ decision: { id: 'd', title: 'Named by its title' } }),
    raw({ a: 1, b: 'x' }),
  ]).toEqual(['cups', null, null, '{\n  "a": 1,\n  "b": "x"\n}']);
  expect([echoesOutput('exit 1…', 'exit 1: no file'), echoesOutput('', 'x'), echoesOutput('a', 'b')]).toEqual(
    [true, false, false],
  );
});

it('takes a file out of what a reading tool answered', () => {
  const read = (text: string) => {
    const found = parseReadOutput(text);
    return found && [found.content, found.startLine, found.truncated];
  };
  // Number and arrow go, the unnumbered blank line and the tab after the arrow stay, and the first
  // number becomes the start line.
  expect(read('  12→const a = 1;\n\n  13→\tb();\n')).toEqual(['const a = 1;\n\n\tb();', 12, false]);
  expect(read('<path>a</path>\n<content>\nplain\n</content>')).toEqual(['plain\n', 1, false]);
  expect(read('<content>\n3 | x\n4 | y …')).toEqual(['x\ny …', 3, true]);
  // Feeds have tags of the same name.
  const feed = '<feed>\n<content>new</content>\n</feed>';
  const numbered = feed.split('\n').map((line, index) => `${index + 1}: ${line}`);
  // These content tags belong to the file itself. Taking them for the tool's wrapper would cut the
  // feed down to one word, so it must come back whole, both bare and wrapped.
  expect(read(numbered.join('\n'))).toEqual([feed, 1, false]);
  expect(read(`<path>a</path>\n<content>\n${numbered.join('\n')}\n</content>`)).toEqual([feed, 1, false]);
  expect(['', '<error>gone</error>', 'File written.', '<content></content>'].map(read)).toEqual([
    null,
    null,
    null,
    null,
  ]);
  expect(stepOutputText({ stdout: ' a ', output: '', stderr: 'b', result: 'c' })).toBe('a\nb');
});

it('tells reading from changing, and files of one kind from a mixture', () => {
  const input = (tool: string) => ({ path: 'a.ts', tool });
  const reads = ['Read', 'read_file', 'cat', 'Edit', 'str_replace', 'openapi', ''];
  expect(reads.filter((tool) => isFileReadStep({ type: 'tool_call', input: input(tool) }))).toEqual([
    'Read',
    'read_file',
    'cat',
  ]);
  expect(isFileReadStep({ type: 'file_edit', input: input('Read') })).toBe(false);
  const files = (...paths: string[]) => soleFileNameOf(paths.map((path) => ({ input: { path } })));
  expect([files('a.ts', 'x/b.TS'), files('a.ts', 'b.js'), files()]).toEqual(['a.ts', null, null]);
});

it('finds the answer to a question, and says how sure that is', () => {
  const ask = (id: string) => ({ messageId: 'm', ask: { id, kind: 'question' as const, multiple: false } });
  // The prompt of t3 answers a from t1, because the prompt of t2 is blank. Within t3 a reply names
  // c by message and ask id; b goes without, since no later turn has a prompt.
  const turns = [
    { id: 't1', asks: [ask('a')] },
    { id: 't2', asks: [], prompt: ' ' },
    {
      id: 't3',
      prompt: 'Blue.',
      asks: [ask('b'), ask('c')],
      replies: [{ sourceMessageId: 'm', askId: 'c', text: 'Yes' }],
    },
    { id: 't4', asks: [ask('d')] },
    { id: 't5', asks: [ask('e')] },
  ];
  expect(
    askHistory(turns, ({ ask }) => ask.id === 'e').map((entry) => [
      entry.ask.id,
      entry.live,
      entry.answer,
      entry.answerSource,
    ]),
  ).toEqual([
    ['a', false, 'Blue.', 'context'],
    ['b', false, null, 'unknown'],
    ['c', false, 'Yes', 'recorded'],
    ['d', false, null, 'unknown'],
    ['e', true, null, 'unknown'],
  ]);
  // Collapsing the whitespace leaves 18 characters. The cut keeps 13, and the ellipsis makes 14,
  // so it counts towards the limit.
  expect(answerSummary('one  two\nthree four', 14)).toBe('one two three…');
});
