/*
 * Checks the id translation, the proposed main agent and the completeness of the tool table
 * against the real `AGENT_TOOLS`, so a newly added tool is covered without a change here.
 */
import { existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { defaultMainAgent, newRoleId, toDetectorId, toRoleAgent } from './agent-ids.pure';
import { AGENT_TOOLS } from './tools';

it('translates between the two vocabularies and runs unknown agents on Claude Code', () => {
  expect(['claude', 'claude_code', 'copilot', 'gemini', ''].map(toRoleAgent)).toEqual([
    'claude_code',
    'claude_code',
    'copilot',
    'claude_code',
    'claude_code',
  ]);
  expect([toDetectorId('claude_code'), toDetectorId('brimlet_code')]).toEqual(['claude', 'brimlet_code']);
  // The random part may be shorter than eight characters when the fraction has few digits.
  expect(newRoleId()).toMatch(/^role_[a-z\d]{1,8}$/);
});

it('proposes the first installed agent, never the one that costs credit', () => {
  const installed = (...ids: string[]) => defaultMainAgent(ids.map((id) => ({ id, installed: true })));
  // Copilot is listed first here, yet codex wins: the order of `ROLE_AGENTS` decides, not that of
  // detection.
  expect(installed('copilot', 'codex', 'brimlet_code')).toBe('codex');
  expect(installed('claude')).toBe('claude_code');
  expect(installed('brimlet_code')).toBeNull();
  expect(defaultMainAgent(undefined)).toBeNull();
});

it('has a picture of every agent, and a place of its own for each among the backups', () => {
  const tools = Object.values(AGENT_TOOLS);
  const pictures = tools.flatMap(({ icon, iconDark = icon }) => [icon, iconDark]);
  expect(pictures.filter((path) => !existsSync(`public${path}`))).toEqual([]);
  // A place used twice would make the set smaller than the list.
  expect(new Set(tools.map((tool) => tool.backupPlace)).size).toBe(tools.length);
});
