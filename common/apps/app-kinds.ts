/**
 * Every kind of app that a project can hold, with all that is said of it anywhere. A new kind is one entry; what it lacks,
 * the compiler names. Which of them can be made and put online is the cloud's to say.
 */

/** Three colours of one hue: a mark, the ground behind it, the line around it. */
export interface AppAccent {
  accent: string;
  tint: string;
  edge: string;
}

/** What finishes a step for such an app, told to managers. */
interface AppPlay {
  /** Whose steps they are: the value of `--role`. */
  role: string;
  /** As the owner would put it. */
  done: string;
  /** The same that the checks of the app look at. */
  proof: string;
  watchOut?: string;
}

/** Panels of an app's page that only some kinds have. */
export type KindPanel =
  | 'phone'
  | 'phones'
  | 'installers'
  | 'capabilities'
  | 'channels'
  | 'requests'
  | 'walkthrough'
  | 'options'
  | 'schedule';

export interface AppKind {
  /** The word that its record has. Some kinds share one, and the framework tells them apart. */
  type: string;
  framework: string;

  /** Name in the icon set. */
  icon: string;
  label: string;
  accent: AppAccent;
  /** What it is for, to someone who doesn't build software. */
  blurb: string;

  /** Can be put online today. */
  live: boolean;
  /** Brimlet makes such apps, where the cloud offers them. */
  made: boolean;
  /** Told to an agent that wants one all the same. */
  notMadeBecause?: string;
  /** What an owner calls it who wishes for one. Agents ask for these when a project has none. */
  wishedAs?: string;

  /** People open it as a page, in a browser or on a phone. */
  isPage: boolean;
  /** People look at it, wherever it runs. */
  hasScreen: boolean;
  /** It runs on the user's own device and can keep no secret. */
  isClient: boolean;
  /** It answers requests, which can be tried out. */
  isApi: boolean;
  /** It has an address that other apps call, so it has to be online before their users come. */
  isService: boolean;

  /** What its record says in place of an address. */
  preview: 'endpoint' | 'schedule' | 'artifact' | 'none';
  /** How it can be tried out, where the cloud doesn't say. */
  triedAs: 'url' | 'chat' | 'none';
  /** The panel from which it reaches its people, when what was published has no address. */
  reachedUnder?: 'phones' | 'installers';
  /** Below its mark, while there is no picture. */
  pictureHint: string;
  /** Above its tab beside a task that changes it. */
  caption: string;
  panels: readonly KindPanel[];
  play?: AppPlay;
}

function accent(color: string, tint = 12, edge = 34): AppAccent {
  const mix = (percent: number) => `color-mix(in oklab, ${color} ${percent}%, transparent)`;
  return { accent: color, tint: mix(tint), edge: mix(edge) };
}

const BACKGROUND = accent('oklch(0.66 0.15 70)', 14, 36);
const NO_PICTURE = 'Nothing deployed yet';
const NO_CAPTION = 'Live preview of the app this task changes.';

const OPENED_BY_PEOPLE = { isPage: true, hasScreen: true, isApi: false, isService: false } as const;
const WITHOUT_SCREEN = { isPage: false, hasScreen: false, isClient: false } as const;

const BACKEND = {
  ...WITHOUT_SCREEN,
  type: 'api',
  framework: 'hono',
  icon: 'Server',
  label: 'Backend service',
  accent: {
    accent: 'var(--bm-app-service-accent)',
    tint: 'var(--bm-app-service-tint)',
    edge: 'var(--bm-app-service-edge)',
  },
  blurb: 'The engine behind your apps. No screen; other apps call it for data.',
  live: false,
  isApi: true,
  isService: true,
  preview: 'endpoint',
  triedAs: 'none',
  pictureHint: 'Open it to try a request',
  caption: 'A service, not a screen. What it does shows up in its log and its checks.',
  panels: ['requests'],
  play: {
    role: 'api',
    done: 'the API endpoint answers, with the shape the caller expects',
    proof: 'it builds, and GET /health plus /openapi.json answer on the running service',
  },
} as const;

