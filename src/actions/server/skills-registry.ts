/*
 * Finds skills in two places: the registry in the account's cloud, asked through cloudRequest, and
 * a marketplace that is fetched directly with an address and key from the environment. Marketplace
 * searches share one helper, which gives an empty list when no address is set or the reply doesn't
 * report success, but throws a CloudError on a failed HTTP status.
 */
import {
  MarketplaceReply,
  type MarketplaceSkill,
  RegistryPage,
  RegistrySkill,
} from '@/common/records/registry-skill';
import { listOf, readAs, texts } from '@/common/records/schema';
import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment, queryText } from './core-api';

const ROOT = '/v1/skills-registry';
const timeoutMs = 10_000;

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
} = {}): Promise<RegistryPage> {
  // "All" means no filter here, while the marketplace search below spells it "all"; a blank
  // keyword becomes undefined as well.
  const query = {
    keyword: keyword?.trim() || undefined,
    category: category && category !== 'All' ? category : undefined,
    page,
    limit,
  };
  return cloudRequest(`${ROOT}/search`, { reads: RegistryPage, query, timeoutMs });
}

export function getRegistrySkill(id: string): Promise<RegistrySkill> {
  return cloudRequest(`${ROOT}/${pathSegment(id)}`, { reads: RegistrySkill, timeoutMs });
}

export function getRegistryCategories(): Promise<string[]> {
  return cloudRequest(`${ROOT}/categories`, { reads: texts(), timeoutMs });
}

export function listRegistrySkills(): Promise<RegistrySkill[]> {
  return cloudRequest(ROOT, { reads: listOf(RegistrySkill), timeoutMs });
}

/** Without an address there is no marketplace, and every search of it is empty. */
async function marketplace(
  path: string,
  query: Record<string, string | undefined>,
  limitMs: number,
): Promise<MarketplaceSkill[]> {
  // Paths begin with a slash, so one at the end of the address is dropped to avoid a double one.
  const base = process.env.BRIMLET_SKILLS_MARKETPLACE_URL?.replace(/\/$/, '');
  if (!base) return [];
  const key = process.env.BRIMLET_SKILLS_MARKETPLACE_KEY;
  const answer = await fetch(`${base}${path}${queryText(query)}`, {
    headers: { 'Content-Type': 'application/json', ...(key ? { Authorization: `Bearer ${key}` } : {}) },
    cache: 'no-store',
    signal: AbortSignal.timeout(limitMs),
  });
  if (!answer.ok) throw new CloudError(`The marketplace answered ${answer.status}.`, answer.status);
  const reply = readAs(MarketplaceReply, await answer.json());
  return reply?.success ? reply.data : [];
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

/**
 * A blank question gives an empty list without a request.
 */
export async function aiSearchMarketplaceSkills(question: string): Promise<MarketplaceSkill[]> {
  const q = question.trim();
  if (!q) return [];
  return marketplace('/skills/ai-search', { q }, 15_000);
}

/**
 * Gathered from a single search for the first 50 skills by stars, so a category that occurs only
 * further down isn't listed. The Set keeps the order of first appearance, and without a
 * marketplace the result is just "all".
 */
export async function getMarketplaceCategories(): Promise<string[]> {
  const skills = await searchMarketplaceSkills();
  return ['all', ...new Set(skills.map(({ category }) => category))];
}
