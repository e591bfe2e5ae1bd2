/*
 * Checks the small records kept about a run: its name and session key, its autonomy and headline,
 * what it spent, and the trace of a subtask's attempt. Most cases call a function and compare its
 * result. The spending functions remember earlier calls, so the order of the calls within those
 * two tests is part of what they check.
 */
import { expect, it, vi } from 'vitest';
import { contextBlock } from '@/common/mentions/context-block.pure';
import { selectionContext } from '@/common/mentions/selection-context.pure';
import type { TaskDetail } from '@/common/records/project-task';
import { planningRequest } from '@/common/tasks/planning-request.pure';
import { partsWith } from '@/test/daemon-parts';
import { conversationSessionKey, resolveRunAutonomy, runHeadline, runKeyFor } from './run-identity.pure';
import { noteTurnSpend, recentSpend, summarizeSpend, usedSince } from './spend-ledger';
import { shouldPromote, startTrace } from './subtask-trace';

it('names runs and their sessions', () => {
  // The subtask wins over task and conversation, so parallel steps of one task get different
  // names.
  expect(runKeyFor({ subtaskId: 's', taskId: 't', conversationId: 'c' })).toBe('s');
  expect([conversationSessionKey('codex', 'designer'), conversationSessionKey('codex', 'pm')]).toEqual([
    'role:designer:codex',
    'codex',
  ]);
});

// An unknown word falls back to asking, while no word at all means auto. The last row shows that a
// read-only role plans even when auto was requested.
it.each([
  [undefined, undefined, 'auto'],
  [undefined, 'yolo', 'ask'],
  [undefined, 'plan', 'plan'],
  [{ fs: 'read-only' }, 'auto', 'plan'],
])('lets a run with %j asking for %s act as %s', (capability, requested, expected) => {
  expect(resolveRunAutonomy(capability, requested)).toBe(expected);
});

it('finds what a prompt is about', () => {
  const prompt = '# Role\n- a rule\nContext: shop app\n```\ncode line\n```\nMake the checkout faster\nmore';
  // The heading and the list item go by their first character, "Context:" as a short label, and
  // the code by its fence. The first line left is the headline.
  expect(runHeadline(prompt)).toBe('Make the checkout faster');
  const pointedAt = selectionContext({ selector: 'h1', tag: 'h1', text: 'Cakes' });
  expect(runHeadline(`${pointedAt}\n\nSay it in Welsh`)).toBe('Say it in Welsh');
  const attached = { type: 'folder', label: 'Shop', value: '/home/me/Shop' } as const;
  expect(runHeadline(`${contextBlock([attached])}Make the checkout faster`)).toBe('Make the checkout faster');
  const task = { key: 'SHO-1', title: 'Shop: opening hours', attachments: [] } as unknown as TaskDetail;
  // This title looks like a label line and would be skipped by the line filter. It survives
  // because the title of a planning request is returned before any line is examined.
  expect(runHeadline(planningRequest(task))).toBe('Shop: opening hours');
  expect(runHeadline('# Only\n- this')).toBeUndefined();
  // 203 characters are cut to 139 plus the ellipsis.
  expect(runHeadline(`Do ${'x'.repeat(200)}`)).toHaveLength(140);
});

it('adds up what was stated, and nothing else', () => {
  noteTurnSpend({ agentId: 'claude_code', taskId: 't1', costUsd: 0.4, inputTokens: 100, at: 1 });
  noteTurnSpend({ agentId: 'codex', taskId: 't1', inputTokens: 900, at: 2 });
  noteTurnSpend({ agentId: 'codex', taskId: 't2', inputTokens: 5, at: 3 });
  noteTurnSpend({ agentId: 'opencode', cachedInputTokens: 5, at: 4 });
  // Only one of the two turns for t1 stated a cost, so the coverage says 1 of 2 beside the 0.4.
  // Tokens add up over both: 100 + 900.
  expect(summarizeSpend({ taskId: 't1' })).toMatchObject({
    costUsd: 0.4,
    costCoverage: { stated: 1, total: 2 },
    inputTokens: 1000,
    turns: 2,
    since: 1,
  });
  // The opencode turn had only cached tokens and isn't counted. That is also why the latest turn
  // below is the one at 3, not at 4.
  expect(summarizeSpend().byAgent.map((agent) => [agent.agentId, agent.turns])).toEqual([
    ['codex', 2],
    ['claude_code', 1],
  ]);
  expect(recentSpend(1)).toMatchObject([{ at: 3 }]);
});

it('finds what is new in the sum of a session', () => {
  const sum = (inputTokens: number, outputTokens: number) => ({ inputTokens, outputTokens });
  expect(usedSince('new', sum(100, 10), false)).toEqual(sum(100, 10));
  expect(usedSince('new', {}, true)).toEqual({});
  // The empty sum before this left the remembered one alone, so the difference is taken from 100
  // and 10.
  expect(usedSince('new', sum(250, 30), true)).toEqual(sum(150, 20));
  // An older version read more in this turn, and wrote less.
  expect(usedSince('new', sum(400, 5), true)).toEqual(sum(400, 5));
  // A resumed session with no remembered sum can't tell old use from new, so nothing is reported.
  // The sum is still kept: the next call gives 9,100 - 9,000 and 910 - 900.
  expect(usedSince('old', sum(9_000, 900), true)).toEqual({});
  expect(usedSince('old', sum(9_100, 910), true)).toEqual(sum(100, 10));
});

it('records an attempt, and goes on without a record when the backend refuses', async () => {
  const call = vi.fn(async ({ path }: { path: string }) => ({
    ok: true as const,
    status: 201,
    data: path.endsWith('/runs') ? { id: 'r1' } : { step: { id: 'st' } },
  }));
  const { outbox } = partsWith({ call } as never);
  const trace = await startTrace(outbox, { subtaskId: 's1', agentModel: 'm' });
  expect(
    await trace?.step({ type: 'command', title: 'x', status: 'completed', refType: 'http', refId: ':4000' }),
  ).toBe('st');
  await trace?.finish('passed');
  // Starting, adding a step and finishing make exactly one request each, in this order. The id
  // from the first answer is part of the later two paths.
  expect(call.mock.calls.map(([request]) => request)).toMatchObject([
    { path: '/project-subtasks/s1/runs', method: 'POST', body: { agentModel: 'm' } },
    { path: '/project-subtasks/runs/r1/steps', body: { refId: ':4000' } },
    { path: '/project-subtasks/runs/r1', method: 'PATCH', body: { status: 'passed' } },
  ]);
  const refusing = partsWith({ call: async () => ({ ok: false, status: 404 }) } as never);
  expect(await startTrace(refusing.outbox, { subtaskId: 's1' })).toBeNull();
  // Without a subtask there is nothing to attach an attempt to, so the result is null even with a
  // willing backend.
  expect(await startTrace(outbox, {})).toBeNull();
});

it('hands over what a step made for the owner', () => {
  const handed = [
    ['report', ''],
    ['html', 'file_edit'],
    ['pdf', 'agent_declared'],
  ];
  const kept = [
    ['image', 'page_check'],
    ['html', ''],
    ['code', 'file_edit'],
  ];
  // Neither value decides alone: html is handed over as a file edit but not without a reference,
  // and a file edit of code is kept back.
  expect(handed.every(([kind = '', ref]) => shouldPromote(kind, ref))).toBe(true);
  expect(kept.some(([kind = '', ref]) => shouldPromote(kind, ref))).toBe(false);
});
