/*
 * Checks the role order, the split of the gated actions and the summary text that readAuthority
 * returns.
 */
import { expect, test } from 'vitest';
import { readAuthority } from './authority-dialog';

const role = (id: string, fields = {}) => ({
  id,
  fs: 'scoped-write' as const,
  cli: [],
  delegate: false,
  ship: false,
  why: '',
  ...fields,
});

test('the rules read in the order of what they allow, and the summary counts them', () => {
  const rules = readAuthority({
    roles: [role('web'), role('qa', { fs: 'read-only' }), role('devops', { ship: true }), role('api')],
    gated: ['b', 'a', 'x'],
    alwaysAsk: ['x', 'alone'],
  });
  // The role that ships comes first and the read-only one last. Between them api precedes web,
  // though web was given first.
  expect(rules.roles.map(({ id }) => id)).toEqual(['devops', 'api', 'web', 'qa']);
  // x is in both inputs and lands in the first list alone.
  expect([rules.always, rules.unlessAuto]).toEqual([
    ['alone', 'x'],
    ['a', 'b'],
  ]);
  expect(rules.summary).toBe(
    '4 roles. 3 actions stop and ask you first; 2 of them ask even when you have said “just do it”.',
  );
  expect(readAuthority({ roles: [role('web')], gated: ['a'], alwaysAsk: [] }).summary).toBe(
    '1 role. 1 action stops and asks you first.',
  );
});
