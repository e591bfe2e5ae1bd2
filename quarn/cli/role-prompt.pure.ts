import { resolve } from 'node:path';
import type { RoleConfig } from '@/common/agents/agent-config';
import { appContract, EXPO_SDK, NEW_APPS } from './prompt-blocks/apps';
import { PROMISED, sendSomeoneToLook } from './prompt-blocks/checks';
import {
  APPROVAL_IN_TASK,
  DELEGATE_BY_SUBTASK,
  READ_THE_PLAN,
  roster,
  SIZING,
  TALK_THEN_LAND,
} from './prompt-blocks/delegation';
import { DESIGN_TOKENS, RECORD_PAGES, WORKING_PAGES } from './prompt-blocks/design';
import { PHASES, READ_FIRST, READ_PLANS, WHAT_TO_RECORD } from './prompt-blocks/memory';
import { ASKS_AND_HANDOVER, HOW_TO_WRITE, NEXT_STEPS, REPLY_LENGTH, SCOPE } from './prompt-blocks/reply';
import {
  aboutProject,
  businessContext,
  COMPUTER_USE,
  COMPUTER_USE_BOUNDARY,
  connectedAppsBlock,
  PAYMENTS,
  references,
  SKILL_BOUNDARY,
  type SkillIndexEntry,
  skillsBlock,
  unwiredMcp,
} from './prompt-blocks/tools';
import {
  APPROVAL,
  AUTONOMY,
  deliverables,
  devServerPort,
  GIT_IS_PRESENT,
  LASTING_SERVERS,
  LOOKING,
  ownFolders,
  type ProjectApp,
  versionControlBlock,
  WHERE_DELIVERABLES_GO,
  workingFolder,
} from './prompt-blocks/workspace';

/** What a turn's text reads of the teammate who takes it. */
export type PromptRole = Partial<Pick<RoleConfig, 'instructions' | 'apps' | 'skills' | 'references'>>;

/**
 * What a turn is taught beyond the basics. A turn pays for every block, so each caller leaves out what
 * its agent can't act on. "On" blocks are there unless set to false.
 */
export interface PromptOptions {
  skillIndex?: readonly SkillIndexEntry[];
  /** Servers that could not be loaded into the tool. */
  mcpInPreamble?: readonly { name: string }[];
  /** Finished texts, put in as they are. */
  projectBrief?: string;
  projectDescription?: string;
  businessContext?: string;
  projectMemory?: string;
  taskHistory?: string;

  appType?: string;
  framework?: string;
  /** Decisions, requirements and documents. On. */
  sdlcEntities?: boolean;
  /** How the phases of a plan are written down. On. */
  phases?: boolean;
  /** For roles that draw or style screens. On. */
  designTokens?: boolean;
  /** Every page drawn is to be recorded. */
  proposalCanvas?: boolean;
  /** Off for runs whose reply nobody reads. On. */
  replyStyle?: boolean;
  /** On. */
  payments?: boolean;
  /** `sparing` for a builder, who uses the screen to work and not to grade. On. */
  computerUse?: boolean | 'sparing';
  mobileExpoGuard?: boolean;
  /** On. */
  deliverables?: boolean;
  /** Off for roles that only read or write documents. On. */
  changesFiles?: boolean;
  autonomy?: string;

  workingDirectory?: string;
  /** Folders outside of Brimlet that the owner chose for the work. */
  ownFolders?: readonly string[];
  projectApps?: readonly ProjectApp[];
  appPort?: number;

  /** The manager answers inside a task, where the owner's word is an approval. */
  managerTaskApproval?: boolean;
  /** The manager's turn: it plans and hands over work. */
  delegation?: boolean;
  roles?: readonly RoleConfig[];
  orchestration?: string;
  playbook?: string;
  agentRouting?: string;
  /** A step of a plan: it checks what was promised and may send somebody to look. */
  inspection?: boolean;
  connectedAgents?: readonly string[];
}

/**
 * The whole text an agent is given for one turn: who it is, what it can do and must not, what the
 * project remembers, what was said before, and last the request. Every local turn is composed here.
 */
