// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { AiAutomation } from '@/common/records/automation';
import { AutomationDetail } from './automation-detail';

/**
 * `vi.mock` is moved above the imports, so what its factory returns has to be hoisted as well.
 */
const cloud = vi.hoisted(() => ({
  getAiAutomationTriggers: vi.fn(async () => []),
  updateAiAutomation: vi.fn(async () => {}),
}));
vi.mock('@/src/actions/automations', () => cloud);
afterEach(cleanup);

// Each `rerender` plays the parent that has read the automation again, with a text saved by
// somebody.
test('instructions follow others until somebody writes here, and then wait for being saved', async () => {
  const detail = (instructions_text: string) => (
    <AutomationDetail
      automation={{ id: 'a', name: 'Shop', status: 'active', instructions_text } as AiAutomation}
      onChanged={() => {}}
    />
  );
  const { rerender } = render(detail('Be brief.'));
  await userEvent.click(screen.getByRole('tab', { name: 'Instructions' }));
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Instructions' });
  rerender(detail('Be kind.'));
  expect(field.value).toBe('Be kind.');

  // An emptied field is a draft too, so "Be quick." must not appear in it.
  await userEvent.clear(field);
  rerender(detail('Be quick.'));
  expect(field.value).toBe('');
  await userEvent.type(field, 'Be wise.');
  await userEvent.click(screen.getByRole('button', { name: 'Save' }));
  expect(cloud.updateAiAutomation).toHaveBeenCalledWith('a', { instructions_text: 'Be wise.' });
  // Now the stored text equals the draft, which is dropped; only therefore does "Be honest." show
  // next.
  rerender(detail('Be wise.'));
  rerender(detail('Be honest.'));
  expect(field.value).toBe('Be honest.');
});
