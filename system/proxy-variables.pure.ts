export const NAMES_PROXY = /^(https?|all)_proxy$/i;

const THIS_COMPUTER = ['localhost', '127.0.0.1', '::1'];

/** An environment whose programs reach this computer without the proxy that it names. Few think of saying so themselves. */
export function withoutDetour(env: NodeJS.Dict<string>): NodeJS.Dict<string> {
  if (!Object.entries(env).some(([name, value]) => value && NAMES_PROXY.test(name))) return env;
  const free = env.no_proxy || env.NO_PROXY;
  // It stands for everything, and only by itself.
  if (free === '*') return env;
  const all = [...new Set([...(free ? free.split(',') : []), ...THIS_COMPUTER])].join(',');
  return { ...env, no_proxy: all, NO_PROXY: all };
}
