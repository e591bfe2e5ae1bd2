import { isLoopbackHost, portOfUrl } from '@/common/text/web-address.pure';
import type { Session } from '@/desktop/runtime';
import { whenBegunAnew } from '@/quarn/daemon/apps/dev-servers';
import { waitForPort } from '@/system/loopback';

/** Where apps made with Brimlet are published, and where the service that hosts them serves each deployment. */
const HOSTED_DOMAINS = [
  process.env.NEXT_PUBLIC_BRIMLET_APPS_DOMAIN || 'apps.brimlet.invalid',
  process.env.NEXT_PUBLIC_BRIMLET_HOSTING_DOMAIN || 'vercel.app',
];
const MAX_REGISTERED_ORIGINS_PER_WEB_CONTENTS = 128;
/** A dev server names its address a moment before it takes connections. */
const LOOPBACK_PROBE_TIMEOUT_MS = 5_000;

type Headers = Record<string, string[]>;

/** The origins each page may frame, oldest first. */
const originsOfPage = new Map<number, Set<string>>();

/** Apps forbid being framed; only for what a page registered is that lifted, and only for the app itself. */
export function registerQuarnPreviewUrl(pageId: number, url: string): boolean {
  if (!Number.isInteger(pageId) || !isQuarnHostedPreviewUrl(url)) return false;
  const origins = originsOfPage.get(pageId) ?? new Set();
  originsOfPage.set(pageId, origins);
  origins.add(new URL(url).origin);
  const [oldest] = origins;
  if (oldest && origins.size > MAX_REGISTERED_ORIGINS_PER_WEB_CONTENTS) origins.delete(oldest);
  return true;
}

export function clearQuarnPreviewUrls(pageId: number): void {
  originsOfPage.delete(pageId);
}

/** Whether an address can be a preview at all: a published app, a deployment, or a server on this computer. */
export function isQuarnHostedPreviewUrl(url: string): boolean {
  const parsed = webUrl(url);
  if (!parsed) return false;
  const host = parsed.hostname.toLowerCase();
  return (
    isLoopbackHost(host) || HOSTED_DOMAINS.some((domain) => host === domain || host.endsWith(`.${domain}`))
  );
}

/** Waits for a server on this computer to take connections; what is published is there already. */
export async function ensurePreviewReachable(url: string): Promise<boolean> {
  const parsed = webUrl(url);
  if (!parsed) return false;
  if (!isLoopbackHost(parsed.hostname)) return true;
  const port = portOfUrl(parsed);
  await whenBegunAnew(port);
  return waitForPort(port, LOOPBACK_PROBE_TIMEOUT_MS);
}

/** Lets the window of this session frame registered previews. Returns the function that ends it. */
export function installQuarnPreviewHeaderBridge(session: Session, desktopOrigin: string): () => void {
  session.webRequest.onHeadersReceived({ urls: ['http://*/*', 'https://*/*'] }, (details, done) => {
    const { responseHeaders } = details;
    done({
      responseHeaders:
        responseHeaders && isRegisteredFrame(details)
          ? patchQuarnPreviewResponseHeaders(responseHeaders, desktopOrigin)
          : responseHeaders,
    });
  });
  return () => session.webRequest.onHeadersReceived(null);
}

export function patchQuarnPreviewResponseHeaders(headers: Headers, desktopOrigin: string): Headers {
  const patched = Object.entries(headers)
    .filter(([name]) => name.toLowerCase() !== 'x-frame-options')
    .map(([name, values]): [string, string[]] => [
      name,
      /^content-security-policy(-report-only)?$/i.test(name)
        ? values.map((policy) => patchFrameAncestors(policy, desktopOrigin))
        : values,
    ]);
  return Object.fromEntries(patched);
}

function patchFrameAncestors(policy: string, desktopOrigin: string): string {
  return policy
    .split(';')
    .map((directive) => {
      const [name = '', ...sources] = directive.trim().split(/\s+/);
      if (name.toLowerCase() !== 'frame-ancestors') return directive.trim();
      const allowed = sources.filter((source) => source.toLowerCase() !== "'none'");
      return ['frame-ancestors', ...new Set([...allowed, desktopOrigin])].join(' ');
    })
    .join('; ');
}

/** Whether an answer of the browser's network belongs to a frame that its own page registered. */
export function isRegisteredFrame(details: {
  url: string;
  resourceType: string;
  webContentsId?: number;
}): boolean {
  const url = webUrl(details.url);
  if (!url || details.resourceType !== 'subFrame') return false;
  return originsOfPage.get(details.webContentsId ?? -1)?.has(url.origin) ?? false;
}

/** Whether any page registered an address. What is forwarded for a window names no page. */
export function isRegisteredPreview(address: string): boolean {
  const origin = webUrl(address)?.origin;
  return origin !== undefined && [...originsOfPage.values()].some((origins) => origins.has(origin));
}

function webUrl(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  return url.protocol === 'http:' || url.protocol === 'https:' ? url : undefined;
}
