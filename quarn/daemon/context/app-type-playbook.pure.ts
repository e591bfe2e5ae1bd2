import { APP_TYPE_META, type AppTypeKey, kindNamed } from '@/common/apps/app-kinds';

/**
 * How the kinds of app that a project has are finished and proven, so that a manager doesn't plan all of them like a web
 * page. Says nothing of kinds the project lacks, except which it could add.
 */

/** Both go by the name that their apps have in the cloud. */
const OTHER_NAMES: Readonly<Record<string, string>> = { 'api-hono': 'api', python: 'api-python' };
const nameOf = (type: string) => OTHER_NAMES[type] ?? type;

/** In the order in which managers read them. */
const PLAYED: readonly AppTypeKey[] = ['web', 'api', 'ai-agent', 'mobile', 'api-python'];
const WISHED: readonly AppTypeKey[] = ['web', 'mobile', 'api-hono'];

/** Takes the distinct types of a project's apps; nothing when none of them is still built. */
export function appTypePlaybook(appTypes: readonly string[]): string | undefined {
  const types = new Set(appTypes.map(nameOf));
  const kinds = [...types].flatMap((type) => kindNamed(type) ?? []);
  const plays = PLAYED.filter((type) => types.has(type));
  if (plays.length === 0) return undefined;
  const hasBackend = kinds.some(({ isApi }) => isApi);
  const missing = WISHED.filter((type) => (APP_TYPE_META[type].isApi ? !hasBackend : !types.has(type)));
  return [
    'THE KINDS OF APP IN THIS PROJECT, and what finishes a step for each of them:',
    ...plays.map(playLine),
    kinds.some(({ isClient }) => isClient) && backendRule(hasBackend),
    !kinds.some(({ hasScreen }) => hasScreen) && CONSOLE_RULE,
    missing.length > 0 &&
      'KINDS OF APP THIS PROJECT DOES NOT HAVE. When the owner wants one of them, ask for a new app of that kind (`brimlet ask` with `--type create_app`); never build it inside an app that is there:',
    ...missing.map((type) => `  - \`--app-type ${type}\`: ${kindNamed(type)?.wishedAs}`),
  ]
    .filter(Boolean)
    .join('\n');
}

function playLine(type: AppTypeKey): string {
  const { role, done, proof, watchOut } = kindNamed(type)!.play!;
  return `  - ${type}: \`--role ${role}\`; done = ${done}; proof = ${proof}.${watchOut ? ` watch out: ${watchOut}` : ''}`;
}

const backendRule = (isThere: boolean) =>
  `NEEDS A BACKEND. A phone or desktop app is a public client: whoever has it can read all that is in it. So it reaches nothing of Brimlet's infrastructure directly, not the address of the database, not a Brimlet API key, not a key for AI models. Only a backend can hold a credential. ${
    isThere
      ? 'This project already has one: the client gets data, AI, storage and payments through it. Never add a credential to the client.'
      : 'This project HAS NO BACKEND YET, and without one the client reaches no data, AI, storage or payments. The plan must include the backend, with its step filed under `--role api`.'
  }`;

const CONSOLE_RULE =
  'NOTHING THE OWNER CAN OPEN. All that this project has runs without a screen. PLAN A CONSOLE: a web console in the same goal, its step filed under `--role web`. There is no web app for it yet, so ask for one with `--app-type web`. It lets the owner start, stop, change the settings and run the system once by hand: a page that only reports cannot stop a bot.';
