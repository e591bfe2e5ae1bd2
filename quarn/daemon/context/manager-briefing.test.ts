/*
 * Checks the texts a manager gets before planning, and the lookup of app kinds that one of them is
 * built from. The two text builders are pure, so their cases pass plain input and look for phrases
 * that must or must not appear. The lookup keeps its last good answer per project in module state,
 * so its case is one sequence in which each call depends on those before it.
 */
import { expect, it, vi } from 'vitest';
import type { AgentUsage } from '@/common/agents/detection';
import { answeringCloud } from '@/test/answering-cloud';
import { matchmakingBlock } from './agent-matchmaking.pure';
import { appTypePlaybook } from './app-type-playbook.pure';
import { fetchProjectAppTypes } from './project-app-types';

const used = (...percent: number[]) =>
  ({
    status: 'ok',
    planLabel: 'Max',
    windows: percent.map((usedPercent) => ({ label: `${usedPercent}`, usedPercent })),
  }) as AgentUsage;

it('tells the manager who is here, how much of each plan is left, and what the owner set up', () => {
  const block = matchmakingBlock({
    installed: ['claude_code', 'codex', 'unheard_of'],
    availability: [{ agentId: 'codex', state: 'resting', note: 'hit its rate limit 4 minutes ago' }],
    usage: { claude: used(50, 97, 80) },
    roles: [
      { role: 'designer', agent: 'codex', model: 'gpt-5', effort: 'high', enabled: true },
      { role: 'architect', agent: 'codex', enabled: false },
      { role: ' ', agent: 'copilot', enabled: true },
    ],
  });
  // The usage is filed under `claude`, the detector's id, and is still found for `claude_code`. Of
  // 50, 97 and 80 used, the two fullest windows are shown, fullest first; each label is the used
  // percentage, hence "97 3% left".
  expect(block).toMatch(
    /\n {2}- claude_code \(Claude Code\) — .*opus.* PLAN LEFT — Max: 97 3% left, 80 20% left\.\n/,
  );
  expect(block).toMatch(/\n {2}- codex .* NOT RIGHT NOW: it hit its rate limit 4 minutes ago\.\n/);
  expect(block).toContain('\n  - designer — codex, gpt-5, high effort\n  - architect — NOT ON THIS TEAM.');
  expect(block).toContain('ONE OF THEM IS NEARLY OUT.');
  expect(block).not.toMatch(/unheard_of|copilot/);

  // 20.5 left is shown rounded as 21, but the warning compares the unrounded figure with 20, so it
  // stays away.
  const alone = matchmakingBlock({ installed: ['claude_code'], usage: { claude_code: used(79.5) } });
  expect(alone).toContain('79.5 21% left');
  expect(alone).not.toMatch(/NEARLY OUT|codex|THE TEAM/);
  const unread = { ...used(99), status: 'unavailable' as const };
  expect(matchmakingBlock({ installed: ['codex'], usage: { codex: unread } })).not.toMatch(
    /PLAN LEFT|NEARLY/,
  );
  expect(matchmakingBlock({ installed: ['unheard_of'] })).toBeUndefined();
});

// Each row holds the types, then phrases that must appear, then phrases that must not. Desktop
// gets no line of its own, yet as a client it still brings up the backend rule.
it.each<[string[], string[], string[]]>([
  [['web', 'cron'], ['`--role web`'], ['BACKEND', 'CAN OPEN', 'emoji', 'cron']],
  [
    ['api-hono', 'python'],
    ['`--role api`', '`--role python`', 'NOTHING THE OWNER CAN OPEN'],
    ['console errors'],
  ],
  [
    ['api-hono'],
    ['PLAN A CONSOLE', '--app-type web', 'cannot stop a bot'],
    ['NEEDS A BACKEND', '--app-type api'],
  ],
  [
    ['mobile'],
    ['watch out:', 'emoji', 'HAS NO BACKEND YET', '`--role api`'],
    ['CAN OPEN', 'already has one'],
  ],
  [['web', 'desktop'], ['HAS NO BACKEND YET'], ['- desktop']],
  [
    ['mobile', 'api-python'],
    ['already has one', 'Never add a credential'],
    ['HAS NO BACKEND', 'CAN OPEN'],
  ],
])('says what finishes a step in a project with %j', (types, said, left) => {
  const block = appTypePlaybook(types);
  for (const words of said) expect(block).toContain(words);
  for (const words of left) expect(block).not.toContain(words);
});

it('has nothing to say about kinds that are no longer built', () => {
  expect(appTypePlaybook(['worker', 'cron', 'python-script-flow', 'desktop', 'x'])).toBeUndefined();
});

it('knows the kinds of app in a project also while the cloud is out of reach', async () => {
  let answer: unknown = { ok: false };
  const call = vi.fn(async () => answer);
  const at = (now: number) => fetchProjectAppTypes(answeringCloud(call), 'p1', now);
  expect(await at(0)).toEqual([]);
  const rows = [
    { id: 'd', type: 7 },
    { id: 'a', type: 'cron ' },
    { id: 'b', type: 'cron' },
    { id: 'c', type: 'api', framework: 'fastapi' },
    {},
  ];
  answer = { ok: true, data: rows };
  // The failed first call stored nothing, so this one asks again. The padded `cron ` merges with
  // `cron`, and rows without a usable type vanish.
  expect(await at(1)).toEqual(['cron', 'api-python']);
  answer = { ok: true, data: 'broken' };
  // The answer from time 1 is 59,999 ms old here, so the count stays at 2. One millisecond later
  // it has expired: the cloud is asked again, and the unreadable reply leaves the old kinds
  // standing.
  expect([await at(60_000), call.mock.calls.length]).toEqual([['cron', 'api-python'], 2]);
  expect([await at(60_001), call.mock.calls.length]).toEqual([['cron', 'api-python'], 3]);
});
