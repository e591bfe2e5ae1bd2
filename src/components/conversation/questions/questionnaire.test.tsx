// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { AnsweredAskCard } from '@/src/components/conversation/steps/answered-ask-card';
import { ignoreStrayClicks } from '@/src/components/kit/stray-clicks';
import { AgentAsksForm } from './agent-asks-form';
import { answersInMessage } from './ask-questions.pure';

afterEach(cleanup);

const when: AgentAsk = {
  id: 'ask_1',
  kind: 'choice',
  title: 'When does it open?',
  choices: [
    { value: 'may', label: 'In May' },
    { value: 'june', label: 'In June' },
  ],
  multiple: false,
};
const folder: AgentAsk = {
  id: 'ask_2',
  kind: 'pick_folder',
  title: 'Where are the photos?',
  multiple: false,
};
const key: AgentAsk = { id: 'ask_3', kind: 'secret', key: 'STRIPE_SECRET_KEY', multiple: false };

test('two questions are answered by keyboard, as one text', async () => {
  const user = userEvent.setup();
  const onAnswer = vi.fn();
  render(<AgentAsksForm asks={[when, folder]} onAnswer={onAnswer} onSecret={vi.fn()} />);
  await user.click(screen.getByRole('button', { name: 'Next' }));
  expect((await screen.findByRole('alert')).textContent).toBe('Choose an answer to continue.');

  await user.keyboard('{ArrowDown}{Enter}');
  await waitFor(() => expect(screen.getByRole('status').textContent).toBe('Question 2 of 2'));
  expect(screen.queryByRole('radio')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Skip' }));
  const text = '**When does it open?**\nIn June\n\n**Where are the photos?**\n(skipped)';
  const answers = [{ askId: 'ask_1', text: 'In June' }];
  await waitFor(() => expect(onAnswer).toHaveBeenCalledExactlyOnceWith(text, answers));
  // The conversation shows each answer with its question again.
  expect(answersInMessage(text, [when, folder])).toEqual(['In June', '(skipped)']);
  expect(answersInMessage('In June, I think', [when, folder])).toBeNull();
  expect(screen.getByRole('button', { name: 'Sent' }).hasAttribute('disabled')).toBe(true);
});

test('a double click skips one question, not the next one unread', async () => {
  const user = userEvent.setup();
  onTestFinished(ignoreStrayClicks());
  const asks = ['ask_2', 'ask_4', 'ask_5'].map((id) => ({ ...folder, id }));
  render(<AgentAsksForm asks={asks} onAnswer={vi.fn()} onSecret={vi.fn()} />);
  await user.dblClick(screen.getByRole('button', { name: 'Skip' }));
  expect(screen.getByRole('status').textContent).toBe('Question 2 of 3');
});

test('a secret is masked, goes its own way, and can be given again after a failure', async () => {
  const user = userEvent.setup();
  const onAnswer = vi.fn();
  const onSecret = vi.fn().mockRejectedValueOnce(new Error('The app has no folder yet.'));
  render(<AgentAsksForm asks={[key]} onAnswer={onAnswer} onSecret={onSecret} />);
  const field = screen.getByLabelText<HTMLTextAreaElement>('STRIPE_SECRET_KEY');
  expect(field.className).toContain('bm-masked');
  expect(field.placeholder).toBe('Paste STRIPE_SECRET_KEY…');
  await user.type(field, 'sk_live_1{Enter}');
  await screen.findByText('The app has no folder yet.');
  expect(onAnswer).not.toHaveBeenCalled();

  await user.type(field, '{Enter}');
  await waitFor(() => expect(onAnswer).toHaveBeenCalledOnce());
  expect(onSecret).toHaveBeenLastCalledWith(key, 'sk_live_1', ['here', 'online']);
  expect(onAnswer.mock.calls[0]?.[0]).toContain('is set on this computer and for the published app');
  expect(onAnswer.mock.calls[0]?.[0]).not.toContain('sk_live');
});

test('a secret can be declined, which its card doesn’t call an answer', async () => {
  const user = userEvent.setup();
  const [onAnswer, onSecret] = [vi.fn(), vi.fn()];
  render(<AgentAsksForm asks={[key]} onAnswer={onAnswer} onSecret={onSecret} />);
  await user.click(screen.getByRole('button', { name: 'Skip' }));
  await waitFor(() => expect(onAnswer).toHaveBeenCalledOnce());
  expect(onSecret).not.toHaveBeenCalled();
  const [text, answers] = onAnswer.mock.calls[0]!;
  expect(answers).toEqual([{ askId: key.id, text }]);
  cleanup();
  render(<AnsweredAskCard ask={key} answer={text} answerSource="recorded" />);
  expect(screen.getByRole('button').textContent).toContain('Past request');
});

test('several answers go to their questions one by one', async () => {
  const user = userEvent.setup();
  const onAnswerEach = vi.fn();
  const open: AgentAsk = { id: 'ask_4', kind: 'question', title: 'A name for the shop?', multiple: false };
  render(<AgentAsksForm asks={[when, open]} onAnswerEach={onAnswerEach} onSecret={vi.fn()} />);
  await user.tab();
  await user.keyboard('b{Enter}');
  await user.keyboard('Cups{Shift>}{Enter}{/Shift}and more{Enter}');
  await waitFor(() =>
    expect(onAnswerEach).toHaveBeenCalledWith([
      { askId: 'ask_1', text: 'In June' },
      { askId: 'ask_4', text: 'Cups\nand more' },
    ]),
  );
});

test('whatever a question is called, it shows what it is about', () => {
  const run: AgentAsk = { id: 'a', kind: 'command', title: 'Run B', command: 'rm -rf b', multiple: false };
  const asks: AgentAsk[] = [
    { ...run, cwd: '/shop' },
    { id: 'b', kind: 'open_url', title: 'Open the billing page', url: 'http://b.test', multiple: false },
  ];
  render(<AgentAsksForm asks={asks} onAnswer={vi.fn()} onSecret={vi.fn()} />);
  const shown = document.querySelectorAll('pre');
  expect([...shown].map(({ textContent }) => textContent)).toEqual([
    'rm -rf b\nIn folder: /shop',
    'http://b.test',
  ]);
});

test('what was entered stays while the form is out of view, and while another agent asks, too', async () => {
  const user = userEvent.setup();
  const onAnswerEach = vi.fn().mockRejectedValueOnce(new Error('The cloud is away.'));
  const first: AgentAsk = { id: 'ask_local_1', kind: 'question', title: 'A name?', multiple: false };
  const second: AgentAsk = { id: 'ask_local_2', kind: 'question', title: 'A colour?', multiple: false };
  const form = (...asks: AgentAsk[]) => (
    <AgentAsksForm place="here" asks={asks} onAnswerEach={onAnswerEach} onSecret={vi.fn()} />
  );
  const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');
  const { rerender, unmount } = render(form(first));
  await user.type(field(), 'Cups');
  rerender(form(first, second));
  await user.type(field(), ' and more');
  unmount();

  render(form(first, second));
  expect(field().value).toBe('Cups and more');
  await user.type(field(), '{Enter}');
  await user.type(field(), 'Blue{Enter}');
  await screen.findByText('The cloud is away.');
  await user.type(field(), '{Enter}');
  await waitFor(() => expect(onAnswerEach).toHaveBeenCalledTimes(2));
  expect(onAnswerEach).toHaveBeenLastCalledWith([
    { askId: first.id, text: 'Cups and more' },
    { askId: second.id, text: 'Blue' },
  ]);
  await waitFor(() => expect(localStorage).toHaveLength(0));
});

test('a secret isn’t written down with the answer to a later question', async () => {
  const user = userEvent.setup();
  const later: AgentAsk = { id: 'ask_5', kind: 'question', title: 'A name?', multiple: false };
  const form = (ask: AgentAsk) => (
    <AgentAsksForm place="one after the other" asks={[ask]} onSecret={vi.fn()} />
  );
  const { rerender } = render(form(key));
  await user.type(screen.getByLabelText('STRIPE_SECRET_KEY'), 'sk_live_1');
  rerender(form(later));
  await user.type(screen.getByRole('textbox'), 'Cups');
  const kept = JSON.stringify({ ...localStorage });
  expect([kept.includes('Cups'), kept.includes('sk_live')]).toEqual([true, false]);
});
