/** What a project or an app has, under the names that its owner reads. Links name a section by its key. */
export interface QuarnResource {
  label: string;
  /** One line that says what is in it. */
  description: string;
  /** What it belongs to: all apps of the project share it, or it is one app's, or one conversation's. */
  scope: 'project' | 'app' | 'thread';
  /** For people who know how software is built. */
  advanced?: true;
  /** What it was called before. */
  formerly?: string;
}

export const QUARN_RESOURCES = {
  overview: { label: 'Overview', description: 'Everything in this project at a glance', scope: 'project' },
  preview: { label: 'Preview', description: 'See the app as it is right now', scope: 'app' },
  deploy: { label: 'Publish', description: 'Put your changes in front of people', scope: 'app' },
  versions: {
    label: 'History',
    description: 'Every published version, newest first',
    scope: 'app',
    advanced: true,
    formerly: 'Versions',
  },
  database: {
    label: 'Data',
    description: 'Everything your app stores',
    scope: 'project',
    formerly: 'Database',
  },
  auth: {
    label: 'User',
    description: 'How people log in to your app',
    scope: 'project',
    formerly: 'Users & Auth',
  },
  storage: {
    label: 'Files',
    description: 'Images, documents, and uploads',
    scope: 'project',
    formerly: 'Storage / Files & media',
  },
  env: {
    label: 'Keys & secrets',
    description: 'Passwords and keys your app needs',
    scope: 'app',
    formerly: 'Environment',
  },
  connections: {
    label: 'Connected apps',
    description: 'Other services your app can use',
    scope: 'project',
    formerly: 'Connections',
  },
  'chat-channels': {
    label: 'Chat channels',
    description: 'LINE, Telegram, Discord and Slack accounts this project can answer on',
    scope: 'project',
  },
  domains: {
    label: 'Domain & hosting',
    description: "Your app's web address, and the domains you own",
    scope: 'app',
    formerly: 'Web / Domains',
  },
  functions: {
    label: 'Functions',
    description: 'Server-side code your app runs',
    scope: 'project',
    advanced: true,
  },
  'ai-gateway': {
    label: 'AI',
    description: 'Model access for this project',
    scope: 'project',
    advanced: true,
    formerly: 'AI Gateway',
  },
  payments: { label: 'Payments', description: 'Take money and track revenue', scope: 'project' },
  billing: {
    label: 'Usage & billing',
    description: "What you're using and what it costs",
    scope: 'project',
    formerly: 'Billing',
  },
  logs: {
    label: 'Activity',
    description: 'What your app has been doing',
    scope: 'project',
    advanced: true,
    formerly: 'Logs',
  },
  workflow: {
    label: 'Automations',
    description: 'Work your app does on its own',
    scope: 'project',
    formerly: 'Workflow / Workflows',
  },
  agents: {
    label: 'AI employees',
    description: 'Agents that run parts of your business',
    scope: 'project',
    formerly: 'Agents',
  },
  artifacts: {
    label: 'Outputs',
    description: 'Files this conversation produced',
    scope: 'thread',
    formerly: 'Files',
  },
  code: { label: 'Code', description: 'The source files behind this app', scope: 'app', advanced: true },
} as const satisfies Record<string, QuarnResource>;

export type QuarnResourceKey = keyof typeof QUARN_RESOURCES;

/** What its owner calls a section; a key that isn't one stays as it is. */
export const resourceLabel = (key: string): string =>
  Object.hasOwn(QUARN_RESOURCES, key) ? QUARN_RESOURCES[key as QuarnResourceKey].label : key;
