// @vitest-environment jsdom

import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { AgentAsk, AgentCard } from '@/common/cards/agent-blocks.pure';
import type { DesktopApi } from '@/common/channels/window-api';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import { SummaryText } from '@/src/components/common/summary-text';
import { AgentWords, TurnCards } from './agent-words';
import { MessageArtifacts } from './message-artifacts';
import { NextStepChips } from './next-steps';
import { SubtaskRow } from './subtask-row';
import { TaskAskCard } from './task-ask-card';
import { ThreadScopeProvider } from './thread-context';

// Each test renders into the same document and searches all of it through `screen`, so what one
// test leaves mounted could be found, or found twice, by the next.
afterEach(cleanup);

/**
 * With `multiple: false` the card offers radio buttons, which the first test looks up by that
 * role. The labels are what one sees; the expected calls show that the label, not the value `b`,
 * is sent as the answer.
 */
const choice: AgentAsk = {
  id: 'a',
  kind: 'choice',
  multiple: false,
  choices: [
    { value: 'r', label: 'Red' },
    { value: 'b', label: 'Blue' },
  ],
};

it('answers a question with a pick or in words, never with both', async () => {
  const answer = vi.fn();
  render(<TaskAskCard ask={choice} onAnswer={answer} />);
  const user = userEvent.setup();
  const send = screen.getByRole<HTMLButtonElement>('button', { name: 'Send answer' });
  const blue = screen.getByRole<HTMLInputElement>('radio', { name: 'Blue' });

  await user.click(blue);
  expect(send.disabled).toBe(false);
  // A second click on the picked radio takes the pick back, which a plain radio button would not
  // do. With neither a pick nor words left, there is nothing to send.
  await user.click(blue);
  expect([blue.checked, send.disabled]).toEqual([false, true]);

  await user.click(blue);
  // Typing words drops the pick. The space at the end is deliberate: the expected call holds
  // `Green` without it, so the answer is trimmed on its way out.
  await user.type(screen.getByLabelText('Another answer'), 'Green ');
  expect(blue.checked).toBe(false);
  await user.keyboard('{Enter}');
  // The card stays mounted after the first answer, so the same test can go the other way: a pick
  // made after words must be sent alone.
  await user.click(blue);
  await user.click(send);
  expect(answer.mock.calls).toEqual([['Green'], ['Blue']]);
});

it('keeps a secret out of the conversation', async () => {
  const answer = vi.fn();
  // The first call fails and later ones succeed, so one test covers both the shown error and the
  // second try.
  const keep = vi.fn().mockRejectedValueOnce(new Error('No app yet.')).mockResolvedValue(undefined);
  const ask: AgentAsk = { id: 'a', kind: 'secret', key: 'PAY_PIN', multiple: false };
  render(<TaskAskCard ask={ask} onAnswer={answer} onGiveSecret={keep} />);
  const user = userEvent.setup();
  const field = screen.getByLabelText<HTMLTextAreaElement>('PAY_PIN');
  // The field is taken to be a textarea, which has no password type, so hiding the characters
  // rests on this class.
  expect(field.className).toContain('bm-masked');
  await user.type(field, '1234{Enter}');
  // Waiting for the error makes sure that the first try is over before Save is pressed. Nothing is
  // typed again, so the second `1234` below also proves that a failed try keeps the text.
  await screen.findByText('No app yet.');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  await screen.findByText(/You gave it/);
  // Two tries reach `onGiveSecret` and none reaches `onAnswer`, which is the way into the
  // conversation.
  expect([keep.mock.calls, answer.mock.calls]).toEqual([[['1234'], ['1234']], []]);
});

