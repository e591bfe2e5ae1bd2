/*
 * Turns stored model ids into names, provider labels and pictures, by constant tables and string
 * rules alone. Whatever may arrive through a gateway loses that prefix first, since the provider
 * is read from the text before the first slash. Two ways of naming stand side by side:
 * `formatModelName` also knows local agents and the voice model and leaves short names as they
 * are, while `prettyModelName` resolves them through `modelName` and spells brands. "sonnet" is
 * "Sonnet" by the first and "Claude Sonnet-5" by the second.
 */
import { roleAgentName } from './agent-catalogue';
import { isLocalAgentModel, localAgentIdFromModel, stripGatewayPrefix } from './model-ids.pure';

/** Providers by the first part of a gateway model id. A slug that isn't here shows as itself. */
const PROVIDER_LABELS: Readonly<Record<string, string>> = {
  ai21: 'AI21',
  'aion-labs': 'Aion Labs',
  alibaba: 'Alibaba',
  allenai: 'Ai2',
  amazon: 'Amazon',
  anthropic: 'Anthropic',
  'arcee-ai': 'Arcee AI',
  azure: 'Azure',
  baidu: 'Baidu',
  bedrock: 'Amazon Bedrock',
  bytedance: 'ByteDance',
  'bytedance-seed': 'ByteDance Seed',
  cerebras: 'Cerebras',
  codex: 'Codex',
  cohere: 'Cohere',
  deepcogito: 'Deep Cogito',
  deepinfra: 'DeepInfra',
  deepseek: 'DeepSeek',
  elevenlabs: 'ElevenLabs',
  fireworks: 'Fireworks',
  google: 'Google',
  'google-gemini': 'Google Gemini',
  groq: 'Groq',
  huggingface: 'Hugging Face',
  'ibm-granite': 'IBM Granite',
  inception: 'Inception',
  inflection: 'Inflection',
  kwaipilot: 'Kwaipilot',
  liquid: 'Liquid AI',
  lmstudio: 'LM Studio',
  mancer: 'Mancer',
  meituan: 'Meituan',
  'meta-llama': 'Meta Llama',
  microsoft: 'Microsoft',
  minimax: 'MiniMax',
  mistralai: 'Mistral AI',
  moonshotai: 'Moonshot AI',
  morph: 'Morph',
  nousresearch: 'Nous Research',
  nvidia: 'NVIDIA',
  ollama: 'Ollama',
  openai: 'OpenAI',
  opencode: 'OpenCode',
  openrouter: 'OpenRouter',
  perplexity: 'Perplexity',
  'prime-intellect': 'Prime Intellect',
  qwen: 'Qwen',
  relace: 'Relace',
  replicate: 'Replicate',
  'stepfun-ai': 'StepFun',
  tencent: 'Tencent',
  togetherai: 'Together AI',
  upstage: 'Upstage',
  vercel: 'Vercel',
  writer: 'Writer',
  'x-ai': 'xAI',
  xiaomi: 'Xiaomi',
  'z-ai': 'Z-AI',
};

/**
 * Other spellings of a provider, brought to the key that the label and picture tables use: "zai"
 * becomes "z-ai" and so shows as "Z-AI".
 */
const PROVIDER_ALIASES: Readonly<Record<string, string>> = { zai: 'z-ai', spacexai: 'x-ai' };

/**
 * Keys have to be lower case and in the spelling that `providerKey` yields, or they are never
 * found. A provider may have a label and no picture.
 */
const PROVIDER_IMAGES: Readonly<Record<string, string>> = {
  alibaba: '/brand/ai/qwen.png',
  amazon: '/brand/ai/amazon.png',
  anthropic: '/brand/ai/anthropic.png',
  baidu: '/brand/ai/baidu.png',
  bytedance: '/brand/ai/bytedance.png',
  cohere: '/brand/ai/cohere.png',
  deepseek: '/brand/ai/deepseek.png',
  google: '/brand/ai/google.png',
  'google-gemini': '/brand/ai/google.png',
  'meta-llama': '/brand/services/meta.png',
  microsoft: '/brand/ai/microsoft.png',
  minimax: '/brand/ai/minimax.png',
  mistralai: '/brand/ai/mistral.png',
  moonshotai: '/brand/ai/moonshot.png',
  nvidia: '/brand/ai/nvidia.png',
  openai: '/brand/ai/openai.png',
  openrouter: '/brand/ai/openrouter.png',
  perplexity: '/brand/ai/perplexity.png',
  qwen: '/brand/ai/qwen.png',
  'x-ai': '/brand/ai/xai.png',
  'z-ai': '/brand/ai/zai.png',
};

/** Stands in for every provider without a picture, and for a picture that doesn't load. */
export const GENERIC_PROVIDER_IMAGE = '/brand/ai/openrouter.png';
const VOICE_IMAGE = '/brand/services/elevenlabs.png';

const isVoiceModel = (modelId: string) => modelId === 'voice_agent' || modelId === 'voice-agent';
/**
 * Lowercases before both the alias lookup and its fallback, so "OpenAI" and "openai" reach the
 * same entry.
 */
const providerKey = (slug: string) => PROVIDER_ALIASES[slug.toLowerCase()] ?? slug.toLowerCase();

/**
 * The fallback is the slug as it came in, capitals included, not the lowercased key.
 */
export const providerLabel = (slug: string): string => PROVIDER_LABELS[providerKey(slug)] ?? slug;

