/**
 * Who may import whom, from the bottom up. `npm run check` holds every import against it; what the folders are for
 * stands in ARCHITECTURE.md.
 */

/**
 * By the folder that they lie in: each folder imports those that stand before it, and never one that stands after it.
 * Folders on one floor, in brackets, import each other. An empty list leaves its folders unchecked.
 */
export const floors = {
  '': [
    'common',
    'system',
    ['quarn/cli', 'quarn/creative', 'quarn/daemon'],
    'desktop',
    'collab',
    'workspace',
    'workflow',
    'bridge',
    'quarn/host',
    'main',
  ],
  'quarn/daemon': [
    'cloud',
    'server',
    'apps',
    'shipping',
    'agents',
    'memory',
    'context',
    'workbench',
    'runs',
    'design',
    'builds',
    'planning',
    'console',
    'routes',
  ],
  src: [['actions', 'analytics', 'auth', 'constants', 'quarn-client', 'stores'], 'components', 'app'],
  'src/components': [
    // What any page is made of.
    'kit',
    'common',
    'desktop-window',
    'records',
    // Pieces that several areas share.
    'files',
    'folders',
    'agents',
    'connections',
    'approvals',
    'composer',
    'conversation',
    // The areas.
    'tasks',
    'memory',
    'team',
    'apps',
    'ai-tasks',
    'cloud',
    'business',
    'design',
    'board',
    'console',
    'projects',
    'videos',
    'workflow',
    'organization',
    'workspace',
    'library',
    'usage',
    'voice',
    // Pages that bring areas together, and the frame around them.
    'studio',
    'home',
    'task-page',
    'channel',
    'command-deck',
    'floating-chat',
    'collab',
    'chat-apps',
    'onboarding',
    'settings',
    'contact',
    'shell',
    'auth',
  ],
};

/** Programs of their own: they import common/ alone, and nobody imports them. */
export const programs = {
  src: 'Pages reach the process through its channels',
  cli: 'The command-line tool stays small',
  'stand-ins': 'Stand-ins replace outside parts and know nothing of the app',
};

/** They import what they like, and nothing of the product imports them. */
export const tools = ['scripts', 'test'];
