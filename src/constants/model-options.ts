import type { AgentModelOption } from '@/common/agents/detection';
import { prettyModelName } from '@/common/agents/model-names.pure';
import { agentTool } from '@/common/agents/tools';
import type { ToolModel } from '@/common/agents/tools/agent-tool';
import { titleCase } from '@/common/text/title-case.pure';

/** Models and efforts that pickers offer for an agent before, or without, its own list. Keyed by role agent id. */

export type EffortOption = Pick<ToolModel, 'value' | 'label' | 'hint'>;

/** Stands for typing a model's name by hand. */
export const CUSTOM_MODEL = '__custom__';

const LEVELS: Readonly<Record<string, EffortOption>> = {
  minimal: { value: 'minimal', label: 'Minimal' },
  low: { value: 'low', label: 'Low', hint: 'Quick answers' },
  medium: { value: 'medium', label: 'Medium', hint: 'For everyday work' },
  high: { value: 'high', label: 'High', hint: 'Thinks longer' },
  xhigh: { value: 'xhigh', label: 'Very high', hint: 'For hard problems' },
  max: { value: 'max', label: 'Max', hint: 'Slow, and uses the most of your plan' },
};

const effortOption = (value: string): EffortOption => LEVELS[value] ?? { value, label: titleCase(value) };

export const modelsFor = (agent: string): readonly ToolModel[] => agentTool(agent)?.models ?? [];

export const effortsFor = (agent: string): readonly EffortOption[] =>
  (agentTool(agent)?.efforts ?? []).map(effortOption);

export const supportsEffort = (agent: string, model?: string | null) =>
  effortsFor(agent).length > 0 && (Boolean(model) || !requiresExplicitModel(agent));

/** A model that names its own levels has no others. */
export function effortsForModel(
  agent: string,
  model?: string | null,
  models: readonly (ToolModel & Pick<AgentModelOption, 'efforts'>)[] = [],
): readonly EffortOption[] {
  if (!supportsEffort(agent, model)) return [];
  const own = models.find(({ value }) => value === model)?.efforts;
  return own ? own.map(effortOption) : effortsFor(agent);
}

/** It has no default until the user gave it a provider. */
export const requiresExplicitModel = (agent: string) => agentTool(agent)?.needsModel === true;

/** What a person should know about an agent's list as a whole. */
export const modelListNote = (agent: string): string | undefined => agentTool(agent)?.modelListNote;

const FREE_NAME = /\s*\(free\)$/i;
const FREE_ID = /[:-]free$/i;

/** A model as a row of a menu: free ones carry a mark instead of the word in their name. */
export function modelRow(
  label: string,
  description?: string,
): { label: string; free: boolean; note?: string } {
  const free = FREE_NAME.test(label) || FREE_ID.test(label) || description === 'Free';
  return { label: label.replace(FREE_NAME, ''), free, ...(description !== 'Free' && { note: description }) };
}

/** Offered while nobody can say which free models there are. */
export const FREE_MODEL_FALLBACK_VALUE = 'opencode/big-pickle';

export const isFreeModel = ({ value, label, description }: ToolModel) =>
  value === FREE_MODEL_FALLBACK_VALUE || FREE_ID.test(value) || modelRow(label, description).free;

export const freeModelLabel = (value: string) => prettyModelName(value.replace(FREE_ID, ''));