export const providerImage = (slug: string): string =>
  PROVIDER_IMAGES[providerKey(slug)] ?? GENERIC_PROVIDER_IMAGE;

/** The text before the first "/": of a gateway id that is the gateway itself. */
const getProviderFromModelId = (modelId: string): string => modelId.split('/')[0] ?? modelId;

/** The provider behind the gateway. */
export const getProviderSlugFromGatewayModelId = (modelId: string): string =>
  getProviderFromModelId(stripGatewayPrefix(modelId));

/**
 * A voice id has no slash, so it would be taken for a provider slug and get the generic picture if
 * it weren't asked about first.
 */
const getProviderImageFromModelId = (modelId: string): string =>
  isVoiceModel(modelId) ? VOICE_IMAGE : providerImage(getProviderFromModelId(modelId));

/**
 * With the gateway left on, "openrouter/openai/gpt-4o" would show the gateway's picture in place
 * of the provider's.
 */
export const getProviderImageFromGatewayModelId = (modelId: string): string =>
  getProviderImageFromModelId(stripGatewayPrefix(modelId));

/** A model as the task pages name it: "moonshotai/kimi-k2.5" is "Kimi K2.5". */
export function formatModelName(modelId: string): string {
  if (isVoiceModel(modelId)) return 'ElevenLabs';
  const agent = localAgentIdFromModel(modelId);
  // `roleAgentName` gives an id it doesn't know back unchanged. Such a choice falls through to the
  // plain formatting below.
  if (agent && isLocalAgentModel(modelId) && roleAgentName(agent) !== agent) return roleAgentName(agent);
  const id = stripGatewayPrefix(modelId);
  // Without a slash `indexOf` gives -1, so the slice starts at 0 and keeps the whole id.
  return id
    .slice(id.indexOf('/') + 1)
    .split('-')
    .map((word, i) => (i === 0 && /^(gpt|glm)$/i.test(word) ? word.toUpperCase() : capitalised(word)))
    .join(' ');
}

/**
 * Leaves the rest of the word as it is and takes an empty one, which a double hyphen produces in
 * `formatModelName`.
 */
const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

const MODEL_ALIASES: Readonly<Record<string, string>> = {
  opus: 'claude-opus-5',
  sonnet: 'claude-sonnet-5',
  haiku: 'claude-haiku-4-5',
};

/** What records of work hold for a model where the agent tool chose it itself. */
export const OWN_CHOICE_OF_MODEL = 'Agent default';

/** The id behind a short name; a gateway id only loses its gateway. */
export function modelName(modelId: string): string {
  const bare = stripGatewayPrefix(modelId);
  // An id that had a gateway is returned without looking for an alias: "sonnet" becomes
  // "claude-sonnet-5", but "vercel/sonnet" stays "sonnet".
  return bare === modelId ? (MODEL_ALIASES[modelId.toLowerCase()] ?? modelId) : bare;
}

/**
 * Serves two ends: how a piece is spelled, and after which pieces a number is joined by a hyphen.
 * A new word here changes both.
 */
const BRAND_WORDS: Readonly<Record<string, string>> = {
  glm: 'GLM',
  gpt: 'GPT',
  deepseek: 'DeepSeek',
  kimi: 'Kimi',
  qwen: 'Qwen',
  qwq: 'QwQ',
  llama: 'Llama',
  claude: 'Claude',
  gemini: 'Gemini',
  gemma: 'Gemma',
  mistral: 'Mistral',
  mixtral: 'Mixtral',
  grok: 'Grok',
  nemotron: 'Nemotron',
  minimax: 'MiniMax',
  opus: 'Opus',
  sonnet: 'Sonnet',
  haiku: 'Haiku',
  r1: 'R1',
};

/** A model as its maker writes it: "openrouter/openai/gpt-4o" is "GPT-4o". */
export function prettyModelName(modelId: string): string {
  const leaf = modelName(modelId).split('/').at(-1) ?? '';
  // The suffix after a colon goes first, or it would stick to the last piece. `filter` drops the
  // empty pieces that a hyphen at either end leaves.
  const pieces = leaf
    .replace(/:[a-z0-9-]+$/i, '')
    .split(/[-_]+/)
    .filter(Boolean);
  let name = '';
  pieces.forEach((piece, i) => {
    const afterBrand = i > 0 && (pieces[i - 1] ?? '').toLowerCase() in BRAND_WORDS;
    // Only a number straight after a brand word keeps its hyphen. In "claude-haiku-4-5" the 4
    // follows "haiku" and the 5 follows "4", which gives "Claude Haiku-4 5".
    const joint = i === 0 ? '' : afterBrand && /^\d/.test(piece) ? '-' : ' ';
    name += joint + prettyPiece(piece);
  });
  // Asks `leaf`, which still has its suffix. Suffixes other than ":free" vanish from the name.
  return /:free$/i.test(leaf) ? `${name} (Free)` : name;
}

function prettyPiece(piece: string): string {
  const brand = BRAND_WORDS[piece.toLowerCase()];
  if (brand) return brand;
  // Has to come before the next rule, which would raise every letter: "v3b" is to be "V3b", not
  // "V3B".
  if (/^v\d/i.test(piece)) return `V${piece.slice(1)}`;
  // Short codes such as "o3" or "k2.5" go to capitals throughout; beyond five characters only the
  // first letter is raised.
  if (/^[a-z]\d/i.test(piece) && piece.length <= 5) return piece.toUpperCase();
  return capitalised(piece);
}