/** In the order in which they are offered. */
export const APP_TYPE_META = {
  web: {
    ...OPENED_BY_PEOPLE,
    type: 'web',
    framework: '',
    icon: 'AppWindow',
    label: 'Web app',
    accent: accent('oklch(0.58 0.17 254)'),
    blurb: 'A website people open in a browser — on a phone or a laptop.',
    live: true,
    made: true,
    wishedAs: 'a website, a web app, a dashboard',
    isClient: false,
    preview: 'none',
    triedAs: 'url',
    pictureHint: NO_PICTURE,
    caption: NO_CAPTION,
    panels: ['walkthrough', 'options'],
    play: {
      role: 'web',
      done: 'the page opens and does the thing they asked for',
      proof: 'the app builds, and the running page loads with no console errors',
    },
  },
  mobile: {
    ...OPENED_BY_PEOPLE,
    type: 'mobile',
    framework: '',
    icon: 'Smartphone',
    label: 'Mobile app',
    accent: accent('oklch(0.60 0.18 15)'),
    blurb: 'An app people install on their phone from the App Store or Play.',
    live: false,
    made: true,
    wishedAs: 'a phone app, iPhone or Android, something from the App Store',
    isClient: true,
    preview: 'artifact',
    triedAs: 'none',
    reachedUnder: 'phones',
    pictureHint: NO_PICTURE,
    caption: 'Mobile app — tap through it here, or send a test build to your phone.',
    panels: ['phone', 'phones', 'walkthrough', 'options'],
    play: {
      role: 'mobile',
      done: 'the screen works on a real phone, not only in a simulator',
      proof: 'it typechecks and the bundler serves the app to a connected device',
      watchOut:
        'no emoji as icons. How one looks depends on the fonts of each phone, and a simulator has fewer of them: an icon that looks right in the preview can be an outline or an empty box on a phone. Use an icon component such as `@expo/vector-icons`, or an image asset in `assets/`.',
    },
  },
  'ai-agent': {
    ...WITHOUT_SCREEN,
    type: 'ai-agent',
    framework: '',
    icon: 'Bot',
    label: 'AI Agent',
    accent: accent('oklch(0.58 0.19 300)'),
    blurb: 'An assistant that answers questions or does a job on request.',
    live: false,
    made: false,
    notMadeBecause: 'the AI agent type is not being offered yet',
    isApi: false,
    isService: true,
    preview: 'none',
    triedAs: 'chat',
    pictureHint: 'Open it to talk to it',
    caption: 'An agent has nothing to look at. Its work shows up as the conversation it has.',
    panels: ['capabilities', 'channels'],
    play: {
      role: 'api',
      done: 'the agent answers a real message the way the owner wants',
      proof: 'it builds, and the agent replies to a test message — not that the file compiles',
    },
  },
  'api-hono': {
    ...BACKEND,
    made: true,
    wishedAs: 'a backend, a service, an API, where the data actually lives',
  },
  worker: {
    ...WITHOUT_SCREEN,
    type: 'worker',
    framework: '',
    icon: 'Cpu',
    label: 'Background job',
    accent: BACKGROUND,
    blurb: 'Work that runs in the background — imports, exports, long jobs.',
    live: false,
    made: false,
    notMadeBecause:
      'a background job is not an app — add a secret-guarded POST route to the API app that already exists',
    isApi: false,
    isService: false,
    preview: 'schedule',
    triedAs: 'none',
    pictureHint: 'Runs on its own — open it to see when',
    caption: 'Background work, triggered rather than visited. Run it once here to see what it does.',
    panels: ['schedule'],
  },
  cron: {
    ...WITHOUT_SCREEN,
    type: 'cron',
    framework: '',
    icon: 'Clock',
    label: 'Scheduled job',
    accent: accent('oklch(0.62 0.15 150)'),
    blurb: 'Something that runs on a schedule, like a nightly report.',
    live: false,
    made: false,
    notMadeBecause:
      'a scheduled job is not an app — add the route to the API app and a `crons` entry to its vercel.json',
    isApi: false,
    isService: false,
    preview: 'schedule',
    triedAs: 'none',
    pictureHint: 'Runs on its own — open it to see when',
    caption: 'A job that runs on a schedule. Here is when it next fires, and a button to run it now.',
    panels: ['schedule'],
  },
  'api-python': {
    ...WITHOUT_SCREEN,
    type: 'api',
    framework: 'fastapi',
    icon: 'ChartColumn',
    label: 'Analysis',
    accent: accent('oklch(0.60 0.13 195)'),
    blurb: 'A data and reporting API that other apps can call.',
    live: false,
    made: true,
    isApi: true,
    isService: true,
    preview: 'endpoint',
    triedAs: 'none',
    pictureHint: 'Open it to try a request',
    caption: NO_CAPTION,
    panels: ['requests'],
    play: {
      role: 'python',
      done: 'the FastAPI endpoint produces the report, analysis or media its callers need',
      proof: 'pytest passes and GET /health plus /openapi.json answer on the running service',
    },
  },
  'python-script-flow': {
    ...WITHOUT_SCREEN,
    type: 'python-script-flow',
    framework: '',
    icon: 'ChartColumn',
    label: 'Python script flow',
    accent: BACKGROUND,
    blurb: 'Run Python scripts in sequence with files and values chosen at run time.',
    live: false,
    made: false,
    notMadeBecause: 'script flows are not created this way — use the `api-python` app type',
    isApi: false,
    isService: false,
    preview: 'artifact',
    triedAs: 'none',
    pictureHint: NO_PICTURE,
    caption: NO_CAPTION,
    panels: [],
  },
  desktop: {
    type: 'desktop',
    framework: '',
    icon: 'Monitor',
    label: 'Desktop app',
    accent: accent('oklch(0.55 0.04 265)'),
    blurb: 'A program installed on a computer rather than opened in a browser.',
    live: false,
    made: false,
    notMadeBecause: 'desktop apps are not being offered yet',
    isPage: false,
    hasScreen: true,
    isClient: true,
    isApi: false,
    isService: false,
    preview: 'artifact',
    triedAs: 'none',
    reachedUnder: 'installers',
    pictureHint: NO_PICTURE,
    caption: NO_CAPTION,
    panels: ['installers'],
  },
  /** What records and older tools call a backend service. */
  api: { ...BACKEND, made: false },
} as const satisfies Record<string, AppKind>;

export type AppTypeKey = keyof typeof APP_TYPE_META;
/** What the cloud stores as the type of an app. */
export type AppRecordType = (typeof APP_TYPE_META)[AppTypeKey]['type'];

export const APP_TYPE_KEYS = Object.keys(APP_TYPE_META) as AppTypeKey[];

/** Those that Brimlet makes, by the names under which agents ask for them. */
export const MADE_KINDS = APP_TYPE_KEYS.filter((key) => APP_TYPE_META[key].made);

/** The kind that goes by this name, without a guess. */
export const kindNamed = (name: string | null | undefined): AppKind | undefined =>
  name && Object.hasOwn(APP_TYPE_META, name) ? APP_TYPE_META[name as AppTypeKey] : undefined;
