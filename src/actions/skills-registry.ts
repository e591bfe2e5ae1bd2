import { pageActions } from './page-actions';
import type * as server from './server/skills-registry';

export const { searchRegistrySkills, getRegistryCategories } = pageActions<typeof server>('skills-registry');
