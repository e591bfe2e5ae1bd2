import { projectHref } from '@/src/components/common/page-links.pure';

/** The pages of the parts of a project that agents point to. */
export const PROJECT_TABS: ReadonlyMap<string, (projectId: string) => string> = new Map<
  string,
  (projectId: string) => string
>([
  ['console', (id) => projectHref(id, 'console')],
  ['design', (id) => projectHref(id, 'design')],
  ['team', (id) => projectHref(id, 'team')],
  ['work', (id) => projectHref(id, 'boards')],
  ['cloud', (id) => `/quarn/dashboard?${new URLSearchParams({ project: id })}`],
  ['files', () => '/collab'],
]);
