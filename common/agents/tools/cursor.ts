/*
 * Describes Cursor's command-line agent as plain data; it is installed and repaired by the same
 * script rather than from npm, so it names no package.
 */
import type { AgentTool } from './agent-tool';

/**
 * Without a `maker`, `isForeignModel` finds no model foreign to it. `takesMcp` and the planning
 * note state the same limit, and so do the empty `efforts` and that note: change them together.
 */
export const cursor: AgentTool = {
  id: 'cursor',
  name: 'Cursor Agent',
  productName: 'Cursor',
  icon: '/brand/ai-agents/cursor-light.svg',
  iconDark: '/brand/ai-agents/cursor-dark.svg',

  // A bare `cursor` is the editor.
  bin: 'cursor-agent',
  launchCmd: 'cursor-agent',

  installUrl: 'https://cursor.com/docs/cli/overview',
  installHint: 'curl https://cursor.com/install -fsS | bash',
  repairCmd: 'curl https://cursor.com/install -fsS | bash',
  preLoginCommand: {
    label: 'Update Cursor Agent to the latest version',
    command: 'cursor-agent update',
  },
  loginCmd: 'cursor-agent login',
  signInCmd: 'cursor-agent login',
  authCheckCmd: 'cursor-agent status --format json',
  requiredPlan: 'Cursor Pro',

  models: [{ value: 'auto', label: 'Auto', hint: 'Cursor picks' }],
  efforts: [],

  takesMcp: false,
  readOnlyArgs: ['--mode', 'plan'],

  backupPlace: 3,
  planning: {
    strengths: 'fast edits with clear limits, finding its way in a large codebase',
    note: "Leave the model unset unless the owner named one, and never set an effort. It can't be given a role's MCP servers, so never give it a step whose whole job is to call one.",
  },
};
