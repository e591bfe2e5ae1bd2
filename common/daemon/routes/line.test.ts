import { expect, test } from 'vitest';
import { looks } from './line';

test('whatever holds an id says which record that names, also in lists and in other fields', () => {
  type Sent = { title: string; targets?: readonly { goal_id: string | null }[] };
  // @ts-expect-error It says nothing.
  looks().takes<Sent>();
  // @ts-expect-error
  looks().asks<'parentTaskId' | 'limit'>({ limit: null });
  // `asks` adds to what `takes` named, and `gives` keeps both.
  const line = looks().takes<Sent>({ 'targets.goal_id': 'goal' }).asks<'appId'>({ appId: 'app' }).gives<1>();
  expect(line.named).toEqual({ 'targets.goal_id': 'goal', appId: 'app' });
});
