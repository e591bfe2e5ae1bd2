/*
 * Describes Claude Code to the rest of the app as plain data: how it is found, installed, signed
 * in to, offered in pickers and presented to the planning manager.
 */
import { type AgentTool, updateFromNpm } from './agent-tool';

const PACKAGE = '@anthropic-ai/claude-code';
/**
 * Pickers and the planning advice share this one list, so they can't drift apart.
 */
const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'];

/**
 * Teams store `claude_code`, but `offeredAgent` also matches the `id` here, so either finds this
 * record. The short model names also stand in `MODEL_ALIASES`, which decides the version shown for
 * them.
 */
export const claudeCode: AgentTool = {
  id: 'claude',
  name: 'Claude Code',
  boardName: 'Claude',
  icon: '/brand/ai-agents/claude.png',
  maker: 'anthropic',

  bin: 'claude',
  otherBins: ['claude-code'],
  packageName: PACKAGE,
  launchCmd: 'claude',

  installUrl: 'https://docs.claude.com/en/docs/claude-code/overview',
  installHint: `npm install -g ${PACKAGE}@latest`,
  repairCmd: `npm install -g ${PACKAGE}`,
  preLoginCommand: updateFromNpm('Claude Code', PACKAGE),
  loginCmd: 'claude /login',
  signInCmd: 'claude auth login',
  authCheckCmd: 'claude auth status',
  requiredPlan: 'Claude Pro',

  models: [
    { value: 'opus', label: 'Opus', hint: 'Most capable' },
    { value: 'sonnet', label: 'Sonnet', hint: 'Balanced' },
    { value: 'haiku', label: 'Haiku', hint: 'Fastest' },
  ],
  efforts: EFFORTS,

  reportingModel: 'sonnet',

  skillFolder: '.claude/skills',
  takesMcp: true,
  readOnlyArgs: ['--permission-mode', 'plan'],

  backupPlace: 1,
  planning: {
    strengths: 'long changes across many files, reading a codebase nobody explained, careful refactoring',
    models: { frontier: 'opus', balanced: 'sonnet', economy: 'haiku' },
    efforts: EFFORTS,
    note: 'These names always mean the present model of their tier; prefer them to the id of one version.',
  },
};
