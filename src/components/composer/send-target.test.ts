/*
 * Checks what `composeMessage` makes of a text with mention tokens, attached files and context
 * blocks. The cases share one team in which one role and one cloud employee can be addressed and
 * one of each can't; `compose` runs a text against it without files. What can't be sent comes back
 * as an `error` value, so the cases compare results and catch no exceptions.
 */
import { expect, test } from 'vitest';
import type { RoleConfig } from '@/common/agents/agent-config';
import { HostedAgent } from '@/common/records/hosted-agent';
import { listOf, readAs } from '@/common/records/schema';
import { composeMessage, type Teammates } from './send-target.pure';

const designer = {
  id: 'r1',
  role: 'designer',
  agent: 'codex',
  backupAgent: null,
  enabled: true,
} as RoleConfig;
/**
 * `r2` is listed but switched off and `c2` is a draft, so their refusals come from their state,
 * not from an unknown id.
 */
const teammates: Teammates = {
  roles: [designer, { ...designer, id: 'r2', role: 'qa', enabled: false }],
  cloudAgents: readAs(listOf(HostedAgent), [
    { id: 'c1', name: 'Ada', handle: '@ada', status: 'published', model: 'm' },
    { id: 'c2', name: 'Bo', handle: 'bo', status: 'draft' },
  ])!,
};
const compose = (text: string) => composeMessage(text, [], teammates);

test('a message goes to the teammate it names, and its text reads as people write it', () => {
  const message = compose('Ask @[agent:Designer](r1) about @[file:menu.md](/work/menu.md)');
  expect(message).toMatchObject({
    text: expect.stringMatching(/^Ask @?Designer about @?menu\.md$/),
    target: { kind: 'project_role', role: 'designer', agentType: 'codex' },
    mentions: [{ type: 'agent' }, { type: 'file', value: '/work/menu.md' }],
  });
});

test('an employee travels with name and handle, for those who read the message later', () => {
  const message = compose('@[cloud_agent:ada](c1) hello');
  expect(message).toMatchObject({
    target: { kind: 'agent_cloud_employee', cloudAgentId: 'c1' },
    mentions: [{ type: 'cloud_agent', label: 'Ada', handle: 'ada', model: 'm' }],
  });
});

test.each([
  ['two teammates', '@[agent:Designer](r1) @[cloud_agent:Ada](c1)', /one teammate at a time/],
  ['one who was switched off', '@[agent:Tester](r2)', /no longer available in this project/],
  ['an employee who isn’t published', '@[cloud_agent:Bo](c2)', /no longer available/],
])('%s can’t be written to', (_, text, error) => {
  expect(compose(text)).toEqual({ error: expect.stringMatching(error) });
});

test('the same teammate named twice is one addressee', () => {
  // `r1` is the id and `designer` the role of the same teammate, so two different tokens still
  // count as one.
  expect(compose('@[agent:Designer](r1) and @[agent:Designer](designer)')).toHaveProperty(
    'target.role',
    'designer',
  );
});

test('files come with their notes, and what was pointed at stands above the text', () => {
  const files = [{ name: 'a.png', path: '/a.png', note: ' the logo ' }];
  expect(composeMessage('Use it', files, teammates, ['<selected/>'])).toMatchObject({
    text: '<selected/>\n\nUse it',
    mentions: [{ type: 'file', label: 'a.png', value: '/a.png', note: 'the logo' }],
  });
});
