import { roleAgentName } from '@/common/agents/agent-catalogue';
import type { RoleConfig } from '@/common/agents/agent-config';
import { isRoleAgent, type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import type { AgentUsage } from '@/common/agents/detection';
import { AGENT_TOOLS } from '@/common/agents/tools';
import type { ModelTier } from '@/common/agents/tools/agent-tool';
import type { AgentAvailability } from '@/quarn/daemon/agents/agent-availability';
import { blockedModelsLine } from '@/quarn/daemon/agents/model-policy';

/**
 * What the manager is told about who should do which step: what each agent on this computer is good at, how much of its
 * plan is left, and what a step is worth. The owner's team decides where the manager has no reason to.
 */

/** By the shape of the work, not by who does it. */
const WORK_GUIDE: readonly { work: string; tier: ModelTier; effort: string }[] = [
  { work: 'a version bump, dependency fix, config or copy change', tier: 'balanced', effort: 'low' },
  { work: 'a bug with a known cause, or a small change in one file', tier: 'balanced', effort: 'low' },
  { work: 'a feature across several files in one app', tier: 'balanced', effort: 'medium' },
  {
    work: 'reshaping the data model, auth, money, or anything that migrates live data',
    tier: 'frontier',
    effort: 'high',
  },
  {
    work: 'an incident: something is broken in production and nobody knows why',
    tier: 'frontier',
    effort: 'high',
  },
  { work: 'checking, reviewing, walking through screens, summarising data', tier: 'economy', effort: 'low' },
  { work: 'docs, notes or a report about work that is done', tier: 'economy', effort: 'low' },
];

/** A plan window with this much left, in percent, counts as nearly used up. */
const LOW_PLAN_PERCENT = 20;

export interface MatchmakingInput {
  /** Ids as a team stores them, in the order to list them. */
  installed: readonly string[];
  availability?: readonly AgentAvailability[];
  /** By the id that detection reports. */
  usage?: Readonly<Record<string, Pick<AgentUsage, 'status' | 'windows' | 'planLabel'> | undefined>>;
  roles?: readonly Pick<RoleConfig, 'role' | 'agent' | 'model' | 'effort' | 'enabled'>[];
}

export function matchmakingBlock(input: MatchmakingInput): string | undefined {
  const { availability = [], usage = {}, roles = [] } = input;
  const agents = input.installed.filter(isRoleAgent);
  if (agents.length === 0) return undefined;
  const usageOf = (id: string) => usage[id] ?? usage[toDetectorId(id)];
  const team = roles.filter(({ role }) => role.trim());
  return [
    'CHOOSING WHO RUNS EACH STEP. Every step runs on an agent, a model and an effort. The team that the owner set up decides all three, and is right most of the time. You know what each step is, so you may give a single step a runner of its own:',
    '  `brimlet task subtask add "<title>" --role <role> --agent <cli> --model <model> --effort <level>`',
    'The same options work on `brimlet task subtask update <id>`. Each stands for itself: set only those you mean.',
    'ON THIS MACHINE:',
    ...agents.map((id) => {
      const note = availability.find(({ agentId }) => agentId === id)?.note;
      return `${agentLine(id)}${planLeft(usageOf(id))}${note ? ` NOT RIGHT NOW: it ${note}.` : ''}`;
    }),
    agents.some((id) => isNearlyOut(usageOf(id))) &&
      'ONE OF THEM IS NEARLY OUT. Spread the plan: give long, expensive steps to an agent with room, and leave short ones where they are. When you move a step for this reason, say so in its detail. The owner should learn of the limit from the plan, not from a step that dies halfway.',
    team.length > 0 &&
      'THE TEAM THE OWNER CONFIGURED. This is what a step runs on when you leave the options off. Override it only where a step needs what its row cannot give.',
    ...team.map(teamLine),
    'WHAT A STEP IS WORTH:',
    ...WORK_GUIDE.map(({ work, tier, effort }) => `  - ${work} → ${tier} model, ${effort} effort`),
    `NEVER DELEGATE TO: ${blockedModelsLine()}.`,
    'THE RULES. Whenever you override, say why in the subtask\'s detail: a few words such as "checking step, cheap model" are enough, and let the owner disagree. Never override to the frontier model at high effort just to be safe: every step is a process of its own that pays for its own context. Never pick an agent that is not on this machine. Where a role\'s row fits the step, leave every option off and say nothing. An override OUTRANKS what the owner chose, so set one only when you can name what the row lacks.',
  ]
    .filter(Boolean)
    .join('\n');
}

/** By the id that a team stores, which is the one `--agent` takes. */
function agentLine(id: RoleAgent): string {
  const { strengths, models, efforts, note } = AGENT_TOOLS[id].planning;
  const tiers = Object.entries(models ?? {}).map((tier) => tier.join('='));
  return [
    `  - ${id} (${roleAgentName(id)}) — ${strengths}.`,
    ...(tiers.length > 0 ? [`Models: ${tiers.join(', ')}.`] : []),
    ...(efforts ? [`Effort: ${efforts.join('|')}.`] : []),
    note,
  ].join(' ');
}

/** Roles by id, since that is what `--role` takes. */
function teamLine({
  role,
  enabled,
  agent,
  model,
  effort,
}: Required<MatchmakingInput>['roles'][number]): string {
  if (!enabled) {
    return `  - ${role} — NOT ON THIS TEAM. Work given to this role falls back to the agent of this conversation; prefer a role that is on the team.`;
  }
  const runner = [agent, model, effort && `${effort} effort`].filter(Boolean).join(', ');
  return `  - ${role} — ${runner || 'no runner set; uses the default'}`;
}

type Usage = Required<MatchmakingInput>['usage'][string];

/** The fullest windows, as what is left of them; nothing when that can't be read. */
function planLeft(usage: Usage): string {
  if (usage?.status !== 'ok' || usage.windows.length === 0) return '';
  const left = usage.windows
    .toSorted((a, b) => b.usedPercent - a.usedPercent)
    .slice(0, 2)
    .map(({ label, usedPercent }) => {
      const percent = Math.min(100, Math.max(0, Math.round(100 - usedPercent)));
      return `${label} ${percent}% left`;
    });
  return ` PLAN LEFT — ${usage.planLabel ? `${usage.planLabel}: ` : ''}${left.join(', ')}.`;
}

const isNearlyOut = (usage: Usage) =>
  usage?.status === 'ok' && usage.windows.some(({ usedPercent }) => 100 - usedPercent <= LOW_PLAN_PERCENT);
