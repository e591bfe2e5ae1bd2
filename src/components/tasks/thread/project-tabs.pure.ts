/** The pages of the parts of a project that agents point to, as far as there are any. */
export const PROJECT_TABS: ReadonlyMap<string, string> = new Map([
  ['console', 'console'],
  ['team', 'team'],
  ['work', 'boards'],
]);
