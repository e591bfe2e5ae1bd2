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

/** The address that a framed page has in a browser tab, where its person is signed in, and which every browser finds. */
export function unframedAddress(framed: string): string {
  const url = URL.parse(framed);
  if (!url || !/^app-[a-z0-9]*\.localhost$/.test(url.hostname)) return framed;
  url.hostname = 'localhost';
  return url.href;
}

/** The origin that an app has there, by which other servers of this computer know it. */
export const ownOrigin = (framed: string): string => unframedAddress(framed).replace(/\/$/, '');
