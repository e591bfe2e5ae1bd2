import { isLoopbackHost } from '@/common/text/web-address.pure';

/**
 * The address under which an app is framed. Brimlet's own pages are at localhost too, and cookies don't tell ports apart:
 * under a name of its own the app never gets to see the user's session, nor another app's.
 */
export function framedAddress(address: string, appId: string): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  const label = appId.toLowerCase().replace(/[^a-z0-9]/g, '');
  if (isLoopbackHost(url.hostname)) url.hostname = `app-${label.slice(0, 32)}.localhost`;
  return url.href;
}

/** The origin that an app has in a browser tab, by which other servers of this computer know it. */
export function ownOrigin(framed: string): string {
  const url = URL.parse(framed);
  return url && /^app-[a-z0-9]*\.localhost$/.test(url.hostname)
    ? `${url.protocol}//localhost${url.port && `:${url.port}`}`
    : framed;
}
