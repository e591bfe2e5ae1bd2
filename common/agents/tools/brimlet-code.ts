import type { AgentTool } from './agent-tool';
import { opencode } from './opencode';

/** The managed models: the same program as OpenCode, shipped with the app. */
export const brimletCode: AgentTool = {
  id: 'brimlet_code',
  name: 'Brimlet Code',
  boardName: 'Brimlet',
  icon: '/brimlet.png',
  managed: true,

  bin: opencode.bin,
  runsOn: 'opencode',
  launchCmd: opencode.launchCmd,

  installUrl: '',
  installHint: 'Included with Brimlet — nothing to install.',
  loginCmd: '',
  authCheckCmd: '',

  models: [],
  efforts: opencode.efforts,
  modelListNote: 'These models use your Brimlet credits, except the free ones.',

  takesMcp: true,
  readOnlyArgs: opencode.readOnlyArgs,
  permissionRules: opencode.permissionRules,

  // The owner pays a flat price for all others.
  backupPlace: 6,
  planning: {
    strengths: 'everyday building on the models the owner configured',
    note: opencode.planning.note,
  },
};