export function buildPrompt(role: PromptRole, task: string, options: PromptOptions = {}): string {
  const preamble = preambleBlocks(role, options)
    .filter((block) => typeof block === 'string' && block !== '')
    // A list or a fenced block must not run into the sentence that follows it.
    .map((block) => (`${block}`.includes('\n') ? `${block}\n` : block))
    .join(' ');
  return [role.instructions, preamble, options.projectMemory, options.taskHistory, task]
    .map((part) => part?.trim())
    .filter(Boolean)
    .join('\n\n');
}

type Block = string | false | 0 | null | undefined;

function preambleBlocks(role: PromptRole, options: PromptOptions): Block[] {
  const { delegation, workingDirectory: folder, changesFiles = true } = options;
  const inspects = options.inspection && !delegation;
  const tracks = options.sdlcEntities !== false;
  const draws = options.designTokens !== false;
  const delivers = options.deliverables !== false;
  const computer = options.computerUse ?? true;

  const named = (entries: readonly SkillIndexEntry[] = []) => entries.filter(({ name }) => name.trim());
  const indexed = named(options.skillIndex);
  const skillIndex = indexed.length > 0 ? indexed : named(role.skills?.map((name) => ({ name })));
  const toRead = role.references?.filter(({ value }) => value.trim()) ?? [];
  const unwired = options.mcpInPreamble?.map(({ name }) => name) ?? [];
  const apps = options.projectApps?.filter(({ appId }) => appId) ?? [];
  const here = (app: ProjectApp) => samePath(app.path ?? app.dir, folder);
  const chosen = options.ownFolders ?? [];

  return [
    HOW_TO_WRITE,
    SCOPE,
    NEXT_STEPS,
    role.apps?.length && connectedAppsBlock(role.apps),
    skillIndex.length > 0 && skillsBlock(skillIndex),
    skillIndex.length > 0 && SKILL_BOUNDARY,
    toRead.length > 0 && references(toRead),
    unwired.length > 0 && unwiredMcp(unwired),
    options.projectBrief,
    options.projectDescription && aboutProject(options.projectDescription),
    options.businessContext && businessContext(options.businessContext),
    appContract(options.appType, options.framework),

    tracks && READ_FIRST,
    tracks && !options.projectBrief && READ_PLANS,
    tracks && options.phases !== false && PHASES,
    tracks && WHAT_TO_RECORD,
    draws && DESIGN_TOKENS,
    options.replyStyle !== false && REPLY_LENGTH,
    ASKS_AND_HANDOVER,
    options.payments !== false && PAYMENTS,
    computer && COMPUTER_USE,
    computer === 'sparing' && COMPUTER_USE_BOUNDARY,
    draws && WORKING_PAGES,
    options.proposalCanvas && RECORD_PAGES,
    options.mobileExpoGuard && EXPO_SDK,
    delivers && deliverables(changesFiles),
    delivers && WHERE_DELIVERABLES_GO,
    options.autonomy === 'auto' && AUTONOMY,
    options.autonomy === 'ask' && APPROVAL,
    options.autonomy === 'plan' && LOOKING,
    NEW_APPS,

    folder && workingFolder(folder, apps, { here, isAlone: chosen.length === 0 }),
    folder && versionControlBlock(changesFiles),
    folder && GIT_IS_PRESENT,
    chosen.length > 0 && ownFolders(chosen),
    options.appPort && devServerPort(options.appPort),
    folder && changesFiles && LASTING_SERVERS,
    options.managerTaskApproval && APPROVAL_IN_TASK,

    delegation && roster(options.roles, !options.orchestration),
    delegation && options.orchestration,
    delegation && DELEGATE_BY_SUBTASK,
    delegation && READ_THE_PLAN,
    delegation && SIZING,
    delegation && TALK_THEN_LAND,
    delegation && options.playbook,
    delegation && options.agentRouting,
    inspects && PROMISED,
    inspects && sendSomeoneToLook(options.connectedAgents ?? []),
  ];
}

/** Whether both name the same folder. Only Linux tells letter cases apart. */
export function samePath(
  a: string | null | undefined,
  b: string | null | undefined,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (!a || !b) return false;
  const normal = (path: string) => {
    const absolute = resolve(path).replace(/(?<![\\/])[\\/]+$/, '');
    return platform === 'linux' ? absolute : absolute.toLowerCase();
  };
  return normal(a) === normal(b);
}
