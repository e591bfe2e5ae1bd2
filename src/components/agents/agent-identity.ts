/*
 * Works out which agent stands behind a task and what to call it, with its picture, model and
 * effort. A task is first checked for an agent on this computer, whose name and icon come from the
 * `AGENTS` catalogue. Failing that, a key is looked up among the built-in cloud agents, then among
 * the user's own in the sub-agent store, and at last turned into a readable name.
 * `describeTaskRun` builds on that result to take the model and effort out of the task. The store
 * is read at the moment of the call, without subscribing, so a later change there doesn't redraw a
 * component that used the answer.
 */
import { AGENTS } from '@/common/agents/agent-catalogue';
import { isRoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import { AiAgentTaskCategory } from '@/common/tasks/ai-agent-task';
import { useSubAgentStore } from '@/src/stores/sub-agents';

export interface AgentInfo {
  name: string;
  image: string;
  category: AiAgentTaskCategory;
}

const PICTURES = '/brimlet-ai-agents';
const BOT = `${PICTURES}/brimlet-bot.png`;

/**
 * Partial on purpose: a category without an entry, such as AUTO or COMPUTER, gets the bot picture
 * in `getAgentInfo`.
 */
const CATEGORY_PICTURE: Partial<Record<AiAgentTaskCategory, string>> = {
  [AiAgentTaskCategory.GENERAL]: `${PICTURES}/general-assistant-agent.png`,
  [AiAgentTaskCategory.PRESENTATION]: `${PICTURES}/presentation-agent.png`,
  [AiAgentTaskCategory.DATA_ANALYSIS]: `${PICTURES}/data-analyst-agent.png`,
  [AiAgentTaskCategory.OPERATIONS]: `${PICTURES}/operations-agent.png`,
  [AiAgentTaskCategory.GRAPHIC_DESIGN]: `${PICTURES}/graphic-design-agent.png`,
  [AiAgentTaskCategory.VIDEO]: `${PICTURES}/video-editor-agent.png`,
  [AiAgentTaskCategory.AUDIO]: `${PICTURES}/sound-engineer-agent.png`,
};

/**
 * Several agents are listed under both a snake_case and a camelCase key, since keys are matched
 * exactly. A new spelling needs its own row, or it falls through to the store and `readableName`.
 */
const KNOWN: Record<string, [name: string, category: AiAgentTaskCategory]> = {
  task_manager: ['Task Manager', AiAgentTaskCategory.AUTO],
  taskManager: ['Task Manager', AiAgentTaskCategory.AUTO],
  general: ['General Assistant', AiAgentTaskCategory.GENERAL],
  presentation: ['Presentation Agent', AiAgentTaskCategory.PRESENTATION],
  data_analysis: ['Data Analyst', AiAgentTaskCategory.DATA_ANALYSIS],
  dataAnalysis: ['Data Analyst', AiAgentTaskCategory.DATA_ANALYSIS],
  operations: ['Operations Agent', AiAgentTaskCategory.OPERATIONS],
  graphic_design: ['Graphic Designer', AiAgentTaskCategory.GRAPHIC_DESIGN],
  graphicDesign: ['Graphic Designer', AiAgentTaskCategory.GRAPHIC_DESIGN],
  video: ['Video Editor', AiAgentTaskCategory.VIDEO],
  audio: ['Sound Engineer', AiAgentTaskCategory.AUDIO],
  'computer-use': ['Computer Use Agent', AiAgentTaskCategory.COMPUTER],
};

const bot = (name: string, image = BOT): AgentInfo => ({
  name,
  image,
  category: AiAgentTaskCategory.GENERAL,
});

/** The id of an agent on this computer, out of any of its written forms; null for anything else. */
function localAgentId(id: unknown): string | null {
  if (typeof id !== 'string' || !id) return null;
  // "local:codex#gpt-5#high" is cut down to "codex". A bare id passes through unchanged, and the
  // check below turns away whatever isn't a known agent.
  const base = id.replace(/^local:/, '').split('#')[0] ?? '';
  return isRoleAgent(base) ? base : null;
}

export function getLocalAgentInfo(id: string | null | undefined): { name: string; image: string } | null {
  const agent = localAgentId(id);
  const entry = agent && AGENTS[toDetectorId(agent)];
  return entry ? { name: entry.name, image: entry.icon } : null;
}

/**
 * Makes a title from a key: "dataExport" becomes "Data Export" and "data_export" becomes "Data
 * export". A space goes before every capital, so "PDF" comes out as "P D F". A key of nothing but
 * underscores leaves no words and gets the general name.
 */
function readableName(key: string): string {
  const words = key
    .replaceAll('_', ' ')
    .replace(/([A-Z])/g, ' $1')
    .replace(/\s+/g, ' ')
    .trim();
  return words ? words[0]!.toUpperCase() + words.slice(1) : 'Brimlet AI';
}

/** Name and picture of a cloud agent by the key that its steps carry. */
export function getAgentInfo(key: string | null | undefined): AgentInfo {
  if (!key) return bot('Brimlet AI');
  // `hasOwn` keeps a key like "constructor" from finding what every object inherits, which
  // couldn't be taken apart as a pair.
  if (Object.hasOwn(KNOWN, key)) {
    const [name, category] = KNOWN[key]!;
    return { name, category, image: CATEGORY_PICTURE[category] ?? BOT };
  }
  // The store knows its agents without the "agent_" prefix. If it finds none, the name is made
  // from the whole key: "agent_42" reads "Agent 42".
  const own = useSubAgentStore.getState().getAgent(key.replace(/^agent_/, ''));
  return own ? bot(own.name, own.imageUrl || BOT) : bot(readableName(key));
}

interface TaskRun {
  model?: string | null;
  category?: string | null;
  metadata?: Record<string, unknown> | null;
}

export interface TaskAgent {
  id: string;
  name: string;
  icon: string;
  isLocal: boolean;
}

/** Who does a task: an agent on this computer, else the agent of the step, else who does such tasks. */
export function resolveTaskAgent(task: TaskRun, agentKey?: string | null): TaskAgent {
  // The metadata comes first; the model is consulted when the metadata names no valid local agent.
  const local = localAgentId(task.metadata?.local_agent_type) ?? localAgentId(task.model);
  const info = getLocalAgentInfo(local);
  // Both are needed: an id can be a valid role agent and still have no catalogue entry, and then
  // the task is treated as a cloud one.
  if (local && info) return { id: local, name: info.name, icon: info.image, isLocal: true };
  const key = agentKey || (task.category === 'computer' ? 'computer-use' : '');
  const { name, image } = getAgentInfo(key);
  // Without a key the id is "general", but the name is "Brimlet AI", as `getAgentInfo` answers an
  // empty key before it looks at the table.
  return { id: key || 'general', name, icon: image, isLocal: false };
}

/** The agent, model and effort of a task, as its card shows them. */
export function describeTaskRun(task: TaskRun): { agent: TaskAgent; model?: string; effort?: string } {
  const agent = resolveTaskAgent(task);
  // The model field of a local task can hold agent, model and effort, separated by "#". Other
  // tasks get no parts, so a "#" in their model is never split.
  const parts = agent.isLocal && task.model?.startsWith('local:') ? task.model.split('#') : [];
  const stated = (key: string) => {
    const value = task.metadata?.[key];
    return typeof value === 'string' ? value.trim() : '';
  };
  // What the metadata states goes before the parts. An empty part counts as missing:
  // "local:codex##high" has an effort but no model.
  let model = stated('local_agent_model') || parts[1] || undefined;
  const slash = model?.indexOf('/') ?? -1;
  // "Codex/gpt-5" beside "Codex" would say the name twice.
  if (model && slash > 0 && model.slice(0, slash).toLowerCase() === agent.name.toLowerCase()) {
    // Case doesn't matter in the comparison, so "codex/gpt-5" beside "Codex" becomes "gpt-5".
    // "openai/gpt-5" keeps its prefix, which says something the agent's name doesn't.
    model = model.slice(slash + 1);
  }
  return { agent, model, effort: stated('local_agent_effort') || parts[2] || undefined };
}
