/** The kinds of apps a project can hold, what each is made of and what proves that it works. */

export interface AppType {
  /** The stack: two of them, Hono and Python, are services of type `api`. */
  id: string;
  /**
   * The broader kind, equal to `id` unless an entry overrides it. `findAppType` falls back to it
   * when no id fits.
   */
  type: string;
  label: string;
  framework: string;
  deployable: boolean;
  creatable: boolean;
  deployTarget: string | null;
  previewKind: 'url' | 'chat' | 'none';
  scaffoldHint: string;
}

/**
 * One thing to verify, told apart by `kind`: a rule about the files, a command to run, or a probe
 * of the running app. The `name` also appears as a line in the first build prompt, so it has to
 * read as a statement that can hold.
 */
type Check =
  | { id: string; name: string; kind: 'static'; check: Record<string, unknown> }
  | { id: string; name: string; kind: 'command'; command: string }
  | { id: string; name: string; kind: 'live'; probe: Record<string, unknown> };

export interface Manifest {
  id: string;
  label: string;
  description: string;
  outcomes: string[];
  variants: string[];
  verify: Check[];
}

/**
 * Fills in the cautious defaults: not deployable, not creatable, no preview. `more` is spread
 * last, so it can replace even `type`, which is how `api-hono` and `api-python` both become `api`.
 */
const type = (id: string, label: string, scaffoldHint: string, more: Partial<AppType> = {}): AppType => ({
  id,
  type: id,
  label,
  framework: '',
  deployable: false,
  creatable: false,
  deployTarget: null,
  previewKind: 'none',
  scaffoldHint,
  ...more,
});

/**
 * The order matters to `findAppType`: of the two `api` entries the Hono one comes first, so it is
 * the answer when no framework is given.
 */
export const APP_TYPES: AppType[] = [
  type('web', 'Web app', 'Next.js with the app router', {
    deployable: true,
    creatable: true,
    deployTarget: 'vercel',
    previewKind: 'url',
  }),
  type('mobile', 'Mobile app', 'Expo with React Native', { creatable: true }),
  type('ai-agent', 'AI Agent', 'An agent with its instructions in agent/instructions.md', {
    previewKind: 'chat',
  }),
  type('api-hono', 'Backend service', 'A Hono service on Node.js', {
    type: 'api',
    framework: 'hono',
    deployable: true,
    creatable: true,
    deployTarget: 'vercel',
  }),
  type('worker', 'Background job', 'A job that runs when it is called'),
  type('cron', 'Scheduled job', 'A job with its schedule in vercel.json'),
  type('api-python', 'Analysis', 'A FastAPI service', {
    type: 'api',
    framework: 'fastapi',
    deployable: true,
    creatable: true,
    deployTarget: 'vercel',
  }),
  type('python-script-flow', 'Python script flow', 'Python scripts that run one after another'),
  type('desktop', 'Desktop app', 'An Electron app'),
];

/**
 * Each run of characters outside letters, digits and underscore becomes one dash, so
 * `agent/instructions.md` gets the id `has-agent-instructions-md`.
 */
const exists = (path: string): Check => ({
  id: `has-${path.replace(/\W+/g, '-')}`,
  name: `${path} exists`,
  kind: 'static',
  check: { rule: 'file-exists', path },
});
/**
 * No dash is written after `serves` because the path's leading slash turns into one: `/health`
 * gives `serves-health`. `answers` below relies on the same.
 */
const route = (path: string): Check => ({
  id: `serves${path.replace(/\W+/g, '-')}`,
  name: `${path} is served`,
  kind: 'static',
  check: { rule: 'route-exists', path, method: 'GET' },
});
/**
 * Differs from `route` in that the service has to be running: the probe expects status 200, where
 * `route` states a static rule.
 */
const answers = (path: string): Check => ({
  id: `answers${path.replace(/\W+/g, '-')}`,
  name: `${path} answers`,
  kind: 'live',
  probe: { probe: 'http', path, expectStatus: [200] },
});
/** A page that a plain server sends has nothing to build. */
const builds: Check = {
  id: 'build',
  name: 'The app builds',
  kind: 'command',
  command: 'npm run build --if-present',
};

/**
 * Keyed by the `id` of an app type, not by its `type`, since the two `api` stacks have different
 * files to check. An empty list of checks is allowed, as for `python-script-flow`.
 */
const ABOUT: Record<string, [description: string, outcomes: string[], verify: Check[]]> = {
  web: [
    'A site or app people use in a browser.',
    ['Put my business online', 'Build an internal tool', 'A dashboard for my team'],
    [exists('package.json'), builds],
  ],
  mobile: [
    'An app people install on their phone.',
    ['An app for my customers', 'Scan and track things on the go', 'A companion to my web app'],
    [exists('package.json'), exists('app.json')],
  ],
  'ai-agent': [
    'An assistant people talk to.',
    ['Answer my customers', 'Take orders in a chat', 'Help my team find things'],
    [exists('agent/instructions.md')],
  ],
  'api-hono': [
    'A service that other apps and tools call.',
    ['Connect two systems', 'Take in events from outside', 'Share my data with partners'],
    [exists('package.json'), route('/health'), answers('/health')],
  ],
  worker: [
    'Work that runs when something asks for it.',
    ['Process uploads', 'Send messages'],
    [exists('package.json')],
  ],
  cron: [
    'Work that runs on a schedule.',
    ['A report every morning', 'Clean up each night'],
    [exists('vercel.json')],
  ],
  'api-python': [
    'Calculations and models over your data, as a service.',
    ['Forecast my sales', 'Find patterns in my data', 'Score new customers'],
    [exists('requirements.txt'), route('/health'), answers('/health')],
  ],
  'python-script-flow': ['Python scripts that run one after another.', ['Turn files into a report'], []],
  desktop: [
    'An app people install on their computer.',
    ['A tool that works offline'],
    [exists('package.json')],
  ],
};

export const MANIFESTS: Manifest[] = APP_TYPES.map(({ id, label }) => {
  // Each app type needs an entry in `ABOUT`. With one missing, destructuring `undefined` throws
  // while the module loads, so the whole catalog fails and not just that type.
  const [description, outcomes, verify] = ABOUT[id]!;
  return { id, label, description, outcomes, variants: [], verify };
});

/** The stack that a request means: an id, or a type with its framework. */
export function findAppType(named: string, framework?: string | null): AppType | undefined {
  // An id wins outright and the framework is then ignored. Otherwise `api` with `fastapi` finds
  // `api-python`, `api` alone finds `api-hono`, and `api` with a framework that no entry has finds
  // nothing.
  return (
    APP_TYPES.find(({ id }) => id === named) ??
    APP_TYPES.find((entry) => entry.type === named && (!framework || entry.framework === framework))
  );
}

export function firstBuildPrompt(manifest: Manifest, wish: string | undefined): string {
  const checks = manifest.verify.map((check) => `- ${check.name}`);
  // Parts that don't apply turn into a falsy value and are filtered out, so a missing or empty
  // wish or an empty list of checks leaves no blank paragraph. For `web` the checks read "-
  // package.json exists" and "- The app builds".
  return [
    `Build a ${manifest.label.toLowerCase()}: ${manifest.description}`,
    wish && `What it is for: ${wish}`,
    checks.length > 0 && `It is done when all of this holds:\n${checks.join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}
