// @vitest-environment jsdom
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { completeWaitpoint, submitGenUIAction } from '@/src/actions/genui';
import { GenUIRenderer } from './genui-renderer';
import { GENUI_REGISTRY } from './registry';

// Vitest lifts this call above the imports, so the cards load these two stubs instead of the real
// actions. A bare vi.fn() returns undefined, so a test has to say what an action answers before a
// card calls it.
vi.mock('@/src/actions/genui', () => ({ submitGenUIAction: vi.fn(), completeWaitpoint: vi.fn() }));
// There are no workers here.
vi.mock('./pattern-check', () => ({
  // Runs the pattern on this thread but still hands back a promise, so a caller has to wait for
  // the result.
  testPattern: async (pattern: string, text: string) => new RegExp(pattern).test(text),
}));
const submit = vi.mocked(submitGenUIAction);

/**
 * Grows with each step, so no two steps made here share an id, even when one test shows the same
 * data twice.
 */
let count = 0;
/**
 * Builds an open step. The spreads come last on purpose: `data` may replace the title 'Card', and
 * `more` may add to or replace metadata, such as a genui_state that makes the card start out
 * answered.
 */
const stepWith = (type: string, data: object, more: object = {}) => ({
  id: `step-${++count}`,
  status: 'in_progress',
  metadata: {
    genui_type: type,
    genui_data: { title: 'Card', ...data },
    waitpoint_token_url: 'https://wait.example',
    waitpoint_public_access_token: 'token',
    ...more,
  },
});
/**
 * Waits for the button, since a card or its next state may show up later than the call. A string
 * has to match the whole accessible name, a RegExp only a part of it.
 */
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }));
/** What the last answer said: its kind and its data. */
const sent = () => submit.mock.lastCall!.slice(2, 4);

// Drops the calls and the queued one-time results of the test before. Without this, `sent` could
// read an older answer, and the check that nothing was submitted would fail.
beforeEach(() => {
  submit.mockReset();
  // The answer stays on its way: the card shows it at once.
  submit.mockReturnValue(new Promise(() => {}));
});
// Takes the rendered cards out of the document. `screen` searches all of it, so a card left behind
// would make queries ambiguous.
afterEach(cleanup);

const show = (type: string, data: object, more?: object) =>
  render(<GenUIRenderer taskId="task" step={stepWith(type, data, more)} />);

// Each row is spread into the arguments, so `values` holds five values in the first run and four
// in the second.
test.each([
  ['a word', 'text', 7, null, ['x', null, 3]],
  [{ a: { b: 1 } }, [[]], [{ id: {}, cells: null, type: 'table', headers: 'x', rows: [null] }], true],
] as unknown[][])('data of any shape shows as far as it can be read', async (...values) => {
  const keys =
    'title description sections choices commands requirements fields items features stages operations instructions actions overall_status selection_mode save_location validation footer';
  for (const type of Object.keys(GENUI_REGISTRY)) {
    // Rotates the values over the keys until each key has held each value. With five values and a
    // shift of 2, title gets 7, description null, sections the array, and choices starts over with
    // 'a word'.
    for (const shift of values.keys()) {
      const data = keys.split(' ').map((key, index) => [key, values[(index + shift) % values.length]]);
      const { container, unmount } = show(type, Object.fromEntries(data));
      // Looks for the heading by element and not by its text, because the title is one of the keys
      // that get odd values. A card that throws while it renders never gets there.
      await waitFor(() => expect(container.querySelector('section h2')).toBeTruthy());
      unmount();
    }
  }
});

test('markup, scripts and odd addresses of an agent are only text', async () => {
  // Only the last address may become a link or a picture. The others are a script, a local file
  // and a path on the app's own host.
  const links = ['javascript:alert(1)', 'file:///etc/passwd', '/auth/v1/logout', 'https://a.example/'];
  const { container } = show('display', {
    title: '<img src=x onerror=alert(1)>',
    sections: [
      { type: 'text', content: '**<b>bold</b>** and `*code*`' },
      { type: 'link_list', links: links.map((url) => ({ url, label: url })) },
      ...[...links, 'data:text/html,x'].map((url) => ({ type: 'image', url, alt: url })),
    ],
  });
  // The query matches text content, so finding the tag this way proves that it was not turned into
  // an element.
  await screen.findByText('<img src=x onerror=alert(1)>');
  expect(container.querySelector('strong')?.textContent).toBe('<b>bold</b>');
  expect([...container.querySelectorAll('a')].map(({ href }) => href)).toEqual(['https://a.example/']);
  // No picture is there before somebody asks for it, not even the one with a good address. The
  // button names the host it would be loaded from.
  expect(container.querySelector('img')).toBeNull();
  await press('Show the picture from a.example');
  expect([...container.querySelectorAll('img')].map(({ src }) => src)).toEqual(['https://a.example/']);
});

