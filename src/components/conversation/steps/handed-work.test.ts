/*
 * Checks what is read out of recorded steps: who an agent handed work to, what Brimlet answered,
 * and which business records were changed. The steps are bare literals, and the commands go
 * through the real shell parsing, so quoting, paths and variables in front of a command are
 * covered too.
 */
import { expect, it, test } from 'vitest';
import { businessActionSentence, readBrimletStep, stepBusinessAction } from './brimlet-steps.pure';
import { stepSubagent } from './subagents.pure';

const command = (text: string) => ({ type: 'command', input: { command: text } });

// A name inside a file name or a search is no handover, and neither is asking for a version. Rows
// with null expect no subagent at all.
test.each([
  [
    'CI=1 npx -y @openai/codex exec "Check the page"',
    { agent: 'codex', kind: 'cli', prompt: 'Check the page' },
  ],
  ['tail codex.log && grep -rn claude src', null],
  ['codex --version', null],
  ['codex login && claude -p hello', null],
])('knows who %s hands work to', (text, handed) => {
  const sub = stepSubagent(command(text));
  if (handed) expect(sub).toMatchObject(handed);
  else expect(sub).toBeNull();
});

it('tells what a teammate did from the step’s end, and what it was asked from its beginning', () => {
  // Only the first entry is usable. The other two must be dropped, while actionCount keeps the
  // recorded 75.
  const actions = [{ type: 'command', title: 'Run the tests', status: 'failed' }, { title: 7 }, null];
  const step = {
    type: 'subtask',
    input: { brimlet_subagent: { agent: 'codex', kind: 'role', role: 'tester', prompt: 'Test it' } },
    output: {
      brimlet_subagent: { agent: 'codex', kind: 'role', actions, actionCount: 75, summary: ' Red. ' },
    },
  };
  expect(stepSubagent(step)).toMatchObject({
    kind: 'role',
    role: 'tester',
    prompt: 'Test it',
    actionCount: 75,
    summary: 'Red.',
    actions: [{ title: 'Run the tests', status: 'failed' }],
  });
  expect(stepSubagent({ ...step, input: { brimlet_subagent: { probe: true } }, output: null })).toBeNull();
});

it('reads what Brimlet answered to an agent', () => {
  const checks = (ok: boolean) => ({ ran: true, ok, checks: [{ name: 'build', ok }] });
  // The line before the JSON is there on purpose: the reader cuts from the first brace to the
  // last.
  const answer = (value: object) => `Working…\n${JSON.stringify(value)}\n`;
  // The program stands behind a path inside a quoted script. The subject is the first argument
  // with a space in it before any option, and "create" makes it a receipt.
  const write = `bash -c 'cd shop && /opt/bin/brimlet task create "Sell cakes" --json'`;
  expect(readBrimletStep(write, answer({ ok: true }))).toMatchObject({
    subject: 'Sell cakes',
    receipt: true,
  });
  const refused = answer({ ok: false, error: { message: 'No such task.' } });
  expect(readBrimletStep('brimlet task done X', refused)).toMatchObject({
    ok: false,
    error: 'No such task.',
    receipt: false,
  });
  // The call went through, and what it found is bad.
  const failed = readBrimletStep('brimlet verify --json', answer({ ok: true, data: checks(false) }));
  // The answer itself says ok, so the false comes from the checks, and there is no error text to
  // show.
  expect(failed).toMatchObject({ ok: false, error: null, verify: { passed: 0, total: 1 } });
  // Without a closing brace there is no answer to read, so the outcome stays unknown instead of
  // failed.
  expect(readBrimletStep('brimlet task create X', '{"ok": tr')).toMatchObject({ ok: null, receipt: false });
  expect(readBrimletStep('cat brimlet.json', '{"ok": true}')).toBeNull();
});

// Only the last part of "sales/deals" is named, "list" changes nothing, and behind echo the words
// are mere text.
test.each([
  ['TZ=UTC brimlet business create orders --body {}', 'Created an order'],
  ['brimlet business action blog-posts p1 publish', 'Publish: blog post'],
  ['brimlet business update sales/deals d1', 'Updated a deal'],
  ['brimlet business list products', null],
  ['brimlet business create --help', null],
  ['brimlet business delete customers --help', null],
  ['echo brimlet business create products', null],
])('%s', (text, sentence) => {
  const action = stepBusinessAction({ ...command(text), status: 'completed' });
  expect(action && businessActionSentence(action)).toBe(sentence);
  expect(stepBusinessAction({ ...command(text), status: 'failed' })).toBeNull();
});
