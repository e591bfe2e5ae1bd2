import { expect, test } from 'vitest';
import { ROUTES } from '.';

/**
 * An agent may ask for every route but its owner's own. So whoever adds one that changes something decides here what holds
 * it back: `ownerOnly`, a `passGate` that asks the owner first, or nothing. For the last two, `-u` adds it to the list:
 *
 *     npm run unit -- quarn/daemon/routes/open-to-agents -u
 */
test('agents may ask for no route that nobody has thought about', async () => {
  const open = new Map<string, string[]>();
  for (const [line, { ownerOnly }] of ROUTES.flatMap((table) => Object.entries(table)).sort()) {
    const [method = '', path = ''] = line.split(' ');
    if (method !== 'GET' && !ownerOnly) open.set(path, [...(open.get(path) ?? []), method]);
  }
  const list = [...open].map(([path, methods]) => `${path} ${methods.join(' ')}\n`).sort();
  await expect(list.join('')).toMatchFileSnapshot('./open-to-agents.txt');
});
