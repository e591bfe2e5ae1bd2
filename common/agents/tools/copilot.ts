import type { AgentTool } from './agent-tool';

const PACKAGE = '@github/copilot';

export const copilot: AgentTool = {
  id: 'copilot',
  name: 'GitHub Copilot',
  productName: 'Copilot',
  programName: 'GitHub Copilot CLI',
  icon: '/brand/ai-agents/copilot-light.svg',
  iconDark: '/brand/ai-agents/copilot-dark.svg',

  bin: 'copilot',
  packageName: PACKAGE,
  launchCmd: 'copilot',

  installUrl: 'https://docs.github.com/copilot/concepts/agents/about-copilot-cli',
  installHint: `npm install -g ${PACKAGE}`,
  repairCmd: `npm install -g ${PACKAGE}`,
  // Opened without it, it only says that somebody should sign in.
  loginCmd: 'copilot login',
  signInCmd: 'copilot login',
  authCheckCmd: '',
  requiredPlan: 'Copilot (any paid plan)',

  models: [{ value: 'auto', label: 'Auto', hint: 'Copilot picks' }],
  efforts: [],

  takesMcp: true,
  // While it plans it stops what it knows to write, and runs all else that is allowed. What only reads it lets through by
  // itself, and these as well, which write, or start a program.
  readOnlyArgs: [
    '--plan',
    ...['git branch', 'git tag', 'git grep', 'uniq'].map((name) => `--deny-tool=shell(${name})`),
  ],

  backupPlace: 4,
  planning: {
    strengths:
      "everyday building with a good sense of the repository, often paid for by the owner's employer",
    note: 'Leave the model unset or use "auto". It counts premium requests, so the cost of its long steps can\'t be compared with that of the others.',
  },
};
