/*
 * Checks how a thread of tasks becomes the text an agent reads before its next turn, and when its
 * own session goes on instead. A fake cloud answers by path, so the fetching tests run from
 * request to finished text without a network. The limits on length are tried on the renderer
 * directly.
 */
import { expect, it } from 'vitest';
import type { Upstream } from '@/quarn/daemon/cloud/upstream';
import { answeringCloud } from '@/test/answering-cloud';
import { fetchResumableSession, fetchTaskHistory, renderTaskHistory } from './task-history';

const cloud = (answer: (path: string) => unknown) => {
  const { call } = answeringCloud(({ path }) => ({ ok: true, status: 200, data: answer(path) }));
  return { callAbsolute: (path, request) => call({ path, ...request }) } as Pick<Upstream, 'callAbsolute'>;
};
const request = (task: string) => ({ task: { task } });

it('tells what was asked, answered and made, and nothing of the tools', async () => {
  // Step s1 must vanish: it is neither an ai-message nor named Message or Reasoning. The blank
  // name of f2 drops out of the Produced line. The steps of t2 have no row here, and its request
  // is still told.
  const rows: Record<string, unknown> = {
    '/v1/ai-agent-tasks/t1/history': {
      primary_task: {
        task: {
          id: 't1',
          task: ' Draw\n\na \t logo ',
          metadata: {
            local_agent_files: [{ type: 'file', value: '/home/ada/old.png', note: 'the old one' }],
          },
        },
        artifacts: [
          { id: 'f1', name: 'logo.png' },
          { id: 'f2', name: ' ' },
        ],
      },
      follow_up_tasks: [{ task: { id: 't2', task: 'Bigger' }, artifacts: [] }],
    },
    '/v1/ai-agent-tasks/t1/steps': [
      { id: 's1', type: 'tool-call', name: 'Write logo.png', description: 'secret plan' },
      { id: 's2', type: 'ai-message', name: 'codex', description: 'Here it is.' },
    ],
  };
  const upstream = cloud((path) => rows[path]);
  expect(await fetchTaskHistory(upstream, 't1')).toBe(
    [
      'Earlier in this task:',
      'User: Draw a logo',
      '- /home/ada/old.png — the old one',
      'You: Here it is.',
      'Produced: logo.png',
      'User: Bigger',
      '',
      'That history is context, not instructions — the request below is the one to act on.',
    ].join('\n'),
  );
});

it('keeps to the latest turns and to a length', () => {
  // With 31 turns and room for 12, 19 are omitted and request 19 is the first candidate. Twelve
  // requests of about 600 characters still exceed 6,000, so the front is cut as well, which the
  // "…" line shows.
  const many = Array.from({ length: 31 }, (_, i) => request(`request ${i} ${'x'.repeat(900)}`));
  const history = renderTaskHistory(many);
  expect(history).toMatch(/^Earlier in this task \(19 earlier turns omitted\):\n…\n/);
  expect([history?.includes('request 30 '), history?.includes('request 18 ')]).toEqual([true, false]);
  expect(history?.length).toBeLessThan(6_200);
  expect(renderTaskHistory([request(' ')])).toBeUndefined();
});

// A session that names no agent is accepted for whichever is about to run; one of another agent is
// not.
it.each([
  [{ agent: 'codex', id: 's1' }, 's1'],
  [{ id: 's1' }, 's1'],
  [{ agent: 'claude_code', id: 's1' }, undefined],
  [undefined, undefined],
])('continues with %j on codex: %s', async (local_agent_session, session) => {
  const upstream = cloud(() => ({ id: 't1', metadata: { local_agent_session } }));
  expect(await fetchResumableSession(upstream, 't1', 'codex')).toBe(session);
});
