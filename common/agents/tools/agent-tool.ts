/**
 * The agents a role may run on, in the order pickers list them. Each has a record in this folder; a new name here fails
 * the type check until all that the app needs to know of it is there.
 */
export const ROLE_AGENTS = ['claude_code', 'codex', 'opencode', 'brimlet_code', 'cursor', 'copilot'] as const;
export type RoleAgent = (typeof ROLE_AGENTS)[number];

/** Detection, usage and installing speak of `claude` where a team and the account store `claude_code`. */
export type DetectorId = 'claude' | Exclude<RoleAgent, 'claude_code'>;

export interface ToolModel {
  value: string;
  label: string;
  hint?: string;
  description?: string;
}

/** What a model is worth to somebody who plans. */
export type ModelTier = 'frontier' | 'balanced' | 'economy';

/** All that is known of one agent tool without starting it. */
export interface AgentTool {
  /** As detection reports it. */
  id: DetectorId;
  name: string;
  /** The short name on cards of tasks; else `name`. */
  productName?: string;
  /** Where the health of the program is told; else `name`. */
  programName?: string;
  /** On a card of the board; else its id. */
  boardName?: string;
  /** Logo on a light ground; `iconDark` where it needs another one on dark. */
  icon: string;
  iconDark?: string;
  /** The company whose models alone it runs. */
  maker?: 'anthropic' | 'openai';
  /** It runs on models that Brimlet lends and the account's credit pays: nobody is put on it unasked. */
  managed?: true;

  /** The program that is looked for on the PATH. */
  bin: string;
  /** Other names under which people start the program. */
  otherBins?: readonly string[];
  /** As typed after a package runner. */
  packageName?: string;
  /** The tool whose program this one runs on, and which has to be installed for it. */
  runsOn?: RoleAgent;
  launchCmd: string;

  installUrl: string;
  /** Shown to who hasn't got it. */
  installHint: string;
  /** Puts a broken or outdated program right. */
  repairCmd?: string;
  /** Offered before signing in, to install or update the tool. */
  preLoginCommand?: { label: string; command: string };
  /** Empty when there is nothing to sign in to. */
  loginCmd: string;
  /** What to type in a terminal when it waits or isn't signed in. None where it uses accounts of other makers. */
  signInCmd?: string;
  /** Its output tells whether the user is signed in. Empty when there is no such command. */
  authCheckCmd: string;
  /** The subscription the tool's own maker asks for. */
  requiredPlan?: string;

  /** Offered before, or without, the tool's own list. */
  models: readonly ToolModel[];
  /** Only levels that the tool or its service takes; none where they are part of a model's name. */
  efforts: readonly string[];
  /** It has no default model until the user gave it a provider. */
  needsModel?: true;
  /** What a person should know about its list as a whole. */
  modelListNote?: string;

  /** What roles that only read and report run on where nobody chose a model. Only names that outlive a release. */
  reportingModel?: string;

  /** Below a project's folder or the user's own: holds a skill file for it. Others read AGENTS.md. */
  skillFolder?: string;
  /** A run can be given MCP servers. */
  takesMcp: boolean;
  /** The arguments that keep it from changing anything. */
  readOnlyArgs: readonly [string, ...string[]];
  /** Where the user's own rules stand that may refuse it a command. */
  permissionRules?: string;

  /** Who takes a step when neither of the teammate's own agents can: the lowest first. */
  backupPlace: number;
  /** What the manager is told when it chooses who does a step. */
  planning: {
    strengths: string;
    /** Only where the names hold true on every computer. */
    models?: Readonly<Record<ModelTier, string>>;
    efforts?: readonly string[];
    note: string;
  };
}

export const updateFromNpm = (name: string, packageName: string) => ({
  label: `Install or update ${name} to the latest version`,
  command: `npm install -g ${packageName}@latest`,
});
