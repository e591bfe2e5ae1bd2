// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ComponentType, type ReactNode, useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { SchemaBuilder } from '@/src/components/workflow/schema-builder';
import { SwitchNodePanel } from './condition';
import { HttpRequestNodePanel } from './http-request';
import { IntegrationNodePanel } from './integration';
import { MessagesEditor, type PromptMessage, readMessages } from './messages-editor';
import { PostgresNodePanel } from './postgres';

// Only `to` and `subject` are declared here, in that order and with `to` required; the tests of
// the integration panel below compare against it. The list comes from a promise, so those tests
// have to wait for its fields with `findBy…`.
vi.mock('@/src/actions/composio', () => ({
  getAllComposioToolsForToolkit: async () => [
    {
      slug: 'MAIL_SEND',
      name: 'Send',
      parameters: { properties: { to: {}, subject: {} }, required: ['to'] },
    },
  ],
}));
vi.mock('@/src/components/connections/use-accounts-in', () => ({ useAccountsIn: () => ({ accounts: [] }) }));

// `screen` searches the whole document: a panel left over from an earlier test would give two
// matches for one label, and `getBy…` throws on two.
afterEach(cleanup);

/**
 * The value `Held` was last drawn with. It lives outside the component, so it can still be read
 * when the editor inside is gone.
 */
let stored: unknown;

/**
 * Plays the parent that owns the state. The panels are handed their value and a setter, so a
 * change shows in them only because this draws them again with the new value.
 */
function Held<T>({
  first,
  children,
}: {
  first: T;
  children: (value: T, change: (value: T) => void) => ReactNode;
}) {
  const [value, change] = useState(first);
  // Set while drawing, not in the setter: it holds `first` before anything is typed, and
  // afterwards what the children really got.
  stored = value;
  return children(value, change);
}

const sources = { projectId: 'p', workflowId: 'w', nodes: [], edges: [] };

const open = (Panel: ComponentType<NodePanelProps>, first: Record<string, unknown> = {}) =>
  render(
    <Held first={first}>
      {(parameters, onParametersChange) => (
        <Panel
          node={{ id: 'n', type: 't' }}
          parameters={parameters}
          onParametersChange={onParametersChange}
          {...sources}
        />
      )}
    </Held>,
  );

