/*
 * Checks how an estimate becomes an aim and a ceiling in minutes, and which roles are told to
 * judge their own work.
 */
import { expect, it } from 'vitest';
import { budgetBlock, checkingBlock, stepBudget } from './step-budget.pure';

it('tells a step its size and who judges its work', () => {
  // Padding is trimmed, unknown sizes give null, and `1h+` keeps an aim of 0 with a ceiling of
  // 120.
  const minutes = ['10m', ' 30m ', '45m', '1h', '1h+', 'about an hour', null].map((size) => {
    const found = stepBudget(size);
    return found && [found.minutes, found.ceilingMs / 60_000];
  });
  expect(minutes).toEqual([[10, 20], [30, 45], [45, 60], [60, 90], [0, 120], null, null]);
  expect(budgetBlock({ estimate: '30m' }).join('\n')).toMatch(
    /about 30 minutes.*\n.*\n.*Do not widen the step.*\n.*STOP and say so/,
  );
  expect(budgetBlock({ estimate: null })).toEqual([]);
  const told = ['web', 'designer', 'devops', 'qa', 'security', 'pm', 'astrologer', null].filter(
    (role) => checkingBlock({ role }).length > 0,
  );
  expect(told).toEqual(['web', 'designer', 'devops']);
});
