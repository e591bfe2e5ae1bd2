import { findAction } from './catalog/toolkits';
import { Failure, notFound } from './failure';
import type { Store } from './store';

/** Notes an action of a connected app and answers as if the app had done it, saying that it did not. */
export function executeAction(store: Store, project: string, slug: string, sent: unknown) {
  const known = findAction(slug);
  if (!known) throw notFound('action');
  const { slug: toolkit, name } = known.owner;
  const has = (status: string) =>
    store.count('connection', { under: project, where: { toolkit, status } }) > 0;
  if (!has('ACTIVE'))
    throw new Failure(
      403,
      'not_linked',
      has('EXPIRED')
        ? `The sign-in to ${name} has expired. Connect it again.`
        : `${name} is not connected. Connect it first.`,
    );
  store.insert('executed_action', project, { slug: known.found.slug, arguments: sent });
  return { successful: true, data: { action: known.found.slug, arguments: sent }, simulated: true };
}