it('lets a suggestion be edited before it is sent', async () => {
  const send = vi.fn();
  render(<NextStepChips steps={['Add an export — so that managers can read it']} onNextStep={send} />);
  const user = userEvent.setup();
  // The chip is named only by the words before the dash, while the text box that it opens holds
  // the whole suggestion.
  await user.click(screen.getByRole('button', { name: 'Add an export' }));
  // The suggestion has 44 characters, so a start of 99 lies beyond its end and the new words are
  // added after the last one.
  await user.type(screen.getByRole('textbox'), ' on paper{Enter}', { initialSelectionStart: 99 });
  expect(send.mock.calls).toEqual([['Add an export — so that managers can read it on paper']]);
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('says why a step of the plan broke off, also when that is on no card', () => {
  const subtask = { id: 's', title: 'Build the page', status: 'failed', startedAt: '2026-05-04T10:00:00Z' };
  // Builds one message of step `s`. The type is `text` unless a fourth argument says otherwise.
  const said = (id: string, role: string, content: string, message_type = 'text') => ({
    id,
    role,
    content,
    message_type,
    sender: 'brimlet',
    subtask_id: 's',
    created_at: '2026-05-04T10:05:00Z',
  });
  // The reason stands only in the system's status message. The agent's own words are there to show
  // that they are not drawn along with it.
  const messages = [said('a', 'assistant', 'On it.'), said('b', 'system', 'It ran for too long.', 'status')];
  const none = { steps: [], artifacts: [], asks: [] };
  render(
    <ThreadScopeProvider viewer={{}} running={false} handlers={{}}>
      <SubtaskRow
        activeIds={new Set()}
        row={{ kind: 'subtask', key: 's', index: 1, subtask, messages, ...none }}
      />
    </ThreadScopeProvider>,
  );
  // `getByText` throws when nothing matches, so the bare call is itself the check.
  screen.getByText('It ran for too long.');
  expect(screen.queryByText('On it.')).toBeNull(); // That is folded away.
});

it('says once why a turn could not start', async () => {
  const card = { kind: 'error', title: "Couldn't start this turn", message: 'Choose a model.' };
  // The title is written twice, once as plain text and once inside the card, as a message would
  // carry it for readers without cards. Only one of the two may be drawn.
  const content = `Couldn't start this turn.\n\n\`\`\`brimlet-card\n${JSON.stringify(card)}\n\`\`\``;
  render(
    <ThreadScopeProvider viewer={{}} running={false} handlers={{}}>
      <AgentWords isLast content={content} asks={[]} />
    </ThreadScopeProvider>,
  );
  await screen.findByText('Choose a model.');
  expect(screen.getAllByText(/Couldn't start this turn/)).toHaveLength(1);
});

it('shows three files of a turn, and the rest when asked', async () => {
  const artifacts = ['a', 'b', 'c', 'd', 'e'].map((id) => ({
    id,
    kind: 'pdf',
    title: id,
    local_path: `/${id}.pdf`,
  }));
  render(<MessageArtifacts artifacts={artifacts} />);
  const user = userEvent.setup();
  // A function, because the files are counted again after the list has been opened.
  const files = () => screen.getAllByTitle(/\.pdf$/).length;
  expect(files()).toBe(3);
  // Five files less the three shown leave the two that the button names.
  await user.click(screen.getByRole('button', { name: '2 more files' }));
  screen.getByRole('button', { name: 'Show fewer' });
  expect(files()).toBe(5);
});

it('opens the files that a closing message links to, and stays where it is', async () => {
  const open = vi.fn();
  render(
    <LinkedFiles value={open}>
      <SummaryText text="All is in [the report](out/my%20report.md:12)." />
    </LinkedFiles>,
  );
  const link = await screen.findByRole('link', { name: 'the report' });
  // `fireEvent.click` returns false when a handler has called `preventDefault`, so the browser
  // does not follow the link.
  expect(fireEvent.click(link)).toBe(false);
  // The path arrives decoded, with `%20` as a space, and without the line number `:12`.
  expect(open).toHaveBeenCalledExactlyOnceWith('out/my report.md');
});

it('knows a folder that an answer links to from a file without an ending', async () => {
  // Registered before the stub is set, and run even if the test fails, so the stub can't reach
  // another test. `void` keeps the result of `delete` from being returned.
  onTestFinished(() => void delete window.desktopApi);
  window.desktopApi = {
    collabListDirectoryShallow: async (path) => {
      // Listing is how a folder is told from a file here: `sketches`, resolved against `/work`,
      // can be listed, while `/work/LICENSE` is refused and so counts as a file.
      if (path !== '/work/sketches') throw new Error('Not a folder');
      return [];
    },
    getDefaultApplicationForFile: async () => null,
    collabOpenInNativeApp: async () => ({ success: true }),
  } as Partial<DesktopApi> as DesktopApi;
  render(
    <ThreadScopeProvider viewer={{}} cwd="/work" running={false} handlers={{}}>
      <AgentWords isLast content="[Sketches](sketches) under [the licence](LICENSE)" asks={[]} />
    </ThreadScopeProvider>,
  );
  for (const [link, choice] of [
    ['Sketches', /^Open folder/],
    ['the licence', /^Open in desktop app/],
  ] as const) {
    fireEvent.click(await screen.findByText(link));
    fireEvent.click(await screen.findByRole('button', { name: choice }));
  }
});

it('shows the pictures of a result once', () => {
  const images = ['a.png', 'b.png', 'c.pdf'];
  const card: AgentCard = {
    id: 'c',
    kind: 'result',
    title: 'Done',
    format: 'other',
    multiple: false,
    images,
  };
  // The card says `a.png` and the artifact `/work/a.png`; they are the same picture only once the
  // card's path is resolved against `cwd`.
  const handed = [{ id: 'a', kind: 'image', local_path: '/work/a.png' }];
  render(
    <ThreadScopeProvider viewer={{}} cwd="/work" running={false} handlers={{}}>
      <TurnCards cards={[card]} artifacts={handed} />
    </ThreadScopeProvider>,
  );
  expect(screen.queryByText('a.png')).toBeNull();
  // A file that is no picture is still named on the card.
  screen.getByText('c.pdf');
});

it('shows what is in a file on its card, unless that stands beside it', () => {
  const cards = ['a.png', 'b.png'].map(
    (path): AgentCard => ({ id: path, kind: 'file', title: path, path, format: 'image', multiple: false }),
  );
  const handed = [{ id: 'a', kind: 'image', local_path: '/work/a.png' }];
  render(
    <ThreadScopeProvider viewer={{}} cwd="/work" running={false} handlers={{}}>
      <TurnCards cards={cards} artifacts={handed} />
    </ThreadScopeProvider>,
  );
  screen.getByRole('button', { name: 'Open b.png' });
  expect(screen.queryByRole('button', { name: 'Open a.png' })).toBeNull();
});

it('shows a picture of a finished step on its card when the file below it is only named', async () => {
  const subtask = { id: 's', title: 'Poster', status: 'ready', result_summary: 'Drawn.' };
  const card = { kind: 'result', verdict: 'done', title: 'Poster', images: ['photo.png', 'poster.png'] };
  const content = `\`\`\`brimlet-card\n${JSON.stringify(card)}\n\`\`\``;
  const said = { id: 'm', role: 'assistant', sender: 'claude', created_at: '2026-01-01T10:00:00Z' };
  const messages = [{ ...said, content }];
  // Both files are handed over, but only the one of kind `image` is drawn below the card. The
  // `design` is merely named there, so the card has to show `poster.png` itself and leave out
  // `photo.png`.
  const artifacts = [
    { id: 'a', kind: 'image', local_path: '/work/photo.png' },
    { id: 'b', kind: 'design', local_path: '/work/poster.png' },
  ];
  render(
    <ThreadScopeProvider viewer={{}} cwd="/work" running={false} handlers={{}}>
      <SubtaskRow
        activeIds={new Set()}
        row={{ kind: 'subtask', key: 's', index: 1, subtask, messages, artifacts, steps: [], asks: [] }}
      />
    </ThreadScopeProvider>,
  );
  await screen.findByTitle('poster.png');
  expect(screen.queryByTitle('photo.png')).toBeNull();
});
