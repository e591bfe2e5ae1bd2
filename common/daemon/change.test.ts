/*
 * Checks which writes make which reads stale: a request goes through `changeBy`, a read through
 * `subjectOf`, and `isOldAfter` compares the two subjects.
 */
import { expect, test } from 'vitest';
import { changeBy, isOldAfter, subjectOf } from './change.pure';

// Ids after the family need a digit: without one, `d1` and `d2` would pass for words, and the
// second row would match. A message to `c1` becomes kind `talk` with id `c1`, so it renews that
// talk but not the list, whose kind stays `conversations`.
test.each([
  // What is written, and who reads it again.
  ['POST /v1/projects/p1/decisions', '/projects/p1/decisions?limit=50', true],
  ['PATCH /projects/p1/decisions/d1', '/projects/p1/decisions/d2', false],
  ['POST /projects/p1/decisions', '/projects/p2/decisions', false],
  ['POST /projects/p1/storage/upload', '/projects/p1/storage/hierarchy', true],
  ['POST /quarn/apps', '/apps?project=p1', true],
  ['POST /quarn/projects/p1/web-apps', '/apps?project=p1', true],
  ['POST /projects/p1/env', '/projects/p1/web-apps/a1/envs', true],
  ['POST /projects/p1/deploy', '/projects/p1/deployments?webAppId=a1', true],
  ['PATCH /quarn/project-tasks/t1', '/project-tasks?parent=null', true],
  ['PATCH /quarn/project-tasks/t1', '/project-goals?projectId=p1', true],
  // A word of an agent, in its talk and nowhere else.
  ['POST /quarn/conversations/c1/messages', '/conversations/c1/messages', true],
  ['PATCH /quarn/conversations/c1/steps/s1', '/conversations/c1/messages', true],
  ['POST /quarn/conversations/c1/messages', '/conversations/c2/messages', false],
  ['POST /quarn/conversations/c1/messages', '/conversations?project=p1', false],
  ['POST /quarn/conversations/c1/artifacts', '/project-artifacts?project=p1', true],
  // What only asks changes nothing.
  ['GET /quarn/apps', '/apps', false],
  ['POST /quarn/local-agents/report', '/local-agents', false],
  ['POST /conversations/c1/activate', '/conversations?project=p1', false],
])('%s renews %s: %s', (request, read, renewed) => {
  const [method = '', path = ''] = request.split(' ');
  const change = changeBy(method, path);
  // A request that only asks gives undefined, which has to be ruled out before `isOldAfter` reads
  // its fields.
  expect(change !== undefined && isOldAfter(change, subjectOf(read))).toBe(renewed);
});
