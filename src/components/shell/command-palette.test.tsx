// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useProjectStore } from '@/src/stores/project';
import { CommandPalette } from './command-palette';

/**
 * The mocked router hands out this one spy, so a test can count navigations. The mock's factory
 * only reads it when `useRouter` is called, by which time it is set.
 */
const push = vi.fn();
vi.mock('next/navigation', () => ({ useRouter: () => ({ push, prefetch: () => {} }) }));
// jsdom doesn't implement this method, and the chosen row calls it as soon as it renders.
Element.prototype.scrollIntoView = () => {};
afterEach(cleanup);

test('Enter opens what was written, also before a busy page has listed it', () => {
  render(<CommandPalette tab="search" onTab={() => {}} onClose={() => {}} />);
  const field = screen.getByRole<HTMLInputElement>('combobox');
  // Straight after one another, as events come that had to wait; the test library would let the list catch up.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  // The prototype's own setter goes around React's value tracking. With a plain assignment React
  // would take the input event for no change and ignore it.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, 'agent tools');
  field.dispatchEvent(new Event('input', { bubbles: true }));
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  expect(push).toHaveBeenCalledExactlyOnceWith('/settings/agent-tools');
});

test('while nobody answers, a project isn’t said to have no tasks', async () => {
  // With a project set, the message about choosing one is ruled out, and the failed read decides
  // the text.
  useProjectStore.setState({ id: 'p', name: 'Shop' });
  render(<CommandPalette tab="tasks" onTab={() => {}} onClose={() => {}} />);
  await screen.findByText('Your tasks can’t be read at the moment.');
});