test('several are chosen up to the limit, in the order of choosing', async () => {
  const choices = ['A', 'B', 'C'].map((id) => ({ id, label: id }));
  show('choice', { choices, max_selections: 2, allow_custom: true });
  const box = (name: string) => screen.findByRole<HTMLInputElement>('checkbox', { name });
  // With a limit of 2, the click on C finds A and B already picked and changes nothing.
  for (const name of ['A', 'B', 'C']) await userEvent.click(await box(name));
  expect((await box('C')).checked).toBe(false);
  await screen.findByText('2/2 selected');
  // Taking A away leaves B and makes room, so C is added behind it. That gives the order B, C
  // expected below.
  await userEvent.click(await box('A'));
  await userEvent.click(await box('C'));
  await userEvent.type(screen.getByPlaceholderText('Other...'), 'D');
  await press('Confirm Selection');
  // The text typed under "Other..." travels beside the ids and takes up none of the two places.
  expect(sent()).toEqual(['select', { selected_ids: ['B', 'C'], custom_value: 'D' }]);
  // An answered card lists only what was picked.
  expect(screen.queryByText('A')).toBeNull();
  await screen.findByText('Selected');
});

test('commands run as they were given, or as all of them were changed', async () => {
  const data = { commands: [{ command: 'npm ci' }, { command: 'npm test' }], allow_edit: true };
  const { unmount } = show('command', data);
  await press('Run');
  // Untouched commands are not repeated in the answer; an empty object means that they run as
  // given.
  expect(sent()).toEqual(['execute', {}]);
  // The first card has to go before the second is shown, or there would be two Run buttons.
  unmount();
  show('command', data);
  await userEvent.type(await screen.findByRole('textbox', { name: 'Command 2' }), ' -- a');
  await press('Run');
  // Only the second command was edited, yet both are sent, because the list is matched to the
  // commands by position.
  expect(sent()).toEqual(['execute', { modified_commands: ['npm ci', 'npm test -- a'] }]);
  await screen.findByText('npm test -- a');
});

test('an answer holds all that the agent wrote while the card was open', async () => {
  // One step serves both renders. The second call of `card` changes only genui_data, as when an
  // agent goes on writing, and the id stays the same.
  const step = stepWith('command', { commands: [{ command: 'npm ci' }], allow_edit: true });
  const card = (genui_data: object) => (
    <GenUIRenderer taskId="task" step={{ ...step, metadata: { ...step.metadata, genui_data } }} />
  );
  const { rerender } = render(card(step.metadata.genui_data));
  await userEvent.type(await screen.findByRole('textbox'), ' -q');
  rerender(card({ commands: [{ command: 'npm ci' }, { command: 'npm test' }], allow_edit: true }));
  await press('Run');
  // The edit stays with the first command, and the one that arrived later is included as the agent
  // wrote it.
  expect(sent()).toEqual(['execute', { modified_commands: ['npm ci -q', 'npm test'] }]);
});

test('file operations are allowed in whole or in part, and the allowed ones stay', async () => {
  const operations = ['1', '2', '3'].map((id) => ({
    id,
    path: `file-${id}`,
    action: 'create',
    selectable: true,
  }));
  // `with` copies the array, so only the second operation starts unselected. The other two say
  // nothing about `selected` and count as selected, hence "Apply 2 operations".
  const data = { operations: operations.with(1, { ...operations[1]!, selected: false } as never) };
  const { unmount } = show('file_changes', data);
  await screen.findByRole('button', { name: 'Apply 2 operations' });
  await userEvent.click(screen.getByRole('checkbox', { name: 'file-1' }));
  await press('Apply 1 operation');
  // A partial approval names the ids that are left: 1 was just unticked and 2 was never on.
  expect(sent()).toEqual(['approve', { selected_operation_ids: ['3'] }]);
  expect(screen.getAllByText(/file-/).map(({ textContent }) => textContent)).toEqual(['file-3']);
  unmount();
  show('file_changes', data);
  await userEvent.click(await screen.findByRole('checkbox', { name: 'file-2' }));
  await press('Apply 3 operations');
  // Once all three are ticked, the answer is a plain approval without a list of ids.
  expect(sent()).toEqual(['approve', { approved: true }]);
});

