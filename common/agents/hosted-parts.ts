/** What an owner sets up of a hosted agent. */
export const HOSTED_PARTS = [
  'skills',
  'tools',
  'mcp-servers',
  'api-tools',
  'resources',
  'secrets',
  'subagents',
  'workflows',
  'triggers',
] as const;

/** What there is to read of one besides. */
export const HOSTED_RECORDS = [
  'versions',
  'test-runs',
  'artifacts',
  'trigger-events',
  'sandbox-templates',
] as const;
