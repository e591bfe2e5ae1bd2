/*
 * Describes Codex as plain data, with its models left to the tool's own list and the effort as the
 * means of choice.
 */
import { type AgentTool, updateFromNpm } from './agent-tool';

const PACKAGE = '@openai/codex';
const EFFORTS = ['low', 'medium', 'high', 'xhigh'];

/**
 * `maker` is what lets `isForeignModel` turn down a model such as "sonnet" for this tool. With
 * `models` empty, nothing is offered until the tool's own list is there.
 */
export const codex: AgentTool = {
  id: 'codex',
  name: 'Codex',
  icon: '/brand/ai-agents/codex.png',
  maker: 'openai',

  bin: 'codex',
  packageName: PACKAGE,
  launchCmd: 'codex',

  installUrl: 'https://developers.openai.com/codex/cli',
  installHint: `npm install -g ${PACKAGE}@latest`,
  repairCmd: `npm install -g ${PACKAGE}`,
  preLoginCommand: updateFromNpm('Codex', PACKAGE),
  loginCmd: 'codex login',
  signInCmd: 'codex login',
  authCheckCmd: 'codex login status',
  requiredPlan: 'ChatGPT Plus',

  models: [],
  efforts: EFFORTS,

  takesMcp: true,
  readOnlyArgs: ['--sandbox', 'read-only'],

  backupPlace: 2,
  planning: {
    strengths: 'tight changes with a clear description, work driven by tests; it follows an exact spec',
    efforts: EFFORTS,
    note: 'Its model ids change often: leave the model unset and choose with the effort.',
  },
};
