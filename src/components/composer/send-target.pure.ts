/*
 * Works out who a written message goes to and builds the message that is sent. The text's mentions
 * are checked against the teammates passed in, which gives one target, none, or an error that ends
 * composing before anything is built. An answer takes the same path from a role instead of a text,
 * but without passing on an error. Nothing is kept between calls, so a result is as current as the
 * lists handed in.
 */
import type { RoleConfig } from '@/common/agents/agent-config';
import {
  answerMention,
  type Mention,
  parseMentions,
  stripMentions,
} from '@/common/mentions/mention-tokens.pure';
import type { HostedAgent } from '@/common/records/hosted-agent';
import type { MessageMention } from '@/common/records/mention';
import { roleLabel } from '@/common/tasks/roles.pure';

/** The one a message is addressed to; without a target it goes to the task's manager. */
export type MessageTarget =
  | {
      kind: 'project_role';
      roleId: string;
      role: string;
      label: string;
      agentType: string;
      model?: string;
      effort?: string;
    }
  | {
      kind: 'agent_cloud_employee';
      roleId: string;
      role: string;
      label: string;
      agentType: 'agent-cloud';
      model?: string;
      cloudAgentId: string;
      identity: Partial<MessageMention> & { id: string; name: string; role: 'Employee'; handle: string };
    };

/**
 * An empty object means that nobody was addressed, which is no error. The undefined `error` in the
 * first form lets a check of that field tell the two apart.
 */
type Resolution = { target?: MessageTarget; error?: undefined } | { target?: undefined; error: string };

export interface Teammates {
  roles: readonly RoleConfig[];
  cloudAgents: readonly HostedAgent[];
}

/**
 * A handle or name of mere spaces doesn't count. `employeeTarget` relies on this check when it
 * reads the handle without testing for null.
 */
export const isEmployee = ({ variant, status, handle, name }: HostedAgent) =>
  variant === 'EMPLOYEE' && status === 'published' && Boolean(handle?.trim() && name.trim());

function resolveTarget(mentions: readonly Mention[], { roles, cloudAgents }: Teammates): Resolution {
  // Disabled roles are passed over, so mentioning one ends in the same error as mentioning one
  // that doesn't exist.
  const roleNamed = (name: string) =>
    roles.find((one) => one.enabled && one.role && [one.id, one.role].includes(name));
  // A teammate goes by an id and by a role.
  const addressed = new Map(
    mentions
      .filter(({ type }) => type === 'agent' || type === 'cloud_agent')
      .map((mention) => [`${mention.type}:${roleNamed(mention.value)?.id ?? mention.value}`, mention]),
  );
  // Keys use the role's id where one is found: for a role with id "r1" and role "qa", mentions of
  // both give "agent:r1" and count as one teammate.
  const [mention] = addressed.values();
  if (!mention) return {};
  if (addressed.size > 1) {
    return { error: 'Send to one teammate at a time. Remove one agent mention and try again.' };
  }
  if (mention.type === 'cloud_agent') {
    const agent = cloudAgents.find(({ id }) => id === mention.value);
    if (agent && isEmployee(agent)) return { target: employeeTarget(agent) };
    return { error: 'That Zeraz Urova employee is no longer available. Choose another employee.' };
  }
  const role = roleNamed(mention.value);
  if (!role) {
    return { error: 'That teammate is no longer available in this project. Choose another agent.' };
  }
  return {
    target: {
      kind: 'project_role',
      roleId: role.id,
      role: role.role,
      label: roleLabel(role.role),
      agentType: role.agent,
      model: role.model,
      effort: role.effort,
    },
  };
}

/**
 * Expects an agent that passed `isEmployee`.
 */
function employeeTarget(agent: HostedAgent): MessageTarget {
  const name = agent.name.trim();
  // Blank details are left out entirely, so that spreading them later can't put empty values over
  // those of a mention.
  const details = (['description', 'imageUrl', 'provider', 'model'] as const).flatMap((key) => {
    const value = agent[key]?.trim();
    return value ? [[key, value] as const] : [];
  });
  return {
    kind: 'agent_cloud_employee',
    roleId: agent.id,
    role: agent.role || 'employee',
    label: name,
    agentType: 'agent-cloud',
    model: agent.model ?? undefined,
    cloudAgentId: agent.id,
    identity: {
      id: agent.id,
      name,
      role: 'Employee',
      handle: agent.handle!.trim().replace(/^@/, ''),
      ...Object.fromEntries(details),
    },
  };
}

/** Sends an answer to the teammate who asked; the manager hears everything else anyway. `asks`: what it answers. */
export function answerTo(
  role: string | null | undefined,
  teammates: Teammates,
  asks?: readonly string[],
): Pick<ComposedMessage, 'mentions' | 'target'> {
  // No target means the manager, so the role "pm" needs no lookup; a mention is added only if
  // there are questions to name.
  if (!role || role === 'pm') return { mentions: asks?.length ? [answerMention(asks)] : [] };
  const mention: Mention = { type: 'agent', label: roleLabel(role), value: role };
  // The manager speaks for a teammate who has left.
  return {
    mentions: [{ ...mention, asks: asks && [...asks] }],
    target: resolveTarget([mention], teammates).target,
  };
}

export interface AttachedFile {
  name: string;
  path: string;
  note?: string;
}

/** A message as it leaves the composer: the text as people read it, and apart from it what it mentions. */
export interface ComposedMessage {
  text: string;
  mentions: MessageMention[];
  target?: MessageTarget;
}

/**
 * Mentions are read before they are stripped from the text, and files follow them as mentions
 * whose value is the path.
 */
export function composeMessage(
  written: string,
  files: readonly AttachedFile[],
  teammates: Teammates,
  contextBlocks: readonly string[] = [],
): ComposedMessage | { error: string } {
  const source = written.trim();
  const mentions = parseMentions(source);
  const resolution = resolveTarget(mentions, teammates);
  if (resolution.error !== undefined) return { error: resolution.error };
  const { target } = resolution;
  // A message of nothing but mentions would be empty once stripped, so its source is sent instead.
  // Context blocks come first, each set off by a blank line.
  return {
    text: [...contextBlocks, stripMentions(source) || source].join('\n\n'),
    mentions: [
      ...mentions.map((mention) => enriched(mention, target)),
      ...files.map(({ name, path, note }) => ({
        type: 'file',
        label: name,
        value: path,
        ...(note?.trim() && { note: note.trim() }),
      })),
    ],
    target,
  };
}

/** Later readers of the message show the hosted agent's face without asking for it. */
function enriched(mention: Mention, target: MessageTarget | undefined): MessageMention {
  // `resolveTarget` lets just one teammate through, so a cloud mention beside an employee target
  // is that employee.
  if (mention.type !== 'cloud_agent' || target?.kind !== 'agent_cloud_employee') return mention;
  // The id is dropped because the mention's value carries it already, and the name becomes the
  // label.
  const { id: _, name, ...identity } = target.identity;
  return { ...mention, label: name, ...identity };
}
