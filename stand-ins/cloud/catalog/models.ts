/** The cloud models that the product lends its own credential for. */
export interface ManagedModel {
  /** Gateway provider, upstream provider and model. */
  value: string;
  label: string;
  tier: 'standard' | 'smart';
  provider: string;
  isFree?: boolean;
  priceNote?: string;
}

export const MANAGED_MODELS: ManagedModel[] = [
  {
    value: 'openrouter/deepseek/deepseek-v4-flash-0731',
    label: 'DeepSeek V4 Flash',
    tier: 'standard',
    provider: 'openrouter',
  },
  {
    value: 'openrouter/deepseek/deepseek-v4-pro',
    label: 'DeepSeek V4 Pro',
    tier: 'smart',
    provider: 'openrouter',
  },
  {
    value: 'openrouter/z-ai/glm-5.2:free',
    label: 'GLM 5.2',
    tier: 'standard',
    provider: 'openrouter',
    isFree: true,
    priceNote: 'Free',
  },
];
