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
