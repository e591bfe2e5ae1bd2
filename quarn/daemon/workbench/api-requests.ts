import {
  API_METHODS,
  type ApiMethod,
  type SavedRequest,
  type SavedRequestSet,
} from '@/common/apps/api-calls';
import { appRoute } from '@/common/apps/app-route.pure';
import { isRecord, parseJson, recordOf } from '@/common/daemon/json.pure';
import { clamp } from '@/common/text/text-clamp.pure';
import { AUTH_ENV_KEYS } from './openapi-catalog';

/**
 * The calls that show what a service does, as its team keeps them in a file of the app. Wherever a call comes from, it names
 * only what is below the service's address: it goes out with the owner's credentials.
 */

export const REQUESTS_FILE = 'api/requests.json';
const MAX_REQUESTS = 25;
const MAX_NAME = 80;
const MAX_ID = 60;
const MAX_NOTE = 160;

export function cleanMethod(value: unknown): ApiMethod | undefined {
  const word = typeof value === 'string' ? value.trim().toUpperCase() : '';
  return API_METHODS.find((method) => method === word);
}

/** What belongs to the connection and not to the call. */
const OF_THE_CONNECTION: ReadonlySet<string> = new Set([
  'host',
  'content-length',
  'connection',
  'keep-alive',
  'transfer-encoding',
  'upgrade',
  'te',
  'trailer',
  'proxy-authorization',
  'proxy-connection',
]);
const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]+$/;

/** The headers that may be sent. A line break in a value would begin another one. */
export function cleanHeaders(value: unknown): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const [key, text] of Object.entries(recordOf(value))) {
    const name = key.trim();
    if (!HEADER_NAME.test(name) || OF_THE_CONNECTION.has(name.toLowerCase())) continue;
    if (typeof text === 'string' && !/[\r\n]/.test(text)) headers[name] = text;
  }
  return headers;
}

/** Later headers take the place of earlier ones, however these are spelled. */
export function mergeHeaders(
  ...layers: (Readonly<Record<string, string>> | undefined)[]
): Record<string, string> {
  const merged = new Map<string, [name: string, value: string]>();
  for (const header of layers.flatMap((layer) => Object.entries(layer ?? {}))) {
    merged.set(header[0].toLowerCase(), header);
  }
  return Object.fromEntries(merged.values());
}

/** A service's own key, so that nobody has to type it where others can see it. */
export function authHeaderFrom(env: Readonly<Record<string, string>>): Record<string, string> {
  const token = AUTH_ENV_KEYS.map((key) => env[key]?.trim()).find(Boolean);
  return token ? { Authorization: `Bearer ${token}` } : {};
}

function readRequest(entry: unknown): SavedRequest | undefined {
  if (!isRecord(entry)) return undefined;
  const path = appRoute(entry.path ?? entry.url);
  if (!path) return undefined;
  const method = cleanMethod(entry.method) ?? 'GET';
  return {
    id: clamp(entry.id, MAX_ID) || `${method} ${path}`,
    name: clamp(entry.name, MAX_NAME) || `${method} ${path}`,
    method,
    path,
    headers: cleanHeaders(entry.headers),
    body: typeof entry.body === 'string' ? entry.body : null,
    note: clamp(entry.note ?? entry.description, MAX_NOTE) || null,
  };
}

export function readRequests(text: string | undefined): SavedRequestSet {
  if (!text) return { declared: false, requests: [], notes: [] };
  const value = parseJson(text);
  if (value === undefined) {
    const note = `${REQUESTS_FILE} is not valid JSON, so we cannot read the saved requests.`;
    return { declared: true, requests: [], notes: [note] };
  }
  const listed = Array.isArray(value) ? value : recordOf(value).requests;
  const entries = Array.isArray(listed) ? listed : [];
  const usable = new Map<string, SavedRequest>();
  for (const entry of entries) {
    const request = readRequest(entry);
    if (request && !usable.has(request.id)) usable.set(request.id, request);
  }
  const notes: string[] = [];
  if (usable.size > MAX_REQUESTS)
    notes.push(
      `Showing the first ${MAX_REQUESTS} of ${usable.size} saved requests — the rest are in ${REQUESTS_FILE}.`,
    );
  if (entries.length === 0) notes.push(`${REQUESTS_FILE} has no saved requests in it yet.`);
  else if (usable.size === 0)
    notes.push(
      `${REQUESTS_FILE} has entries, but none of them name a path we can call. A path is relative, like "/orders".`,
    );
  return { declared: true, requests: [...usable.values()].slice(0, MAX_REQUESTS), notes };
}
