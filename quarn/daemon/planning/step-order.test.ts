/*
 * Pins down the ordering rules of a plan with small plans written as text, which `plan` turns into
 * steps. The cases go from phase order and its wording, through circles and missing dependencies,
 * to the standing of a whole plan and very long chains. Lists of ids are compared in plan order,
 * so the order of the strings matters.
 */
import { expect, it } from 'vitest';
import {
  danglingDeps,
  dependsOn,
  isOver,
  type OrderedStep,
  phaseBlockers,
  phaseHoldReason,
  phaseRank,
  planCycles,
  standOf,
  unreachableSteps,
} from './step-order';

/** "id:role:status < dependencies", all but the id optional. */
const plan = (...steps: string[]): OrderedStep[] =>
  steps.map((text) => {
    const [own = '', after = ''] = text.split('<');
    // An empty role still needs its colon: "a::failed" gives role null and status "failed".
    const [id = '', role = '', status = 'todo'] = own.trim().split(':');
    return { id, role: role || null, status: status || 'todo', dependsOn: after.split(' ').filter(Boolean) };
  });
const blockers = (steps: OrderedStep[]) =>
  steps.map((step) =>
    phaseBlockers(steps, step)
      .map(({ id }) => id)
      .join(),
  );

it('runs a project in its order, unless the plan says otherwise', () => {
  expect(['designer', 'web', 'qa', 'devops', 'pm', 'toString', null].map(phaseRank)).toEqual([
    0,
    1,
    2,
    3,
    null,
    null,
    null,
  ]);
  expect(blockers(plan('a:architect', 'b:api', 'c:web'))).toEqual(['', 'a', 'a']);
  // An accepted step holds nobody, and "pm" has no rank, so d neither waits nor holds up e.
  expect(blockers(plan('a:architect:accepted', 'b:api', 'c:qa', 'd:pm', 'e:devops'))).toEqual([
    '',
    '',
    'b',
    '',
    'b,c',
  ]);
  // A redesign that was planned after a spike, directly and through another step.
  expect(blockers(plan('spike:web', 'redraw:designer < spike'))).toEqual(['', '']);
  // The redraw reaches the spike by way of look, so it can't hold the spike in turn.
  expect(blockers(plan('spike:web', 'look:qa < spike', 'redraw:designer < look'))[0]).toBe('');
  const reason = phaseHoldReason(plan('a:architect'));
  expect(reason).toBe('waiting because the design and architecture are still being settled');
  expect(phaseHoldReason(plan('a:web', 'b:api'))).toMatch(/still being built \(2 steps\)$/);
  // The failed step is dropped before the phase is chosen and the steps are counted, which leaves
  // b alone and no number.
  expect(phaseHoldReason(plan('a:architect:failed', 'b:api'))).toMatch(/still being built$/);
  expect(phaseHoldReason(plan('a:web:failed'))).toBe('waiting because earlier work has failed');
});

it('finds steps that can never start, and why', () => {
  // d waits for the circle but isn't part of it.
  expect(planCycles(plan('a < c', 'b < a', 'c < b', 'd < a'))).toEqual(['a', 'b', 'c']);
  expect(planCycles(plan('a < a', 'b < ghost'))).toEqual(['a']);
  // Two ways lead from d to a; meeting a again is no circle, because it has already left the
  // current path.
  expect(planCycles(plan('a', 'b < a', 'c < a', 'd < b c'))).toEqual([]);
  expect(danglingDeps(plan('a < ghost', 'b < a'))).toEqual(['a']);
  expect(dependsOn(plan('a < b', 'b < a'), 'a', 'nobody')).toBe(false);
  expect(unreachableSteps(plan('a::failed', 'b < a', 'c < b', 'd'))).toEqual(['b', 'c']);
  expect(unreachableSteps(plan('a::ready', 'b < a', 'c < b'))).toEqual([]);
  expect(unreachableSteps(plan('a < ghost', 'b < a', 'x < y', 'y < x'))).toEqual(['a', 'b', 'x', 'y']);
  const over = ['todo', 'working', 'ready', 'accepted', 'archived', 'failed'].filter((status) =>
    isOver({ status }),
  );
  expect(over).toEqual(['ready', 'accepted', 'archived', 'failed']);
});

it('a plan is over once a failure holds up all that is left of it, also by the order of every project', () => {
  const stand = (...steps: string[]) => {
    const { isThrough, state, stuck } = standOf(plan(...steps));
    return [isThrough, state, stuck.join()];
  };
  // b and c are held by phase alone; d has no role and follows a round later, once c counts as
  // lost.
  expect(stand('a:architect:failed', 'b:web', 'c:qa', 'd < c')).toEqual([true, 'failed', 'b,c,d']);
  // The failure already decides the state, but c has no phase and can still start.
  expect(stand('a:web:ready', 'b:api:failed', 'c:pm')).toEqual([false, 'failed', '']);
  expect(stand('a:web:ready', 'b:api', 'c:qa')).toEqual([false, 'todo', '']);
  expect(stand('a:web:ready', 'b:qa:accepted')).toEqual([true, 'ready', '']);
});

it('walks a plan of any length', () => {
  const chain = Array.from({ length: 5_000 }, (_, i) => `s${i}${i > 0 ? ` < s${i - 1}` : ''}`);
  expect(planCycles(plan(...chain))).toEqual([]);
  // Closing the chain makes one path of 5,000 steps from s0, which a recursive walk would turn
  // into as many nested calls.
  expect(planCycles(plan('s0 < s4999', ...chain.slice(1)))).toHaveLength(5_000);
});
