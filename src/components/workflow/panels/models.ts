/** What the AI panels offer to choose from. */
export interface ModelOption {
  /**
   * What the picker compares and hands to `onSelect`. It must be unique within its list, where it
   * is also the React key. Changing one leaves nodes that stored the old id without a marked
   * choice.
   */
  id: string;
  name: string;
  description: string;
  imageUrl: string;
}

/**
 * Offered in this order.
 */
export const CHAT_MODELS: readonly ModelOption[] = [
  {
    id: 'openrouter/deepseek/deepseek-v4-flash-0731',
    name: 'DeepSeek V4 Flash',
    description: 'Quick and cheap: sorting, summaries, short answers.',
    imageUrl: '/brand/ai/deepseek.png',
  },
  {
    id: 'openrouter/deepseek/deepseek-v4-pro',
    name: 'DeepSeek V4 Pro',
    description: 'Takes its time for harder questions and longer texts.',
    imageUrl: '/brand/ai/deepseek.png',
  },
  {
    id: 'openrouter/z-ai/glm-5.2:free',
    name: 'GLM 5.2',
    description: 'Costs nothing. At busy hours it may refuse.',
    imageUrl: '/brand/ai/zai.png',
  },
];

/**
 * Kept apart from the chat models, so that the picker offers only one sort at a time.
 */
export const IMAGE_MODELS: readonly ModelOption[] = [
  {
    id: 'brimlet/pictures',
    name: 'Project pictures',
    description: 'Draws what the step before describes, from the monthly pictures of the project.',
    imageUrl: '/brimlet.png',
  },
];
