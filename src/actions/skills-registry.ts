import { pageActions } from './page-actions';
import type * as server from './server/skills-registry';

export type { MarketplaceSkill, RegistryPage, RegistrySkill } from './server/skills-registry';

export const {
  searchRegistrySkills,
  getRegistrySkill,
  getRegistryCategories,
  listRegistrySkills,
  searchMarketplaceSkills,
  aiSearchMarketplaceSkills,
  getMarketplaceCategories,
} = pageActions<typeof server>('skills-registry');
