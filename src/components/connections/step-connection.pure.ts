/*
 * Works out from a step's input which app it worked with. The clues are tried from the plainest to
 * the vaguest: a named toolkit, a tool name, an MCP tool, and last a shell command. The first that
 * fits decides, and a list of steps keeps the first find for each slug.
 */
import { CURATED_TOOLKITS, connectionName } from '@/common/connections/toolkits.pure';
import { firstText } from '@/common/daemon/json.pure';

/** The connected app that an agent's step worked with. */
export interface StepConnection {
  slug: string;
  name: string;
  /** What it did there, in plain words. */
  action?: string;
  via: 'connection' | 'mcp';
}

/**
 * Sorted as a copy, longest first, so that where one slug begins another the longer one is
 * matched.
 */
const BY_LENGTH = [...CURATED_TOOLKITS].sort((a, b) => b.length - a.length);
const CURATED = new Set(CURATED_TOOLKITS);
const RUN = /\bbrimlet\s+(?:connection|app)\s+run\s+([A-Za-z0-9_]+)/;

const plainWords = (text: string) => text.replace(/[_-]+/g, ' ').trim();

/** The toolkit whose name an action begins with; failing that, whatever stands before its first "_". */
function toolkitOf(action: string): string | undefined {
  const name = action.toLowerCase();
  const known = BY_LENGTH.find((slug) => name === slug || name.startsWith(`${slug}_`));
  // "shopify_get_orders" gives "shopify"; a name without "_" or with nothing before it gives
  // undefined. This is a guess, so callers check it against `CURATED`.
  return known ?? (name.includes('_') ? name.split('_', 1)[0] || undefined : undefined);
}

function connection(slug: string, via: StepConnection['via'], action = ''): StepConnection {
  // An empty action is left out altogether.
  return { slug, name: connectionName(slug), via, ...(action && { action }) };
}

/**
 * Cutting by length works because the toolkit is how the lowercased action begins:
 * "GMAIL_SEND_EMAIL" leaves "_send_email", then "send email".
 */
const ofAction = (toolkit: string, action: string) =>
  connection(toolkit, 'connection', plainWords(action.toLowerCase().slice(toolkit.length)));

interface Step {
  type: string;
  input?: Record<string, unknown> | null;
}

/** The apps that some steps worked with, each once. */
export function connectionsOf(steps: readonly Step[]): StepConnection[] {
  const found = new Map<string, StepConnection>();
  for (const step of steps) {
    const used = stepConnection(step);
    if (used && !found.has(used.slug)) found.set(used.slug, used);
  }
  return [...found.values()];
}

export function stepConnection({ type, input }: Step): StepConnection | undefined {
  const toolkit = firstText(input?.toolkit);
  if (toolkit) return connection(toolkit.toLowerCase(), 'connection');

  const tool = firstText(input?.tool) ?? '';
  const ofTool = toolkitOf(tool);
  // A guessed toolkit counts only if the step itself says it is an app's action.
  if (ofTool && (CURATED.has(ofTool) || type === 'app_action')) return ofAction(ofTool, tool);

  const called = firstText(input?.brimlet_tool) ?? '';
  if (called.startsWith('mcp__')) {
    // "mcp__Linear__create_issue" gives the server "Linear" and the action "create_issue". A bare
    // "mcp__" has no server and falls through to the command.
    const [, server, ...action] = called.split('__').filter(Boolean);
    if (server) return connection(server.toLowerCase(), 'mcp', plainWords(action.join(' ')));
  }

  const run = RUN.exec(firstText(input?.command) ?? '')?.[1];
  const ofRun = run && toolkitOf(run);
  return ofRun && CURATED.has(ofRun) ? ofAction(ofRun, run) : undefined;
}