test('an answer that can’t be recorded is taken back; what was filled in stays', async () => {
  // Holds for one call only. The first press of Submit stops at the empty required field and
  // doesn't use it up, so it meets the submit by Enter; the one after that stays pending.
  submit.mockResolvedValueOnce({ success: false, error: 'The cloud rests.' });
  const fields = [
    { name: 'city', label: 'City', type: 'text', required: true },
    { name: 'code', label: 'Code', type: 'password' },
  ];
  show('form', { fields });
  await press('Submit');
  await screen.findByText('Required');
  expect(submit).not.toHaveBeenCalled();
  await userEvent.type(screen.getByLabelText(/City/), 'Rome');
  await userEvent.type(screen.getByLabelText('Code'), 'hunter-22{Enter}');
  await screen.findByText('The cloud rests.');
  expect(screen.getByLabelText<HTMLInputElement>(/City/).value).toBe('Rome');
  await press('Submit');
  // The fourth argument is the answer with its real values, the sixth the version meant for the
  // record. They differ only in the password field, where six dots stand for nine typed
  // characters.
  const [, , , given, , recorded] = submit.mock.lastCall!;
  expect(given).toEqual({ form_data: { city: 'Rome', code: 'hunter-22' } });
  expect(recorded).toEqual({ form_data: { city: 'Rome', code: '••••••' } });
});

test('a changed answer that can’t be recorded stays open, too', async () => {
  const fields = [{ name: 'city', label: 'City', type: 'text' }];
  const genui_state = {
    action_type: 'submit',
    action_data: { form_data: { city: 'Rome' } },
    acted_at: '2026',
  };
  // The state makes the card start out answered, and allow_resubmit is what offers Edit.
  show('form', { fields, allow_resubmit: true }, { genui_state });
  await press('Edit');
  // Typing goes on behind the value of the earlier answer, which makes "Romeford".
  await userEvent.type(screen.getByLabelText('City'), 'ford');
  submit.mockResolvedValueOnce({ success: false, error: 'The cloud rests.' });
  await press('Submit');
  await screen.findByText('The cloud rests.');
  // A conflict without an updated step gives the card no other answer to show, so it explains
  // itself and keeps the field open.
  submit.mockResolvedValueOnce({ success: false, isConflict: true, error: 'Already answered' });
  await press('Submit');
  await screen.findByText(/can’t be changed any more/);
  expect(screen.getByLabelText<HTMLInputElement>('City').value).toBe('Romeford');
  await press('Submit');
  // The value of an input is not text content, so this match shows that the form gave way to the
  // answer.
  await screen.findByText('Romeford');
});

test('a secret leaves its field at once; an agent that didn’t hear of it is told again', async () => {
  const unheard = { token_url: 'https://wait.example', public_access_token: 'token' };
  const step = stepWith('secret_input', { key_name: 'MAPS_KEY', validation: { pattern: '^m-' } });
  // The answer counts as recorded, but `unheard` says that the waiting agent was not reached. That
  // is what brings up Retry.
  submit.mockResolvedValueOnce({ success: true, updatedStep: step as never, unheard });
  vi.mocked(completeWaitpoint).mockResolvedValueOnce(true);
  const { container } = render(<GenUIRenderer taskId="task" step={step} />);
  const field = await screen.findByLabelText<HTMLInputElement>('MAPS_KEY');
  expect(field.className).toContain('bm-masked');
  // One character that breaks the pattern '^m-' is refused with a message, and the field stays for
  // another try.
  await userEvent.type(field, 'x{Enter}');
  await screen.findByText('Invalid format');
  await userEvent.clear(field);
  await userEvent.type(field, 'm-22{Enter}');
  const answer = { secret_value: 'm-22', saved: true, key_name: 'MAPS_KEY', saved_to: '' };
  expect(sent()).toEqual(['submit', answer]);
  await press('Retry');
  // Retry passes the same answer to the waitpoint and doesn't submit it a second time.
  expect(completeWaitpoint).toHaveBeenCalledExactlyOnceWith(unheard, 'submit', answer);
  await waitFor(() => expect(screen.queryByRole('alert')).toBeNull());
  expect(container.innerHTML).not.toContain('m-22');
});

test('who answers second sees what the first one said', async () => {
  const items = ['List', 'Grid'].map((label) => ({ id: label, label }));
  const step = stepWith('comparison', { items, select_mode: 'single' });
  const genui_state = { action_type: 'select', action_data: { selected_id: 'Grid' }, acted_at: '2026' };
  // The step as the first person left it: completed, with Grid chosen.
  const updatedStep = { ...step, status: 'completed', metadata: { ...step.metadata, genui_state } };
  submit.mockResolvedValueOnce({
    success: false,
    isConflict: true,
    error: 'Already answered',
    updatedStep: updatedStep as never,
  });
  render(<GenUIRenderer taskId="task" step={step} />);
  // The second person cancels, but the conflict brings back the updated step, and its answer
  // replaces the cancel on the card.
  await press('Cancel');
  const card = await screen.findByRole('region', { name: 'Card' });
  await within(card).findByText('Selected');
  await within(card).findByRole('img', { name: 'Chosen' });
  // Being second is not shown as an error when there is an answer to show.
  expect(screen.queryByRole('alert')).toBeNull();
});
