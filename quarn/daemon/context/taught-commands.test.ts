import { expect, it } from 'vitest';
import { findCommand, readInput, wordsOf } from '@/cli/arguments';
import { COMMAND_GROUPS } from '@/cli/commands';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { COMING } from '@/common/workspace/coming-commands';
import { buildPrompt } from '@/quarn/cli/role-prompt.pure';
import { budgetBlock, checkingBlock } from '@/quarn/daemon/planning/step-budget.pure';
import { appendProjectChannelPmInstructions } from '@/quarn/daemon/runs/project-channel-turn';
import { agentDocFiles } from './agent-doc-files';
import { renderAppAgentsMd } from './agent-docs-text.pure';
import { matchmakingBlock } from './agent-matchmaking.pure';
import { appTypePlaybook } from './app-type-playbook.pure';
import { platformLimitBlock } from './platform-limits';
import { renderProjectBrief } from './project-brief';
import { projectMemoryBlock } from './project-memory';
import { teamMemoryBlock } from './team-notes';

/** All that turns of every kind are told, and what they find in an app's folder. */
async function prompts(): Promise<string[]> {
  const everywhere = {
    businessContext: 'A shop.',
    proposalCanvas: true,
    computerUse: 'sparing' as const,
    workingDirectory: '/shop',
    projectMemory: await projectMemoryBlock('/nowhere'),
  };
  const manager = {
    ...everywhere,
    managerTaskApproval: true,
    delegation: true,
    projectBrief: renderProjectBrief([{ id: 'shop', title: 'Shop', status: '' }], [], []),
    orchestration: matchmakingBlock({ installed: ROLE_AGENTS }),
    playbook: appTypePlaybook(['mobile', 'api']),
  };
  const role = { apps: ['GMAIL'], skills: ['seo'] };
  const note = { role: 'web', text: 'x', at: 0 };
  return [
    buildPrompt(role, appendProjectChannelPmInstructions(''), { ...manager, autonomy: 'ask' }),
    buildPrompt(role, '', { ...everywhere, inspection: true, autonomy: 'auto' }),
    ...checkingBlock({ role: 'web' }),
    ...budgetBlock({ estimate: '1h' }),
    platformLimitBlock(),
    ...agentDocFiles().map(({ content }) => content),
    renderAppAgentsMd({ appName: 'Shop', appType: 'web', projectName: '' }),
    teamMemoryBlock({ steps: [], currentStepId: '', notes: [note] }) ?? '',
  ];
}

const commands = COMMAND_GROUPS.flatMap((group) => group.commands);
const groups = new Set(COMMAND_GROUPS.map(({ name }) => name));

/** What is wrong with a command line as an agent would copy it; nothing when the tool takes it. */
function complaint(line: string): string | undefined {
  // Brackets hold what may be left out. It has to work too.
  const args = line.replace(/[[\]]/g, '').match(/'[^']*'|"[^"]*"|<[^>]*>|\S+/g) ?? [];
  const [first = '', topic = ''] = args;
  if (first === 'help')
    return groups.has(topic) || /^(<name>)?$/.test(topic) ? undefined : `${line}: no such guide`;
  if (first === '<command>') return undefined;
  const command = findCommand(commands, args);
  // A group is also spoken of by its name alone, and so is a command.
  if (!command) return groups.has(line) ? undefined : `${line}: no such command`;
  if (args.length === wordsOf(command).length || FORBIDDEN.includes(line)) return undefined;
  try {
    readInput(command, args);
    return undefined;
  } catch (error) {
    return `${line}: ${(error as Error).message}`;
  }
}

/** Named only so that a manager leaves them alone. */
const FORBIDDEN = ['agent run <role>', 'agent spawn <cli>'];

it('teaches agents only commands that the tool takes as written', async () => {
  const taught = (await prompts()).flatMap((text) =>
    [...text.matchAll(/`brimlet ([^`]+)`|^brimlet (.+)$/gm)].map(
      ([, inline, block]) => inline ?? block ?? '',
    ),
  );
  expect(taught.length).toBeGreaterThan(50);
  expect(taught.flatMap((line) => complaint(line) ?? [])).toEqual([]);
});

it('lets no command that works wait to be taught', () => {
  expect([...COMING].filter((name) => groups.has(name))).toEqual([]);
});
