import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';

/** For a teammate that does one step of a plan. */

export const PROMISED = `CHECKING WHAT WAS PROMISED: this task may belong to a phase with acceptance criteria, sentences the owner wrote. \`brimlet goal show <id>\` shows them. When your work makes one true, say so: \`brimlet goal check <goalId> <criterionId> --phase "<phase>" --pass --note "<what you actually checked>"\`; a pass needs its note. When you find one that isn't true, use \`--fail --note "<what is wrong>"\`. Leave alone what you did not check.`;

/** Nobody may be sent who could change something, so only the reading form is taught. */
export const sendSomeoneToLook = (agents: readonly string[]) =>
  `Sending someone to look: another agent can find something out for you that lies outside your step's own files, such as what an earlier step produced, whether a page renders or how a module behaves: \`brimlet agent spawn <agent> "<what to find out>" --read-only [--instructions "<what to focus on>"]\`. The agent is one of: ${(agents.length > 0 ? agents : ROLE_AGENTS.slice(0, 2)).join(', ')}. It can only read, so no approval is needed. Whatever changes something is your own work.`;
