import type { Kind, Subject } from '@/common/daemon/kinds';
import { failureInWords } from '@/common/text/error-message.pure';
import { renewRefusedSession } from '@/src/auth/browser-session';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { CloudError } from './cloud-error';
import { askPageServer } from './page-server';
import type { ACTIONS } from './server/registry';

type Families = typeof ACTIONS;

declare const changes: unique symbol;
/** Says of an action which kinds it changes. */
export interface Changing<out K extends Kind> {
  readonly [changes]: K;
}

type ArgsOf<A> = A extends (...args: infer Args) => unknown ? Args : never;

/**
 * The page's side of one family in `server/`: functions of the same names and types that run there.
 *
 * They travel over a route and not as server actions of the framework: those run one after another, and
 * every read of a page would wait behind its slowest write.
 */
export function pageActions<F extends keyof Families>(family: F) {
  type Actions = Families[F];
  type Name = keyof Actions & string;
  const send = (name: string, args: unknown[]) => call(`${family}.${name}`, args);
  return {
    /** One that changes nothing that is shown. */
    looks: <N extends Name>(name: N) => ((...args: unknown[]) => send(name, args)) as Actions[N],

    /** One after which whoever shows things of these kinds reads them again; with `ids`, only who may show the same. */
    changes: <N extends Name, K extends Kind>(
      name: N,
      kinds: readonly K[],
      ids?: (...args: ArgsOf<Actions[N]>) => Subject['of'],
    ) =>
      (async (...args: ArgsOf<Actions[N]>) => {
        const result = await send(name, args);
        for (const kind of kinds) void quarnApi()?.announceChange({ kind, of: ids?.(...args) });
        return result;
      }) as Actions[N] & Changing<K>,
  };
}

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
  return reply.result;
}
