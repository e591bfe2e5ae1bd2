import { MADE_KINDS } from '@/common/apps/app-kinds';

/** What kinds of apps ask of the agent that works in them. */

const contract = (what: string, file: string, rest: string) =>
  `Before any work in this app, read \`.brimlet/instructions/${file}\` completely and follow it. ${what} ${rest}`;

const PYTHON_API = contract(
  'The app is a FastAPI service that can be deployed as it stands.',
  'brimlet_python_api_instruction.md',
  'Other apps and the API panel rely on its OpenAPI document.',
);
const HONO_API = contract(
  'The app is a Hono service that can be deployed as it stands.',
  'brimlet_hono_api_instruction.md',
  'Other apps and the API panel rely on its `/openapi.json`.',
);
const SCRIPT_FLOW = contract(
  'It says how the Run panel hands over inputs, arguments, what earlier steps produced and where output goes.',
  'brimlet_py_instruction.md',
  'Never assume that a selected input lies under a fixed file name.',
);

/** The contract of an app's type, where it has one. */
export function appContract(appType?: string, framework?: string): string | undefined {
  if (appType === 'api-python' || (appType === 'api' && framework === 'fastapi')) return PYTHON_API;
  if (appType === 'api-hono' || appType === 'api') return HONO_API;
  return appType === 'python-script-flow' ? SCRIPT_FLOW : undefined;
}

export const EXPO_SDK = `Mobile: run \`npx expo install --fix\` once in a fresh clone, before the first \`npm install\` or \`expo start\`. The template may name an SDK older than the app on the owner's phone accepts, and this command is the fix, not a version changed by hand.`;

export const NEW_APPS = `New apps, scheduled work and Python: you can't create an app; the owner's answer does. Ask with \`brimlet ask "<why they need it>" --type create_app --app-type <${MADE_KINDS.join('|')}> --app-name "<name>"\`. Scheduled or background work is not a new app, so never ask for one: it is a route in the API app with an entry under \`crons\` in its \`vercel.json\`, guarded by \`CRON_SECRET\`, or, for long jobs in several steps, the Workflow Development Kit, which is a library. Reports, data analysis, charts and made pictures are a FastAPI service (an \`api-python\` app) that the other apps call through its configured base URL.`;
