/*
 * Checks the three readers of agent reports with plain bodies and no mocks. In the two tables an
 * expected object stands for an accepted report and an expected string for part of a refusal, and
 * the shared assertion picks its form by that type. Steps have a single test of their own.
 */
import { expect, it } from 'vitest';
import { readArtifact, readQuestion, readReportedStep } from './agent-reports.pure';

// The rows go from guessed kinds to told ones and end with the refusals. The upper-case PDF and
// FILE show that case doesn't matter.
it.each([
  [{ path: '/a/report.PDF' }, { kind: 'pdf', location: 'local', title: 'report.PDF', promote: false }],
  [
    { path: '/a/out', title: ' Results ' },
    { kind: 'other', title: 'Results' },
  ],
  [{ path: '/a/main.rs' }, { kind: 'code' }],
  [
    { path: '/a/b.xlsx', kind: 'FILE', promote: true },
    { kind: 'sheet', promote: true },
  ],
  [{ url: 'https://x.test' }, { kind: 'url', location: 'cloud', title: 'https://x.test' }],
  [
    { url: 'https://x.test', kind: 'web_app', data: { passed: 3 } },
    { kind: 'web_app', data: { passed: 3 } },
  ],
  [{ title: 'x' }, 'Provide either a local `path` or a `url`.'],
  [{ path: 'a', kind: 'movie' }, 'Unknown kind "movie". Use one of: pdf, sheet'],
  [{ path: 'a', data: null }, '`data` must be a JSON object.'],
])('takes %j as a result: %j', (body, expected) => {
  // Fields that a row doesn't name are not compared, so a row lists only what it is about.
  expect(readArtifact(body)).toMatchObject(
    typeof expected === 'string'
      ? { ok: false, message: expect.stringContaining(expected) }
      : { ok: true, value: expected },
  );
});

/**
 * The least that a question needs; a row built on it tests only what it adds.
 */
const asked = { title: 'A', message: 'B' };
it.each([
  [
    { ...asked, timeoutSeconds: 5 },
    { type: 'input', timeoutSeconds: 30 },
  ],
  [
    { ...asked, timeoutSeconds: 7200, type: 'Approval' },
    { type: 'approval', timeoutSeconds: 3600 },
  ],
  [{ ...asked, timeoutSeconds: '60' }, { timeoutSeconds: 600 }],
  [{ ...asked, type: 'create_app', appType: 'API_Python' }, { metadata: { appType: 'api-python' } }],
  [{ ...asked, type: 'create_app', appType: 'cron' }, 'Brimlet does not create `cron` apps: a scheduled job'],
  [{ ...asked, type: 'create_app' }, '`appType` is required'],
  [{ ...asked, type: 'poll' }, 'Unknown ask type "poll". Use one of: approval, '],
  [{ title: 'A', message: ' ' }, '`title` and `message` are required.'],
])('takes %j as a question: %j', (body, expected) => {
  expect(readQuestion(body)).toMatchObject(
    typeof expected === 'string'
      ? { ok: false, message: expect.stringContaining(expected) }
      : { ok: true, value: expected },
  );
});

// Compared with toEqual, unlike the tables, so an unexpected field with a value would fail here.
it('completes a step', () => {
  const step = { title: 'Filed', refType: 'agent_created_document', output: { document: { id: 'd' } } };
  expect(readReportedStep(step)).toEqual({
    ok: true,
    value: { ...step, type: 'tool_call', status: 'completed', agent: 'brimlet' },
  });
  // Without a refType the step is refused, though it has a title.
  expect(readReportedStep({ title: 'Filed' }).ok).toBe(false);
});
