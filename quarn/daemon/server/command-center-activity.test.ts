/*
 * Feeds `recordCommandActivity` fixed times and checks what `listCommandActivities` makes of them
 * at minute 60. The activities live in the module and outlast a test, so the second test uses
 * other projects than the first.
 */
import { expect, test, vi } from 'vitest';
import { listCommandActivities, recordCommandActivity } from './command-center-activity';
import { localWork } from './local-work';

const at = (minute: number) => new Date(Date.UTC(2030, 0, 1, 0, minute)).toISOString();
const now = Date.parse(at(60));

test('an operation is one row from its start to its end, and only a visible change is told', () => {
  const changed = vi.fn();
  localWork.on('changed', changed);
  const record = (status: 'running' | 'succeeded', minute: number, more = {}) =>
    recordCommandActivity({
      id: 'd1',
      kind: 'deploy',
      status,
      projectId: 'p',
      updatedAt: at(minute),
      ...more,
    });
  record('running', 40, { title: ' Set up\n test app ', taskId: 't1', progress: 4 });
  // Once cleaned and clamped, both reports read `Set up test app` with progress 1, so this one
  // tells nobody.
  record('running', 41, { title: 'Set up test app', progress: 1 });
  expect(changed).toHaveBeenCalledTimes(1);
  record('succeeded', 45);
  // Without a `finishedAt` of its own, the repeated end keeps minute 45 and changes nothing.
  record('succeeded', 46);
  expect(changed).toHaveBeenCalledTimes(2);
  expect(listCommandActivities('p', [], now)).toEqual([
    {
      id: 'd1',
      kind: 'deploy',
      status: 'succeeded',
      title: 'Background operation',
      projectId: 'p',
      taskId: 't1',
      startedAt: at(40),
      updatedAt: at(45),
      finishedAt: at(45),
    },
  ]);
  localWork.off('changed', changed);
});

test('a project sees its own work, live first, and finished work for half an hour', () => {
  const record = (id: string, status: 'running' | 'failed', minute: number, place: object) =>
    recordCommandActivity({ id, kind: 'build', status, updatedAt: at(minute), ...place });
  // Live work has no age limit. At minute 60, `just` is exactly 30 minutes old and still listed;
  // `over` is 31.
  record('live', 'running', 1, { appId: 'a' });
  record('just', 'failed', 30, { projectId: 'q' });
  record('late', 'failed', 59, { projectId: 'q' });
  record('over', 'failed', 29, { projectId: 'q' });
  record('nobodys', 'running', 59, {});
  expect(listCommandActivities('q', ['a'], now).map(({ id }) => id)).toEqual(['live', 'late', 'just']);
  // Trimming goes by `updatedAt` alone, so a hundred newer entries push out even the running one.
  for (let i = 0; i < 100; i++) record(`new-${i}`, 'running', 60, { projectId: 'r' });
  expect(listCommandActivities('q', ['a'], now)).toEqual([]);
});
