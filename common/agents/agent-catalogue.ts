/** The local coding-agent tools as pages name, install and start them. */
export interface AgentEntry {
  id: string;
  name: string;
  /** Logo on a light ground; `iconDark` where it needs another one on dark. */
  icon: string;
  iconDark?: string;
  /** The program that is looked for on the PATH. */
  bin: string;
  /** Empty when there is nothing to sign in to. */
  loginCmd: string;
  /** Offered before signing in, to install or update the tool. */
  preLoginCommand?: { label: string; command: string };
  /** Its output tells whether the user is signed in. Empty when there is no such command. */
  authCheckCmd: string;
  launchCmd: string;
  installUrl: string;
  installHint: string;
  /** The subscription the tool's own maker asks for. */
  requiredPlan?: string;
}

const updateFromNpm = (name: string, packageName: string) => ({
  label: `Install or update ${name} to the latest version`,
  command: `npm install -g ${packageName}@latest`,
});

/** Keyed by the id that detection reports: `claude`, not `claude_code`. */
export const AGENTS: Readonly<Record<string, AgentEntry>> = {
  claude: {
    id: 'claude',
    name: 'Claude Code',
    icon: '/brand/ai-agents/claude.png',
    bin: 'claude',
    loginCmd: 'claude /login',
    preLoginCommand: updateFromNpm('Claude Code', '@anthropic-ai/claude-code'),
    authCheckCmd: 'claude auth status',
    launchCmd: 'claude',
    installUrl: 'https://docs.claude.com/en/docs/claude-code/overview',
    installHint: 'npm install -g @anthropic-ai/claude-code@latest',
    requiredPlan: 'Claude Pro',
  },
  codex: {
    id: 'codex',
    name: 'Codex',
    icon: '/brand/ai-agents/codex.png',
    bin: 'codex',
    loginCmd: 'codex login',
    preLoginCommand: updateFromNpm('Codex', '@openai/codex'),
    authCheckCmd: 'codex login status',
    launchCmd: 'codex',
    installUrl: 'https://developers.openai.com/codex/cli',
    installHint: 'npm install -g @openai/codex@latest',
    requiredPlan: 'ChatGPT Plus',
  },
  opencode: {
    id: 'opencode',
    name: 'OpenCode',
    icon: '/brand/ai-agents/opencode-light.svg',
    iconDark: '/brand/ai-agents/opencode-dark.svg',
    bin: 'opencode',
    loginCmd: 'opencode auth login',
    preLoginCommand: updateFromNpm('OpenCode', 'opencode-ai'),
    authCheckCmd: 'opencode auth list',
    launchCmd: 'opencode',
    installUrl: 'https://opencode.ai/docs',
    installHint: 'npm install -g opencode-ai@latest',
  },
  cursor: {
    id: 'cursor',
    name: 'Cursor Agent',
    icon: '/brand/ai-agents/cursor-light.svg',
    iconDark: '/brand/ai-agents/cursor-dark.svg',
    bin: 'cursor-agent',
    loginCmd: 'cursor-agent login',
    preLoginCommand: {
      label: 'Update Cursor Agent to the latest version',
      command: 'cursor-agent update',
    },
    authCheckCmd: 'cursor-agent status --format json',
    launchCmd: 'cursor-agent',
    installUrl: 'https://cursor.com/docs/cli/overview',
    installHint: 'curl https://cursor.com/install -fsS | bash',
    requiredPlan: 'Cursor Pro',
  },
  copilot: {
    id: 'copilot',
    name: 'GitHub Copilot',
    icon: '/brand/ai-agents/copilot-light.svg',
    iconDark: '/brand/ai-agents/copilot-dark.svg',
    bin: 'copilot',
    loginCmd: 'copilot',
    authCheckCmd: '',
    launchCmd: 'copilot',
    installUrl: 'https://docs.github.com/copilot/concepts/agents/about-copilot-cli',
    installHint: 'npm install -g @github/copilot',
    requiredPlan: 'Copilot (any paid plan)',
  },
  // The managed models: the same program as OpenCode, shipped with the app.
  brimlet_code: {
    id: 'brimlet_code',
    name: 'Brimlet Code',
    icon: '/brimlet.png',
    bin: 'opencode',
    loginCmd: '',
    authCheckCmd: '',
    launchCmd: 'opencode',
    installUrl: '',
    installHint: 'Included with Brimlet — nothing to install.',
  },
};

/** The tool that has to be installed for an agent: the included one runs on the program of another. */
export const installedWith = (id: string): AgentEntry => AGENTS[id === 'brimlet_code' ? 'opencode' : id]!;

/** The order of agents in every picker. */
export const AGENT_ORDER = ['claude', 'codex', 'opencode', 'brimlet_code', 'cursor', 'copilot'] as const;

/** How the hosted agents are called on screen. */
export const AGENT_CLOUD_NAME = 'Zeraz Urova';

export type CommandShell = 'posix' | 'powershell' | 'cmd';

/** Makes a text one word of a command line, as each shell reads it. */
const QUOTED: Readonly<Record<CommandShell, (text: string) => string>> = {
  posix: (text) => `'${text.replaceAll("'", String.raw`'\''`)}'`,
  powershell: (text) => `'${text.replaceAll("'", "''")}'`,
  // A line break would end the command.
  cmd: (text) => `"${text.replaceAll('"', '""').replace(/\s*\n\s*/g, ' ')}"`,
};

/** The command that opens an interactive session, with the prompt as one word for the shell in use. */
export function launchWithPrompt(agentId: string, prompt: string, shell: CommandShell = 'posix'): string {
  const launch = AGENTS[agentId]?.launchCmd ?? agentId;
  const text = prompt.trim();
  return text === '' ? launch : `${launch} ${QUOTED[shell](text)}`;
}

/** Name of an agent by the id a team stores (`claude_code`) or detection reports; else the id itself. */
export function roleAgentName(agentId: string): string {
  return AGENTS[agentId === 'claude_code' ? 'claude' : agentId]?.name ?? agentId;
}

/** The short product name on task cards. */
export function agentProductName(agentId: string): string {
  const known: Record<string, string> = { claude_code: 'Claude Code', codex: 'Codex', opencode: 'OpenCode' };
  return (
    known[agentId] ?? agentId.replace(/[_-]+/g, ' ').replace(/\b[a-z]/g, (letter) => letter.toUpperCase())
  );
}
