/*
 * Works out whether a step handed work to another agent, and gathers what is known of it. Three
 * sources are tried in order, and the first that fits decides: a brimlet_subagent record, a
 * command line that starts an agent, and the step type subtask. Null means that nothing was handed
 * over.
 */
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { detectSubagentCommand } from '@/common/steps/subagent-command.pure';

/** An agent that a step handed work to. */
export interface StepSubagent {
  agent: RoleAgent;
  /** A teammate of the project, another tool of this computer, or the agent's own helper. */
  kind: 'role' | 'cli' | 'internal';
  name: string;
  role?: string;
  prompt?: string;
  /** As far as they were kept. */
  actions: readonly { type: string; title: string; status: string }[];
  actionCount: number;
  /** Its last words. */
  summary?: string;
}

type Handed = Pick<ConversationStep, 'type' | 'input' | 'output' | 'agent'>;

export function stepSubagent({ type, input, output, agent }: Handed): StepSubagent | null {
  // The record in the output is preferred to the one in the input, which still fills in a missing
  // role or prompt below. Actions, their count and the summary come from the output alone.
  const told = isRecord(output?.brimlet_subagent) ? output.brimlet_subagent : null;
  const asked = isRecord(input?.brimlet_subagent) ? input.brimlet_subagent : null;
  const tag = told ?? asked;
  if (tag) {
    // Asking a tool for its version hands nothing over.
    if (tag.probe === true) return null;
    const actions = actionsOf(told?.actions);
    return {
      ...named(firstText(tag.agent)),
      kind: tag.kind === 'role' ? 'role' : 'cli',
      role: firstText(tag.role, asked?.role),
      prompt: firstText(tag.prompt, asked?.prompt),
      actions,
      actionCount: typeof told?.actionCount === 'number' ? told.actionCount : actions.length,
      summary: firstText(told?.summary),
    };
  }
  const command = detectSubagentCommand(firstText(input?.command, input?.cmd));
  if (command) {
    // A probe ends the search here, so even a subtask step is not tried any further.
    if (command.probe) return null;
    return { ...named(command.agent), kind: 'cli', prompt: command.prompt, actions: [], actionCount: 0 };
  }
  if (type !== 'subtask') return null;
  return {
    ...named(agent),
    kind: 'internal',
    role: firstText(input?.subagent_type),
    prompt: firstText(input?.prompt, input?.description, input?.task),
    actions: [],
    actionCount: 0,
  };
}

function named(id: string | null | undefined) {
  // A missing id becomes an empty string, so toRoleAgent is always given text.
  const agent = toRoleAgent(id ?? '');
  return { agent, name: roleAgentName(agent) };
}

function actionsOf(list: unknown): StepSubagent['actions'] {
  if (!Array.isArray(list)) return [];
  // An entry without a title vanishes, as an empty array flattens to nothing; a missing type or
  // status gets a default.
  return list.flatMap((entry) => {
    const title = isRecord(entry) && firstText(entry.title);
    if (!title) return [];
    return {
      title,
      type: firstText(entry.type) ?? 'tool_call',
      status: firstText(entry.status) ?? 'completed',
    };
  });
}
