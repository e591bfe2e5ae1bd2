/*
 * Checks what `wordWork` says about made-up lists of steps, label and tone together. Small
 * builders make one step each, and every row of the table sets a list beside the words and tone
 * expected of it. The rows show that the two follow different rules: a failed deployment is left
 * out of the label but still sets the tone to `deploy`.
 */
import { expect, test } from 'vitest';
import type { ConversationStep } from '@/common/records/conversation';
import { wordWork } from './work-words.pure';

/**
 * `more` is spread last, so it can override the defaults. With the title null, a phrase comes from
 * the file path or the type of the step; the cast stands in for fields not given.
 */
const step = (type: string, more: Partial<ConversationStep> = {}) =>
  ({ id: 's', type, title: null, status: 'completed', created_at: '', ...more }) as ConversationStep;
const edit = step('file_edit', { input: { path: '/shop/menu.tsx' } });
const app = (toolkit: string) => step('app_action', { input: { toolkit } });
/**
 * `ref_type` is the kind of check. Two of one kind count by the later result, while two kinds must
 * both have completed.
 */
const check = (ref_type: string, status = 'completed') => step('tool_call', { ref_type, status });
const publish = (status: string) => step('deployment', { status });

// The label is also the test's name, through `%s`. The same `edit` object may stand in a row three
// times and counts as three changes.
test.each<[string, string, ConversationStep[]]>([
  ['Worked on your app', 'work', [step('infra_action')]],
  [
    'Update menu.tsx and run a command',
    'change',
    [edit, step('command'), step('file_edit', { ref_type: 'change_summary' })],
  ],
  [
    'Made 3 changes, checked it works, published it',
    'deploy',
    [edit, edit, edit, check('verify'), publish('completed')],
  ],
  [
    'Used Gmail & Slack, made a change',
    'change',
    [app('gmail'), step('todo'), edit, app('slack'), app('gmail')],
  ],
  [
    'Planned the work, asked designer to help',
    'plan',
    [step('todo'), step('subtask', { input: { subagent_type: 'designer' } })],
  ],
  [
    'Run a command and ask you something',
    'work',
    [step('command'), step('tool_call', { ref_type: 'local_ask', title: 'Welche Farbe?' })],
  ],
  // What went wrong is never told as done.
  ['Made a change', 'deploy', [edit, check('verify', 'failed'), check('page_check'), publish('failed')]],
  ['Made a change, checked it works', 'check', [check('verify', 'failed'), edit, check('verify')]],
  // There was nothing to check, or no way to.
  ['Update menu.tsx', 'change', [edit, check('verify', 'skipped')]],
])('%s', (label, tone, steps) => {
  expect(wordWork(steps)).toEqual({ label, tone });
});
