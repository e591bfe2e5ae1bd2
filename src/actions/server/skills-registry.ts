import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, queryText, segment } from './core-api';

const ROOT = '/v1/skills-registry';
const timeoutMs = 10_000;

export interface RegistrySkill {
  id: string;
  name: string;
  [more: string]: unknown;
}

interface SkillPage {
  data: RegistrySkill[];
  total: number;
  page: number;
  limit: number;
}

export function searchRegistrySkills({
  keyword,
  category,
  page = 1,
  limit = 20,
}: {
  keyword?: string;
  category?: string;
  page?: number;
  limit?: number;
} = {}): Promise<SkillPage> {
  const query = {
    keyword: keyword?.trim() || undefined,
    category: category && category !== 'All' ? category : undefined,
    page,
    limit,
  };
  return cloudRequest(`${ROOT}/search`, { query, timeoutMs });
}

export function getRegistrySkill(id: string): Promise<RegistrySkill> {
  return cloudRequest(`${ROOT}/${segment(id)}`, { timeoutMs });
}

export function getRegistryCategories(): Promise<string[]> {
  return cloudRequest(`${ROOT}/categories`, { timeoutMs });
}

export function listRegistrySkills(): Promise<RegistrySkill[]> {
  return cloudRequest(ROOT, { timeoutMs });
}

/** A skill of the outside marketplace, in the form the skill pages show. */
interface MarketplaceSkill {
  id: string;
  name: string;
  emoji: string;
  category: string;
  description: string;
  version: string;
  author?: string;
  status: 'available';
  dependencies: string[];
  configFields: unknown[];
  githubUrl?: string;
  skillUrl?: string;
  stars?: number;
}

/** Without an address there is no marketplace, and every search of it is empty. */
async function marketplace(
  path: string,
  query: Record<string, string | undefined>,
  limitMs: number,
): Promise<MarketplaceSkill[]> {
  const base = process.env.BRIMLET_SKILLS_MARKETPLACE_URL?.replace(/\/$/, '');
  if (!base) return [];
  const key = process.env.BRIMLET_SKILLS_MARKETPLACE_KEY;
  const answer = await fetch(`${base}${path}${queryText(query)}`, {
    headers: { 'Content-Type': 'application/json', ...(key ? { Authorization: `Bearer ${key}` } : {}) },
    cache: 'no-store',
    signal: AbortSignal.timeout(limitMs),
  });
  if (!answer.ok) throw new CloudError(`The marketplace answered ${answer.status}.`, answer.status);
  const reply = (await answer.json()) as {
    success?: boolean;
    data?: { skills?: Partial<MarketplaceSkill>[] };
  };
  if (reply.success !== true || !reply.data?.skills) return [];
  return reply.data.skills.map((skill) => ({
    id: String(skill.id),
    name: skill.name ?? '',
    emoji: skill.emoji ?? '',
    category: skill.category ?? 'general',
    description: skill.description ?? '',
    version: skill.version ?? '1.0.0',
    author: skill.author,
    status: 'available',
    dependencies: skill.dependencies ?? [],
    configFields: skill.configFields ?? [],
    githubUrl: skill.githubUrl,
    skillUrl: skill.skillUrl,
    stars: skill.stars,
  }));
}

export function searchMarketplaceSkills(keyword = '', category?: string): Promise<MarketplaceSkill[]> {
  const query = {
    q: keyword.trim() || undefined,
    page: '1',
    limit: '50',
    sortBy: 'stars',
    category: category && category !== 'all' ? category : undefined,
  };
  return marketplace('/skills/search', query, 10_000);
}

export async function aiSearchMarketplaceSkills(question: string): Promise<MarketplaceSkill[]> {
  const q = question.trim();
  if (!q) return [];
  return marketplace('/skills/ai-search', { q }, 15_000);
}

export async function getMarketplaceCategories(): Promise<string[]> {
  const skills = await searchMarketplaceSkills();
  return ['all', ...new Set(skills.map(({ category }) => category))];
}
