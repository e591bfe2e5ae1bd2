/*
 * Checks the headline, summary, tone, starter questions and tool icons against small made-up
 * shapes. One agent has just the built-in channel and another has customer channels, so the same
 * tools show both sides of the summary and the tone.
 */
import { expect, test } from 'vitest';
import type { AgentShape } from '@/common/apps/agent-shape';
import {
  agentHeadline,
  agentSummary,
  agentTone,
  starterPrompts,
  toolIconKey,
} from './agent-shape-labels.pure';

const tool = (name: string, description: string | null = null) => ({ name, description, approval: null });
const channel = (id: string, builtIn = false) => ({ id, route: `/${id}`, builtIn });
/**
 * The defaults are an agent that is set up, has 50 words of instructions and can be reached
 * through the built-in channel alone. Each case overrides what it is about; the cast allows fields
 * that hold less than the real type asks for.
 */
const shape = (fields: Partial<AgentShape>) =>
  ({
    scaffolded: true,
    purpose: null,
    instructionWords: 50,
    tools: [],
    skills: [],
    channels: [channel('qel', true)],
    ...fields,
  }) as unknown as AgentShape;

test('an agent app says where it answers and what it can do', () => {
  // The second description has 61 characters, one too many to quote, so its question comes from
  // the name.
  const tools = [tool('lookupOrder', 'Look up an order.'), tool('cancel_order', 'x'.repeat(61))];
  const inside = shape({ tools, skills: ['returns'] });
  expect(agentHeadline(inside)).toBe('Can do 2 things, but has not been told what it is for.');
  expect(agentSummary(inside)).toEqual([
    'Testable here, not connected to customers yet',
    '2 things it can do',
    '1 skill',
  ]);
  expect(starterPrompts(inside)).toEqual(['Can you look up an order?', 'Can you cancel order?']);
  expect(starterPrompts(shape({ tools: [tool('text', 'SMS a guest')] }))).toEqual(['Can you SMS a guest?']);
  // Covers a known id in another case, a small-letter id and an unknown one.
  const open = shape({ tools, channels: ['Slack', 'sms', 'teams'].map((id) => channel(id)) });
  expect(agentSummary(open)[0]).toBe('Answers on Slack, SMS and teams');
  expect(
    [inside, open, shape({ tools, instructionWords: 0 }), shape({ scaffolded: false })].map(agentTone),
  ).toEqual(['attention', 'passed', 'failed', 'idle']);
  // "cancel_order" and "lookupOrder" each fit two rows, so these cases fix the order of the table.
  expect(['cancel_order', 'lookupOrder', 'findPeople', 'weather'].map(toolIconKey)).toEqual([
    'undo',
    'package',
    'search',
    'generic',
  ]);
});
