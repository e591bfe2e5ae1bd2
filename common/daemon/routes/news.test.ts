/*
 * Checks which reads are out of date after a request, against the real table of lines: `changedBy`
 * turns the request into changes, `shownBy` turns the read into a subject, and `isOldAfter`
 * compares the two.
 */
import { expect, test } from 'vitest';
import { isOldAfter } from '@/common/daemon/kinds';
import { changedBy, shownBy } from './news';

// The first row also covers the address itself: `lineOf` drops the leading `v1` and cuts off
// `?limit=50` before it looks for the line.
test.each([
  // What is written, and who reads it again.
  ['POST /v1/projects/p1/architecture-decisions', '/projects/p1/architecture-decisions?limit=50', true],
  ['PATCH /projects/p1/documents/d1', '/projects/p1/documents/d2', false],
  ['POST /projects/p1/documents', '/projects/p2/documents', false],
  ['POST /apps', '/apps?project=p1', true],
  ['POST /projects/p1/env', '/projects/p1/web-apps/a1/envs', true],
  ['POST /projects/p1/deploy', '/projects/p1/deployments?webAppId=a1', true],
  ['PATCH /project-tasks/t1', '/project-tasks?parent=null', true],
  ['PATCH /project-tasks/t1', '/project-goals?projectId=p1', true],
  // What lies in an app's folder.
  ['POST /app-env', '/app-env?webAppId=a1', true],
  ['POST /undo', '/app-env?webAppId=a1', true],
  ['POST /undo', '/apps/a1/desktop/targets', true],
  ['POST /projects/p1/env', '/apps/a1/reports', false],
  // A word of an agent, in its talk and nowhere else.
  ['POST /conversations/c1/messages', '/conversations/c1/messages', true],
  ['PATCH /conversations/c1/steps/s1', '/conversations/c1/messages', true],
  ['POST /conversations/c1/messages', '/conversations/c2/messages', false],
  ['POST /conversations/c1/messages', '/conversations?project=p1', false],
  // What only asks changes nothing.
  ['GET /apps', '/apps', false],
  ['POST /project-tasks/t1/dispatch-check', '/project-tasks', false],
])('%s renews %s: %s', (request, read, renewed) => {
  const [method = '', path = ''] = request.split(' ');
  const subject = shownBy(read);
  // A read that matches no line, or one that shows no kind, fails here, which is what the `!`
  // below relies on.
  expect(subject).toBeDefined();
  // `some` is false for an empty list, so a request that declares no changes renews nothing.
  expect(changedBy(method, path).some((change) => isOldAfter(change, subject!))).toBe(renewed);
});
