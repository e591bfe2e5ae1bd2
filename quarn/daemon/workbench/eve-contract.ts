import { AppRecord } from '@/common/records/app';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

/** What an app that is an AI agent promises: it is written with Eve, a framework of its own maker. */

export const EVE_HEALTH_ROUTE = '/eve/v1/health';
export const EVE_SESSION_ROUTE = '/eve/v1/session';

/** There in every agent, with or without a file of its own. */
export const BUILT_IN_CHANNEL = 'eve';

/** Where messages of a channel arrive. */
export const channelRoute = (id: string) =>
  id === BUILT_IN_CHANNEL ? EVE_SESSION_ROUTE : `/eve/v1/${encodeURIComponent(id)}`;

export const withoutSlash = (url: string) => url.replace(/\/+$/, '');

/** Where the app is published: its test site or the live one, whichever is preferred and there. */
export async function publishedAddress(
  upstream: UpstreamLike,
  appId: string,
  prefer: 'preview' | 'production',
): Promise<string | undefined> {
  const { data } = await upstream.call({ path: upstreamPath('apps', appId), reads: AppRecord });
  if (!data) return undefined;
  const { previewUrl, productionUrl } = data;
  const address = prefer === 'preview' ? previewUrl || productionUrl : productionUrl || previewUrl;
  return address && withoutSlash(address);
}
