/**
 * How the kinds of app that a project has are finished and proven, so that a manager doesn't plan all of them like a web
 * page. Says nothing of kinds the project lacks, except which it could add.
 */

interface AppTypePlay {
  type: string;
  /** Whose steps they are: the value of `--role`. */
  role: string;
  /** As the owner would put it. */
  done: string;
  /** The same that the checks of the app look at. */
  proof: string;
  watchOut?: string;
}

/** The kinds that are still built. */
const APP_TYPE_PLAYS: readonly AppTypePlay[] = [
  {
    type: 'web',
    role: 'web',
    done: 'the page opens and does the thing they asked for',
    proof: 'the app builds, and the running page loads with no console errors',
  },
  {
    type: 'api',
    role: 'api',
    done: 'the API endpoint answers, with the shape the caller expects',
    proof: 'it builds, and GET /health plus /openapi.json answer on the running service',
  },
  {
    type: 'ai-agent',
    role: 'api',
    done: 'the agent answers a real message the way the owner wants',
    proof: 'it builds, and the agent replies to a test message — not that the file compiles',
  },
  {
    type: 'mobile',
    role: 'mobile',
    done: 'the screen works on a real phone, not only in a simulator',
    proof: 'it typechecks and the bundler serves the app to a connected device',
    watchOut:
      'no emoji as icons. How one looks depends on the fonts of each phone, and a simulator has fewer of them: an icon that looks right in the preview can be an outline or an empty box on a phone. Use an icon component such as `@expo/vector-icons`, or an image asset in `assets/`.',
  },
  {
    type: 'api-python',
    role: 'python',
    done: 'the FastAPI endpoint produces the report, analysis or media its callers need',
    proof: 'pytest passes and GET /health plus /openapi.json answer on the running service',
  },
];

/** They run on the user's own device and can keep no secret. */
const CLIENT_ONLY_TYPES = ['mobile', 'desktop'];
const BACKEND_TYPES = ['api', 'api-python'];
const HEADLESS_TYPES = ['api', 'api-python', 'ai-agent'];
const SCREEN_TYPES = ['web', 'mobile', 'desktop'];

/** What a project could have besides, each at most once. */
const ADDABLE_KINDS: readonly { flag: string; fills: readonly string[]; says: string }[] = [
  { flag: 'web', fills: ['web'], says: 'a website, a web app, a dashboard' },
  {
    flag: 'mobile',
    fills: ['mobile'],
    says: 'a phone app, iPhone or Android, something from the App Store',
  },
  {
    flag: 'api-hono',
    fills: BACKEND_TYPES,
    says: 'a backend, a service, an API, where the data actually lives',
  },
];

const OTHER_NAMES: Readonly<Record<string, string>> = { 'api-hono': 'api', python: 'api-python' };

/** Takes the distinct types of a project's apps; nothing when none of them is still built. */
export function appTypePlaybook(appTypes: readonly string[]): string | undefined {
  const types = new Set(appTypes.map((type) => OTHER_NAMES[type] ?? type));
  const has = (set: readonly string[]) => set.some((type) => types.has(type));
  const plays = APP_TYPE_PLAYS.filter(({ type }) => types.has(type));
  if (plays.length === 0) return undefined;
  const missing = ADDABLE_KINDS.filter(({ fills }) => !has(fills));
  return [
    'THE KINDS OF APP IN THIS PROJECT, and what finishes a step for each of them:',
    ...plays.map(playLine),
    has(CLIENT_ONLY_TYPES) && backendRule(has(BACKEND_TYPES)),
    has(HEADLESS_TYPES) && !has(SCREEN_TYPES) && CONSOLE_RULE,
    missing.length > 0 &&
      'KINDS OF APP THIS PROJECT DOES NOT HAVE. When the owner wants one of them, ask for a new app of that kind (`brimlet ask` with `--type create_app`); never build it inside an app that is there:',
    ...missing.map(({ flag, says }) => `  - \`--app-type ${flag}\`: ${says}`),
  ]
    .filter(Boolean)
    .join('\n');
}

const playLine = ({ type, role, done, proof, watchOut }: AppTypePlay) =>
  `  - ${type}: \`--role ${role}\`; done = ${done}; proof = ${proof}.${watchOut ? ` watch out: ${watchOut}` : ''}`;

const backendRule = (isThere: boolean) =>
  `NEEDS A BACKEND. A phone or desktop app is a public client: whoever has it can read all that is in it. So it reaches nothing of Brimlet's infrastructure directly, not the address of the database, not a Brimlet API key, not a key for AI models. Only a backend can hold a credential. ${
    isThere
      ? 'This project already has one: the client gets data, AI, storage and payments through it. Never add a credential to the client.'
      : 'This project HAS NO BACKEND YET, and without one the client reaches no data, AI, storage or payments. The plan must include the backend, with its step filed under `--role api`.'
  }`;

const CONSOLE_RULE =
  'NOTHING THE OWNER CAN OPEN. All that this project has runs without a screen. PLAN A CONSOLE: a web console in the same goal, its step filed under `--role web`. There is no web app for it yet, so ask for one with `--app-type web`. It lets the owner start, stop, change the settings and run the system once by hand: a page that only reports cannot stop a bot.';
