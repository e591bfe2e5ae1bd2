/*
 * Describes the OpenCode command-line agent as plain data: how it is started, installed, signed in
 * to and offered for work. The one call made here is `updateFromNpm`, whose result becomes the
 * step before login.
 */
import { type AgentTool, updateFromNpm } from './agent-tool';

/**
 * The npm package, which differs from the command `opencode`. The install hint, the repair and the
 * update share it.
 */
const PACKAGE = 'opencode-ai';

export const opencode: AgentTool = {
  id: 'opencode',
  name: 'OpenCode',
  programName: 'opencode',
  icon: '/brand/ai-agents/opencode-light.svg',
  iconDark: '/brand/ai-agents/opencode-dark.svg',

  bin: 'opencode',
  packageName: PACKAGE,
  launchCmd: 'opencode',

  installUrl: 'https://opencode.ai/docs',
  installHint: `npm install -g ${PACKAGE}@latest`,
  repairCmd: `npm install -g ${PACKAGE}`,
  preLoginCommand: updateFromNpm('OpenCode', PACKAGE),
  loginCmd: 'opencode auth login',
  authCheckCmd: 'opencode auth list',

  models: [],
  efforts: ['low', 'medium', 'high'],
  needsModel: true,
  modelListNote: 'These are the models of the providers that OpenCode is signed in to.',

  takesMcp: true,
  readOnlyArgs: ['--agent', 'plan'],
  permissionRules: 'the section permission.bash of your opencode.json',

  backupPlace: 5,
  planning: {
    strengths: 'everyday building on whatever providers are set up here',
    note: 'Its models differ from computer to computer: leave the model unset.',
  },
};
