/** What pages and process are told about the runtime. `electron` is the release whose API this follows. */
export const VERSIONS: Record<string, string> = {
  node: process.versions.node,
  electron: '45.8.2',
};
