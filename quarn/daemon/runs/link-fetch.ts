import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { type Agent, request } from 'undici';
import type { LinkCard } from '@/common/cards/link-card';
import { isRecent } from '@/common/time-limit';
import { connectionsOut } from '@/system/way-out';
import { readUnfurl } from './link-card.pure';

/**
 * Previews of links in messages. An agent may have read such an address anywhere, and the request leaves from inside
 * the owner's network: so only public addresses are ever connected to, whatever a name resolves to and wherever a page
 * redirects.
 */

const TTL_MS = 30 * 60_000;
const MAX_BYTES = 512 * 1024;
const MAX_REDIRECTS = 3;
const MAX_ENTRIES = 200;

export interface LinkPreview {
  card: LinkCard | null;
  /** Why there is none. */
  note: string | null;
}

/** By address as it was asked for, oldest first. */
const cache = new Map<string, { at: number; card: LinkCard | null }>();

/** That a link has no preview is an answer as well. */
export async function previewLink(address: string, network = INTERNET): Promise<LinkPreview> {
  const refusal = unfurlRefusal(address, network);
  if (refusal) return { card: null, note: refusal };
  let entry = cache.get(address);
  if (!entry || !isRecent(entry.at, TTL_MS)) {
    entry = { at: Date.now(), card: await fetchCard(address, network) };
    const [oldest] = cache.keys();
    if (cache.size >= MAX_ENTRIES && oldest !== undefined) cache.delete(oldest);
    cache.set(address, entry);
  }
  return { card: entry.card, note: entry.card ? null : 'No preview.' };
}

/** How names are resolved, which addresses may be reached, and how long one may take. */
export interface Network {
  resolve(host: string): Promise<LookupAddress[]>;
  isPublic(address: string): boolean;
  timeoutMs: number;
}

const ON_THIS_NETWORK = 'That address is on this network.';

/** Why an address may not be previewed, as far as it can be told by looking at it. */
export function unfurlRefusal(
  address: string,
  { isPublic }: Pick<Network, 'isPublic'> = INTERNET,
): string | undefined {
  if (!URL.canParse(address)) return 'That is not a web address.';
  const { protocol, hostname, username, password } = new URL(address);
  if (protocol !== 'http:' && protocol !== 'https:') return 'Only web addresses can be previewed.';
  const host = hostname.replace(/^\[|\]$|\.$/g, '');
  if (host === 'localhost' || host.endsWith('.localhost')) return 'That address is on this computer.';
  if (isIP(host) ? !isPublic(host) : !host.includes('.') || /\.(internal|local)$/.test(host))
    return ON_THIS_NETWORK;
  if (username || password) return 'That address carries a sign-in and will not be previewed.';
  return undefined;
}

const PRIVATE_V4 = new BlockList();
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]) {
  const [net = '', bits] = range.split('/');
  PRIVATE_V4.addSubnet(net, Number(bits), 'ipv4');
}
/** All public IPv6 addresses lie in one range; a few parts of it lead back into IPv4 or nowhere. */
const GLOBAL_V6 = new BlockList();
GLOBAL_V6.addSubnet('2000::', 3, 'ipv6');
const SPECIAL_V6 = new BlockList();
SPECIAL_V6.addSubnet('2001::', 23, 'ipv6');
SPECIAL_V6.addSubnet('2001:db8::', 32, 'ipv6');
SPECIAL_V6.addSubnet('2002::', 16, 'ipv6');

function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !PRIVATE_V4.check(address, 'ipv4');
  return GLOBAL_V6.check(address, 'ipv6') && !SPECIAL_V6.check(address, 'ipv6');
}

const INTERNET: Network = {
  resolve: (host) => lookup(host, { all: true }),
  isPublic: isPublicAddress,
  timeoutMs: 4_000,
};

/** What the page at an address says about itself; null when that can't be had. */
async function fetchCard(address: string, network: Network): Promise<LinkCard | null> {
  const connections = connectionsOut({ checked: guardedLookup(network) });
  try {
    const page = await open(address, 'text/html,application/xhtml+xml', connections, network);
    if (!page || !/html/i.test(page.type)) return null;
    const card = readUnfurl(await readCapped(page.body), page.url);
    // The window loads it by itself, and would look for it in the owner's network, too.
    const picture = card.image && (await open(card.image, 'image/*', connections, network).catch(() => null));
    card.image = picture ? picture.url : null;
    return card.title || card.description || card.image ? card : null;
  } catch {
    return null;
  } finally {
    void connections.destroy().catch(() => {});
  }
}

/** Asks for what lies at an address, or where that leads to. Nothing when it isn't there, or not on the internet. */
async function open(address: string, accept: string, connections: Agent, network: Network) {
  let url = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS && !unfurlRefusal(url, network); redirects++) {
    const { statusCode, headers, body } = await request(url, {
      dispatcher: connections,
      headers: { 'user-agent': 'Brimlet/1.0 (+link preview)', accept },
      signal: AbortSignal.timeout(network.timeoutMs),
    });
    // One that isn't read to its end is given up together with the connection, which it calls an error.
    body.on('error', () => {});
    if (statusCode >= 200 && statusCode < 300) return { url, type: String(headers['content-type']), body };
    const next = String(headers.location ?? '');
    if (statusCode < 300 || statusCode >= 400 || !next || !URL.canParse(next, url)) return undefined;
    url = new URL(next, url).href;
  }
  return undefined;
}

/** Connects to exactly the addresses that were checked: a name can't answer differently a moment later. */
function guardedLookup({ resolve, isPublic }: Network): LookupFunction {
  return (host, options, done) => {
    resolve(host).then(
      (found) => {
        const [first] = found;
        if (!first || !found.every(({ address }) => isPublic(address))) {
          done(new Error(ON_THIS_NETWORK), '');
        } else if (options.all) done(null, found);
        else done(null, first.address, first.family);
      },
      (error) => done(error, ''),
    );
  };
}

/** The beginning of a page; what describes it stands there. */
async function readCapped(body: AsyncIterable<Uint8Array>): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    pieces.push(piece);
    size += piece.length;
    if (size >= MAX_BYTES) break;
  }
  return new TextDecoder().decode(Buffer.concat(pieces));
}
