import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { AGENT_ORDER } from '@/common/agents/agent-catalogue';
import { type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { RolesInjection, TeachingKind, TeachingResult } from '@/common/agents/detection';
import { agentTool } from '@/common/agents/tools';
import { messageOf } from '@/common/text/error-message.pure';
import { brimletFile } from '@/system/home-paths';
import { resolveBundle } from './cli-bundle';
import { blockBody, PRODUCT_BLOCK, ROLES_BLOCK, withBlock } from './guarded-block.pure';
import { changeUserFile } from './user-file';

/**
 * How the agents learn of the `brimlet` command: a skill file for Claude Code, and for everyone else a
 * block in an AGENTS.md that may hold the user's own instructions too. The main agent's file also names
 * the team. Each of our texts is rewritten by itself and leaves the others alone.
 */

/** Where an agent is taught, in a project or for everything the user does. */
export function mainTeachingFile(agent: string, projectDir?: string): { to: string; kind: TeachingKind } {
  const skills = agentTool(agent)?.skillFolder;
  if (skills) return { to: join(projectDir ?? homedir(), skills, 'brimlet/SKILL.md'), kind: 'skill' };
  return { to: projectDir ? join(projectDir, 'AGENTS.md') : brimletFile('AGENTS.md'), kind: 'agents' };
}

export function installTeachingLayer(agent: string, projectDir?: string): TeachingResult {
  const { to, kind } = mainTeachingFile(agent, projectDir);
  const bundle = resolveBundle();
  if (!bundle) return notTaught(agent, 'Brimlet CLI teaching resources are unavailable');
  const from = kind === 'skill' ? bundle.skillMd : bundle.agentsMd;
  try {
    const text = readFileSync(from, 'utf8');
    const copied = changeUserFile(to, (current) =>
      kind === 'skill' ? withRolesOf(current, text) : withBlock(current, PRODUCT_BLOCK, text.trimEnd()),
    );
    return { agent, copied, from, to, kind, ...(kind === 'agents' ? { merged: true } : {}) };
  } catch (error) {
    return { ...notTaught(agent, messageOf(error)), from };
  }
}

export function notTaught(agent: string, error: string): TeachingResult {
  return { agent, copied: false, from: '', to: '', kind: mainTeachingFile(agent).kind, error };
}

/** Brings the user's own teaching files up to the present tool. Makes none that wasn't there. */
export function refreshTeachingLayer(): TeachingResult[] {
  const byFile = new Map(AGENT_ORDER.map((agent) => [mainTeachingFile(agent).to, agent]));
  return [...byFile].filter(([file]) => existsSync(file)).map(([, agent]) => installTeachingLayer(agent));
}

/** A teammate as the main agent hears of it. */
export interface TaughtRole {
  role: string;
  agent: RoleAgent;
  enabled?: boolean;
  instructions?: string;
}

/** Tells the main agent who is in its team. While that can't be found out, what it was told before stays. */
export function injectRoles(
  mainAgent: string,
  roles: readonly TaughtRole[] | undefined,
  projectDir?: string,
): RolesInjection {
  const { to, kind } = mainTeachingFile(mainAgent, projectDir);
  const team = (roles ?? []).filter(({ role, enabled }) => enabled !== false && role);
  try {
    // The team alone would teach nothing of the command it speaks of.
    if (!existsSync(to)) installTeachingLayer(mainAgent, projectDir);
    const body = renderRolesSection(team);
    const changed = changeUserFile(to, (text) =>
      !roles && blockBody(text, ROLES_BLOCK) !== undefined ? text : withBlock(text, ROLES_BLOCK, body),
    );
    return { to, kind, changed, roleCount: team.length };
  } catch (error) {
    return { to, kind, changed: false, roleCount: 0, error: messageOf(error) };
  }
}

/** The skill file is ours whole, but the team was written into it later. */
function withRolesOf(current: string, skill: string): string {
  const roles = blockBody(current, ROLES_BLOCK);
  return roles === undefined ? skill : withBlock(skill, ROLES_BLOCK, roles);
}

function renderRolesSection(team: readonly TaughtRole[]): string {
  // Who nobody set up still has the usual team.
  if (team.length === 0) return '';
  return [
    '## Your Brimlet team',
    '',
    'These teammates take steps of a plan. Hand a step over with `brimlet task subtask add "<title>" --role <role>`.',
    '',
    ...team.map(({ role, agent, instructions }) => {
      // On one line, so that nothing in a briefing can end this block.
      const briefing = instructions?.replace(/\s+/g, ' ').trim();
      return `- ${role} (${toRoleAgent(agent)})${briefing ? `: ${briefing}` : ''}`;
    }),
  ].join('\n');
}
