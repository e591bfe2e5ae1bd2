import type { Kind } from '@/common/daemon/kinds';
import { failureInWords } from '@/common/text/error-message.pure';
import { renewRefusedSession } from '@/src/auth/browser-session';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { CloudError } from './cloud-error';
import { askPageServer } from './page-server';

// biome-ignore lint/suspicious/noExplicitAny: any action fits, whatever it takes
type ActionModule = Record<string, (...args: any[]) => Promise<any>>;

/** The functions of a module, without what else it exports. */
type ActionsOf<M> = { [K in keyof M as M[K] extends ActionModule[string] ? K : never]: M[K] };

/**
 * The page's side of one family in `server/`: functions of the same names and types that run there.
 *
 * They travel over a route and not as server actions of the framework: those run one after another, and
 * every read of a page would wait behind its slowest write.
 */
export function pageActions<M>(family: string): ActionsOf<M> {
  return new Proxy({} as ActionsOf<M>, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        call(`${family}.${String(name)}`, args),
  });
}

// Families that don't say yet what they change.
const KINDS: Readonly<Record<string, Kind>> = {
  agents: 'team',
  'ai-agent-tasks': 'ai-tasks',
  'ai-requests': 'ai-requests',
  composio: 'connections',
  genui: 'ai-requests',
  memory: 'notes',
  organizations: 'account',
  'project-channels': 'channels',
  projects: 'projects',
  storage: 'storage',
  voice: 'voice',
  'workflow-service': 'workflows',
  automations: 'automations',
  'bridge-devices': 'bridge',
};
const kindOf = (family: string): Kind => KINDS[family] ?? 'account';

/** What the names of actions that only ask begin with. Every other one is taken to have changed something. */
const ASKS = /^(?:check|describe|get|list|load|read|search)/;

async function call(name: string, args: unknown[], renewed = false): Promise<unknown> {
  let reply: { result?: unknown; error?: { message: string; status?: number | null; code?: string } };
  try {
    const answer = await askPageServer(`/api/actions/${name}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(args),
    });
    reply = await answer.json();
  } catch {
    throw new CloudError('This window lost its connection to Brimlet. Reload it.');
  }
  const { error } = reply;
  if (error?.status === 401 && !renewed && (await renewRefusedSession())) return call(name, args, true);
  if (error) throw new CloudError(failureInWords(error.message), error.status ?? null, error.code);
  const [kind = '', action = ''] = name.split('.');
  if (!ASKS.test(action)) void quarnApi()?.announceChange({ kind: kindOf(kind) });
  return reply.result;
}
