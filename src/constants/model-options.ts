import type { AgentModelOption } from '@/common/agents/detection';
import { prettyModelName } from '@/common/agents/model-names.pure';

/** Models and efforts that pickers offer for an agent before, or without, its own list. Keyed by role agent id. */

export interface ModelOption {
  value: string;
  label: string;
  hint?: string;
  description?: string;
}
export type EffortOption = Pick<ModelOption, 'value' | 'label' | 'hint'>;

/** Stands for typing a model's name by hand. */
export const CUSTOM_MODEL = '__custom__';

const MODELS: Readonly<Record<string, readonly ModelOption[]>> = {
  claude_code: [
    { value: 'opus', label: 'Opus', hint: 'Most capable' },
    { value: 'sonnet', label: 'Sonnet', hint: 'Balanced' },
    { value: 'haiku', label: 'Haiku', hint: 'Fastest' },
  ],
  copilot: [{ value: 'auto', label: 'Auto', hint: 'Copilot picks' }],
  cursor: [{ value: 'auto', label: 'Auto', hint: 'Cursor picks' }],
};

const LEVELS: Readonly<Record<string, EffortOption>> = {
  minimal: { value: 'minimal', label: 'Minimal' },
  low: { value: 'low', label: 'Low', hint: 'Quick answers' },
  medium: { value: 'medium', label: 'Medium', hint: 'For everyday work' },
  high: { value: 'high', label: 'High', hint: 'Thinks longer' },
  xhigh: { value: 'xhigh', label: 'Very high', hint: 'For hard problems' },
  max: { value: 'max', label: 'Max', hint: 'Slow, and uses the most of your plan' },
};

/** Only levels that the tool or its service takes; Cursor and Copilot have them in the model's name. */
const EFFORTS: Readonly<Record<string, readonly string[]>> = {
  claude_code: ['low', 'medium', 'high', 'xhigh', 'max'],
  codex: ['low', 'medium', 'high', 'xhigh'],
  opencode: ['low', 'medium', 'high'],
  brimlet_code: ['low', 'medium', 'high'],
};

const effortOption = (value: string): EffortOption => LEVELS[value] ?? { value, label: value };

export const modelsFor = (agent: string): readonly ModelOption[] => MODELS[agent] ?? [];

export const effortsFor = (agent: string): readonly EffortOption[] =>
  (EFFORTS[agent] ?? []).map(effortOption);

export const supportsEffort = (agent: string, _model?: string | null) => agent in EFFORTS;

/** A model that names its own levels has no others. */
export function effortsForModel(
  agent: string,
  model?: string | null,
  models: readonly (ModelOption & Pick<AgentModelOption, 'efforts'>)[] = [],
): readonly EffortOption[] {
  if (!supportsEffort(agent, model)) return [];
  const own = models.find(({ value }) => value === model)?.efforts;
  return own ? own.map(effortOption) : effortsFor(agent);
}

/** OpenCode has no default until the user gave it a provider. */
export const requiresExplicitModel = (agent: string) => agent === 'opencode';

/** What a person should know about an agent's list as a whole. */
export const modelListNote = (agent: string): string | undefined => NOTES[agent];

const NOTES: Readonly<Record<string, string>> = {
  opencode: 'These are the models of the providers that OpenCode is signed in to.',
  brimlet_code: 'These models use your Brimlet credits, except the free ones.',
};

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

export const isFreeModel = ({ value, label, description }: ModelOption) =>
  value === FREE_MODEL_FALLBACK_VALUE || FREE_ID.test(value) || modelRow(label, description).free;

export const freeModelLabel = (value: string) => prettyModelName(value.replace(FREE_ID, ''));
