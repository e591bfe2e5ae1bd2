import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passApp } from './apps';

/** What the cloud answers, with the parameters that go along; "*" stands for any one part. */
const RELAYED: Readonly<Record<string, readonly string[]>> = {
  'GET manifests': [],
  'GET manifests/*': ['variant'],
  'GET manifests/*/prompt': ['variant', 'userPrompt'],
  'GET channels': ['appType'],
  'GET apps/*/channels': [],
  'POST apps/*/channels': [],
  'DELETE apps/*/channels/*': [],
  'PUT apps/*/channels/*/config': [],
  'GET apps/*/channels/*/setup': ['deployUrl'],
  'POST apps/*/channels/*/setup/*/verify': [],
  'GET apps/*/manifest': [],
  'POST apps/*/run': [],
  'POST apps/*/config': [],
  'GET apps/*/setup': ['deployUrl'],
  'POST apps/*/setup/*/verify': [],
};

const CALLS = Object.entries(RELAYED).map(([call, query]) => ({
  pattern: new RegExp(`^${call.replaceAll('*', '[^/]+')}$`),
  query,
}));

/**
 * What apps are made of, where people can reach them, and their background jobs. All of it lies in the cloud; the keys of a
 * channel only pass through here.
 */
export const handleManifests: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  // Encoded, so that an id with a slash doesn't count as two parts.
  const path = `${method} ${segments.map(encodeURIComponent).join('/')}`;
  const call = CALLS.find(({ pattern }) => pattern.test(path));
  if (!call) return false;
  const [family, appId = ''] = segments;
  if (family === 'apps' && !(await passApp({ ...context, appId }))) return true;
  const query = call.query.length > 0 ? pickQuery(context.query, ...call.query) : undefined;
  return relay(context, { query });
};
