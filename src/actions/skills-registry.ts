/*
 * Creates the `skills-registry` actions by passing each export's name to `looks`.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('skills-registry');

export const searchRegistrySkills = looks('searchRegistrySkills');
export const getRegistryCategories = looks('getRegistryCategories');