const field = (name: string | RegExp) => screen.getByLabelText<HTMLInputElement>(name);
/**
 * A name given as text has to match in full, so 'Add' doesn't press 'Add Rule' or 'Add Field'.
 */
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));
async function type(name: string | RegExp, text: string) {
  await userEvent.clear(field(name));
  // user-event takes `{` and `[` as the start of a key's name, and a doubled one as the character
  // itself: `{"id": 1}` is sent as `{{"id": 1}`. Empty text is left out, so that `type(name, '')`
  // only clears the field.
  if (text) await userEvent.type(field(name), text.replace(/[{[]/g, '$&$&'));
}

test('headers keep what they hold while their names are typed', async () => {
  open(HttpRequestNodePanel, { headers: { X: 'one' }, other: 1 });
  await press('Add');
  // The value comes before the name on purpose: a row without a name isn't among the stored
  // headers, yet has to keep 'two' until it gets one.
  await type('Value of header 2', 'two');
  // After its first letter this row is a second `X`, and of two with one name the later counts.
  // The 'one' of the first row must be there again as soon as the name goes on to `X-`.
  await type('Key of header 2', 'X-Token');
  await type('Timeout (ms)', '1500');
  expect(stored).toEqual({ headers: { X: 'one', 'X-Token': 'two' }, other: 1, timeout: 1500 });
  await type('Timeout (ms)', '');
  await press('Delete header 1');
  expect(stored).toEqual({ headers: { 'X-Token': 'two' }, other: 1 });
});

test('JSON is stored as its value, and as text where it holds references', async () => {
  open(PostgresNodePanel, { data: { kept: true } });
  await type('Where Conditions', '{ "id": 1 }');
  // The blanks are those that were typed. A field filled from the stored value would show
  // `{"id":1}`.
  expect(field('Where Conditions').value).toBe('{ "id": 1 }');
  expect(stored).toEqual({ where: { id: 1 }, data: { kept: true } });
  // A number would be rounded, and choose another row.
  await type('Where Conditions', '{"id": 1234567890123456789}');
  expect(stored).toMatchObject({ where: { id: '1234567890123456789' } });
  // The braces of the reference make this invalid JSON, so the whole text is stored as it stands.
  await type('Where Conditions', '{"id": {{$input.body.id}}}');
  // 0 is a limit like others and must not be taken for an empty field. No operation is chosen,
  // which counts as SELECT, so the limit is shown while `data` has no field and must still be
  // kept.
  await type('Limit', '0');
  expect(stored).toEqual({ where: '{"id": {{$input.body.id}}}', limit: 0, data: { kept: true } });
});

test('each rule leads to a way of its own', async () => {
  open(SwitchNodePanel);
  // The first two rules get output_0 and output_1, and the deletion leaves output_1. The next
  // number tried is the count of rules, 1, which is taken, so the new rule gets output_2. Counting
  // alone would give two rules the same output.
  for (const name of ['Add first rule', 'Add Rule', 'Delete Rules 1', 'Add Rule']) await press(name);
  // Without a name it would lead nowhere, and its connection would be lost.
  await userEvent.clear(screen.getAllByLabelText('Output name')[0]!);
  // Leaving the emptied field is what settles its name: the rule still has output_1 afterwards.
  await userEvent.tab();
  const rule = { field: '', operator: 'equals', value: '' };
  expect(stored).toEqual({
    rules: [
      { ...rule, output: 'output_1' },
      { ...rule, output: 'output_2' },
    ],
  });
});

test('messages are stored when they are confirmed, and one given up is as it was', async () => {
  const brief = { role: 'system', content: 'Be brief' };
  render(
    <Held first={[brief]}>
      {(messages, change) => <MessagesEditor messages={messages} onCommit={change} {...sources} />}
    </Held>,
  );
  await press('Add');
  await type('Content', 'Hello');
  // The new message is only a draft so far, so the stored list is the one from the start.
  expect(stored).toEqual([brief]);
  await press('Confirm');
  expect(stored).toEqual([brief, { role: 'user', content: 'Hello' }]);
  // A stored message is opened by a button that has its content in its name.
  await userEvent.click(screen.getByRole('button', { name: /Be brief/ }));
  await type('Content', 'Never mind');
  await press('Cancel');
  await press('Delete message 2');
  expect(stored).toEqual([brief]);
});

test('messages that others left unfinished can be edited', () => {
  // One entry that is no record, one without content, one without a role and with a number as
  // content. A missing role becomes 'user', missing content an empty text, 5 becomes '5', and a
  // name is kept.
  const read = readMessages([null, { role: 'system' }, { content: 5, name: 'Ann' }]);
  expect(read).toEqual([
    { role: 'user', content: '' },
    { role: 'system', content: '' },
    { role: 'user', content: '5', name: 'Ann' },
  ]);
});

test('a message that is being written is stored when its panel is closed', async () => {
  // Only the editor goes when `shown` is false. `Held` stays mounted, so what the editor hands
  // over while it closes still reaches the state and `stored`.
  const panel = (shown: boolean) => (
    <Held first={[] as PromptMessage[]}>
      {(messages, change) =>
        shown ? <MessagesEditor messages={messages} onCommit={change} {...sources} /> : null
      }
    </Held>
  );
  const { rerender } = render(panel(true));
  await press('Add');
  await type('Content', 'Hello');
  // Another one that is begun and given up takes nothing of it back.
  await press('Add');
  await press('Cancel');
  rerender(panel(false));
  expect(stored).toEqual([{ role: 'user', content: 'Hello' }]);
});

test('a field of a request can be named anew, and keeps what was written by hand', async () => {
  const buyer = { type: 'object', properties: { name: { type: 'string' } } };
  render(
    <Held first={JSON.stringify({ buyer })}>
      {(schema, change) => <SchemaBuilder value={schema} onChange={change} />}
    </Held>,
  );
  // The name is cleared and then typed letter by letter, so the field is renamed many times on the
  // way, and its nested `properties` have to survive each step.
  await type('Field Name', 'customer');
  await press('Add Field');
  const schema = JSON.parse(String(stored));
  expect(schema).toMatchObject({ customer: buyer, field_2: { type: 'string', required: false } });
  // `toMatchObject` doesn't look at the order of keys, so the renamed field's place before the new
  // one is checked on its own.
  expect(Object.keys(schema)).toEqual(['customer', 'field_2']);
});

test('what an action takes stays in its place, whatever is filled in first', async () => {
  // `note` isn't among the parameters of the action, but it is stored, so it gets a field too,
  // after the declared ones.
  open(IntegrationNodePanel, { action: 'MAIL_SEND', note: 'mine' });
  const shown = () =>
    screen.getAllByPlaceholderText(/^Enter/).map((each) => each.getAttribute('placeholder'));
  await screen.findByLabelText('Subject');
  await type('Subject', 'Hello');
  // `subject` was stored before `to` had any value. Fields drawn in the order of the stored keys
  // would have moved.
  expect(shown()).toEqual(['Enter to', 'Enter subject', 'Enter note']);
});

test('a letter keeps its paragraphs, and an address gets none', async () => {
  open(IntegrationNodePanel, { action: 'MAIL_SEND', to: '', body: 'Dear Ada,\n\nit is ready' });
  await userEvent.click(await screen.findByLabelText('To *'));
  // The line break at the end of the pasted address must not be stored.
  await userEvent.paste('ada@shop.test\n');
  // Typed without the helper, which would clear the letter first and double the brace of
  // `{Enter}`, here meant as the key.
  await userEvent.type(field('Body'), '.{Enter}Bye');
  expect(stored).toMatchObject({ to: 'ada@shop.test', body: 'Dear Ada,\n\nit is ready.\nBye' });
});
