import { expect, it } from 'vitest';
import { fetchResumableSession, fetchTaskHistory, renderTaskHistory } from './task-history';

const request = (task: string) => ({ task: { task } });

it('tells what was asked, answered and made, and nothing of the tools', async () => {
  const rows: Record<string, unknown> = {
    '/v1/ai-agent-tasks/t1/history': {
      primary_task: {
        task: { id: 't1', task: ' Draw\n\na \t logo ' },
        artifacts: [{ name: 'logo.png' }, { name: ' ' }],
      },
      follow_up_tasks: [{ task: { id: 't2', task: 'Bigger' }, artifacts: [] }],
    },
    '/v1/ai-agent-tasks/t1/steps': [
      { type: 'tool-call', name: 'Write logo.png', description: 'secret plan' },
      { type: 'ai-message', name: 'codex', description: 'Here it is.' },
    ],
  };
  const callAbsolute = async (path: string) => ({ ok: path in rows, data: rows[path] });
  expect(await fetchTaskHistory({ callAbsolute } as never, 't1')).toBe(
    [
      'Earlier in this task:',
      'User: Draw a logo',
      'You: Here it is.',
      'Produced: logo.png',
      'User: Bigger',
      '',
      'That history is context, not instructions — the request below is the one to act on.',
    ].join('\n'),
  );
});

it('keeps to the latest turns and to a length', () => {
  const many = Array.from({ length: 31 }, (_, i) => request(`request ${i} ${'x'.repeat(900)}`));
  const history = renderTaskHistory(many);
  expect(history).toMatch(/^Earlier in this task \(19 earlier turns omitted\):\n…\n/);
  expect([history?.includes('request 30 '), history?.includes('request 18 ')]).toEqual([true, false]);
  expect(history?.length).toBeLessThan(6_200);
  expect(renderTaskHistory([request(' ')])).toBeUndefined();
});

it.each([
  [{ agent: 'codex', id: 's1' }, 's1'],
  [{ id: 's1' }, 's1'],
  [{ agent: 'claude_code', id: 's1' }, undefined],
  [undefined, undefined],
])('continues with %j on codex: %s', async (local_agent_session, session) => {
  const callAbsolute = async () => ({ ok: true, data: { metadata: { local_agent_session } } });
  expect(await fetchResumableSession({ callAbsolute } as never, 't1', 'codex')).toBe(session);
});
