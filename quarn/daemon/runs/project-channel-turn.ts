import { appendFileMentions, fileMentionLines } from '@/common/mentions/file-mentions.pure';
import { PLAN_RULES } from '@/common/tasks/planning-rules.pure';
import { CATEGORY_META } from '@/common/tasks/task-vocabulary.pure';
import { inOneLine } from '@/common/text/text-clamp.pure';
import { allOf } from '@/common/text/title-case.pure';

/** What a turn in a project channel is called, and what its agent is told. */

/** Apart from conversations, tasks and steps; a channel has one turn at a time. */
export const projectChannelRunKey = (channelId: string) => `channel:${channelId}`;

/**
 * Which message a turn answers and with whose rights. The manager's verbs of the command-line tool are only for a turn
 * that addressed nobody.
 */
export const projectChannelOrigin = (channelId: string, messageId: string, role?: string) => ({
  projectChannelId: channelId,
  projectChannelMessageId: messageId,
  cliRole: role || 'pm',
});

const MAX_HISTORY = 12_000;
/** What an agent says may come from a page or a letter; there it must not pass for a message of the owner's. */
const OWNERS_LINE = /^(?=[^\w\n]*user[^\w\n]*:)/gim;

/** A message, as far as others are told of it. */
export interface Said {
  id?: string;
  authorKind: string;
  agentRole?: string | null;
  agentType?: string | null;
  content: string;
  attachments?: readonly Filed[];
  /** Files among them are still there to be opened. */
  mentions?: unknown;
  /** The message that an agent was answering as this was said to it. */
  saidFor?: string;
}

interface Filed {
  resourceType: string;
  task?: { key: string | null; title: string } | null;
}

/** What was said in the channel before this message; the latest part when it was much. */
export function formatProjectChannelHistory(
  messages: readonly Said[],
  currentMessageId: string,
): string | undefined {
  const entries = messages.flatMap((message) => {
    const { id, authorKind, agentRole, agentType, content, attachments = [], mentions } = message;
    if (id === currentMessageId) return [];
    const isAgent = authorKind === 'agent';
    const text = content.trim();
    const said = isAgent ? text.replace(OWNERS_LINE, '> ') : text;
    const body = [said, ...attachments.flatMap(taskLine), ...fileMentionLines(mentions)]
      .filter(Boolean)
      .join('\n');
    const speaker = isAgent ? agentRole || agentType || 'Agent' : 'User';
    return body ? `${speaker}: ${body}` : [];
  });
  return entries.join('\n\n').slice(-MAX_HISTORY) || undefined;
}

/**
 * What others said since the message that an agent's session answered last. Messages that came while it was at work, and
 * answers of its teammates, never reached it.
 */
export function formatMissedTalk(
  messages: readonly Said[],
  currentMessageId: string,
  { heard, agentRole = 'pm', agentType }: { heard: string; agentRole?: string; agentType: string },
): string | undefined {
  const since = messages.slice(messages.findIndex(({ id }) => id === heard) + 1);
  const ofOthers = since.filter(
    (message) =>
      message.saidFor !== heard && (message.agentRole !== agentRole || message.agentType !== agentType),
  );
  return formatProjectChannelHistory(ofOthers, currentMessageId);
}

function taskLine({ resourceType, task }: Filed): string[] {
  if (resourceType !== 'task') return [];
  return [task ? `[Task ${task.key ?? ''}: ${inOneLine(task.title)}]` : '[Task attachment]'];
}

export const appendProjectChannelFileMentions = appendFileMentions;

const PM_INSTRUCTIONS = `YOU ANSWER IN A PROJECT CHANNEL, as the project's manager. Filing work as tasks is the one change you make in this turn. You never implement, build or deploy anything yourself: what you were told above about doing so is for the teammates who get the work.

WHEN IT IS WORK
- Answer simple questions and casual discussion; don't make tasks of them.
- When the request is unclear, ask one question in place of filing an empty task.
- Two or more deliveries that the owner would notice are a goal: \`brimlet goal create "<title>" --outcome "<what will be different>" --phase "<name>" --criterion "<what is true then>"\`, with 2 to 6 phases that each end in an outcome. File the task of the present phase only and let the goal keep track of the rest. A goal is nothing the owner has to approve before you can plan; never present it that way.

HOW WORK IS FILED
- First the task: \`brimlet task create "<title>" --detail "<what is wanted>"\`, with \`--goal <id> --phase "<name>"\` when it belongs to a goal. It prints the id of the task. When the work changes an app of the project, name that app with \`--app <id>\`, so that the owner finds it beside the work; \`brimlet urls --json\` prints the ids.
- Then each subtask: \`brimlet task subtask add "<title>" --task <returned-task-id> --role <role> --kind <kind> --detail "<brief>" --app <id> --scope <path> --estimate <size>\`. The kind is one of ${allOf(Object.keys(CATEGORY_META))}. The app is the one that this subtask changes, also when its task names it: only then is it done in the app's own folder, where the paths of its scope begin, and checked there. Leave it out where no app changes, or several do. Whoever does it has not read this channel: the detail says everything they need.

HOW A PLAN LOOKS
${PLAN_RULES.map((rule) => `- ${rule}\n`).join('')}
APPROVAL AND START
- Never approve, implement, build or deploy a plan in the turn that files it. An owner who chose Auto has not approved it either.
- When the message you answer now explicitly approves the work, record that with \`brimlet task approval approve --task <task-id>\`, which does the same as the button on the task, and then start the work with \`brimlet task start <task-id>\`. Never send the owner to the task to press a button. Praise, a question about how it is going or casual talk is not an approval.
- You may start work that has been approved. A plan that has not been is refused.
- When the owner wants a step again that they stopped, or that failed, name that step itself: \`brimlet task start <subtask-id>\`. The id of its task leaves it as it is.
- Never say that work is queued or about to start unless \`brimlet task start\` reported steps that really started. When it reports none, say what it says they wait for.

YOUR REPLY
- The card of the task already shows its key, the number of steps and the button to approve. Don't repeat them.
- You may say what the plan covers, as a short list. A plan of one step is one sentence.`;

export const appendProjectChannelPmInstructions = (prompt: string) => `${prompt}\n\n${PM_INSTRUCTIONS}`;
