/*
 * Turns the unchecked fields of a request into one HTTP call and a result that can be shown. The
 * credentials come first: each is looked up in the settings, registered for redaction and placed
 * in a header, a cookie or the query. Only then does the call go out, since the answer is redacted
 * by what has been registered until then. The address is built twice, once with the real query
 * values for sending and once with a placeholder for showing. Bad input doesn't throw in the
 * helpers here: entries that can't be used are dropped, and unreadable uploads become notes.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import {
  API_AUTH_KINDS,
  type ApiAuth,
  type ApiCallResult,
  type EnvCredential,
} from '@/common/apps/api-calls';
import { credentialValue } from '@/common/apps/credential-text.pure';
import { firstText, isRecord, textOf } from '@/common/daemon/json.pure';
import { redact, registerSecret } from '@/quarn/daemon/server/redact.pure';
import { readHttp } from '@/system/http-read';
import { authHeaderFrom, cleanHeaders, cleanMethod, mergeHeaders } from './api-requests';
import { AUTH_ENV_KEYS, envKeyForAuth } from './openapi-catalog';
import { joinUrl } from './page-check';

/**
 * One call to a service, with the owner's credentials. These come from the app's settings on this computer and never reach
 * a page: whoever calls names them, and they are hidden in what comes back.
 */

const TIMEOUT_MS = 30_000;
const MAX_BODY = 262_144;
const MAX_UPLOAD_MB = 25;
const MAX_FORM_ENTRIES = 60;
const MAX_CREDENTIALS = 10;
const HIDDEN = '[redacted]';

export interface ApiCall {
  /** Of the service. */
  base: string;
  path: string;
  /** As they came with the request: what isn't usable is left out. */
  method: unknown;
  headers: unknown;
  body: unknown;
  form: unknown;
  envCredentials: unknown;
  /** The app's settings. */
  env: Readonly<Record<string, string>>;
}

export async function sendApiCall(call: ApiCall): Promise<ApiCallResult> {
  const method = cleanMethod(call.method) ?? 'GET';
  const filled = credentialsFrom(call.envCredentials, call.env);
  const byDefault = authHeaderFrom(call.env);
  // The token is registered without its scheme word, so that it is also found where a service
  // repeats it alone.
  hideFromNowOn(byDefault.Authorization?.replace(/^Bearer /, ''));

  const at = (place: ApiAuth['location']) => filled.filter(({ location }) => location === place);
  const pairs = (place: ApiAuth['location']) => at(place).map(({ name, value }) => [name, value] as const);
  // Later layers win, whatever the case of their names: a caller's own "authorization" replaces a
  // named credential, which in turn replaces the default bearer token.
  let headers = mergeHeaders(
    byDefault,
    cleanHeaders(Object.fromEntries(pairs('header'))),
    cleanHeaders(call.headers),
  );
  const cookies = pairs('cookie').map((pair) => pair.join('='));
  if (cookies.length > 0) {
    // A merge would replace a Cookie header that the caller has set, so its value is joined with
    // the credentials first: "a=1" and a credential sid with the value x give "a=1; sid=x".
    const name = Object.keys(headers).find((key) => key.toLowerCase() === 'cookie');
    const all = [...(name ? [headers[name]!] : []), ...cookies].join('; ');
    headers = mergeHeaders(headers, cleanHeaders({ Cookie: all }));
  }

  // An empty list counts as no form, so the plain body is still sent. With a form, that body is
  // ignored.
  const hasForm = Array.isArray(call.form) && call.form.length > 0;
  const form = hasForm ? await formDataFrom(call.form as unknown[]) : undefined;
  // The boundary between the parts is in it, and only who writes the form knows that.
  if (form) headers = without(headers, 'content-type');
  // Fetch refuses a GET or HEAD request that has a body, so for these two it is dropped.
  const sendsBody = method !== 'GET' && method !== 'HEAD';

  const query = pairs('query');
  // Encoding happens here because withQuery inserts values as they are. That also lets the
  // placeholder stay readable in the address that is shown.
  const secretQuery = query.map(([name, value]) => [name, encodeURIComponent(value)] as const);
  const answer = await readHttp(joinUrl(call.base, withQuery(call.path, secretQuery)), {
    method,
    headers,
    body: sendsBody ? (form?.data ?? textOf(call.body)) : undefined,
    redirect: 'manual',
    timeoutMs: TIMEOUT_MS,
    maxChars: MAX_BODY,
  });
  // Shared by both results. The query credentials keep their names, but their values are replaced
  // before the address is built, so this doesn't depend on redaction.
  const about = {
    durationMs: answer.durationMs,
    url: joinUrl(
      call.base,
      withQuery(
        call.path,
        query.map(([name]) => [name, HIDDEN]),
      ),
    ),
    ...(form && form.notes.length > 0 && { notes: form.notes }),
  };
  if (!answer.answered) {
    const error = answer.timedOut ? `No answer within ${TIMEOUT_MS / 1000} seconds.` : redact(answer.error);
    return {
      ok: false,
      status: null,
      statusText: null,
      headers: {},
      body: '',
      truncated: false,
      ...about,
      error,
    };
  }
  // Here ok means that an answer came, not that the service was content: a 404 or 500 ends here
  // too, with its status.
  return {
    ok: true,
    status: answer.status,
    statusText: answer.statusText || null,
    headers: Object.fromEntries(
      [...answer.headers.keys()].map((name) => [name, redact(answer.headers.get(name))]),
    ),
    body: redact(answer.body),
    truncated: answer.truncated,
    ...about,
  };
}

/** A service can answer with what it was sent, also in the form in which it was sent. */
function hideFromNowOn(...values: (string | undefined)[]): void {
  // Query values travel percent-encoded, so a secret such as "a/b" must also be recognised as
  // "a%2Fb".
  for (const value of values) {
    registerSecret(value);
    registerSecret(value && encodeURIComponent(value));
  }
}

type Filled = Pick<ApiAuth, 'location' | 'name'> & { value: string };

/**
 * Finds the secret for each named credential and registers it on the way. An entry that is
 * malformed, or whose setting is absent or blank, gives nothing, and the call goes out without it.
 */
function credentialsFrom(value: unknown, env: ApiCall['env']): Filled[] {
  const wanted = Array.isArray(value) ? value.slice(0, MAX_CREDENTIALS) : [];
  return wanted.flatMap((entry) => {
    const auth = isRecord(entry) && readCredential(entry);
    const key = auth && envKeyForAuth(auth, Object.keys(env), AUTH_ENV_KEYS);
    const secret = key && env[key]?.trim();
    if (!auth || !secret) return [];
    const text = credentialValue(auth.kind, secret);
    // The text that is sent can differ from the stored secret, so both are registered, the former
    // without a leading "Basic ".
    hideFromNowOn(secret, text.replace(/^Basic /, ''));
    return [{ location: auth.location, name: auth.name, value: text }];
  });
}

function readCredential(entry: Record<string, unknown>): EnvCredential | undefined {
  const { scheme, location, name } = entry;
  const kind = API_AUTH_KINDS.find((one) => one === entry.kind);
  if (!kind || typeof scheme !== 'string') return undefined;
  const known = { kind, scheme, envKey: firstText(entry.envKey) ?? null };
  // Every kind but apiKey goes into the Authorization header, whatever location or name the entry
  // gives. Only an API key needs both, and is dropped without them.
  if (kind !== 'apiKey') return { ...known, location: 'header', name: 'Authorization' };
  if (typeof name !== 'string') return undefined;
  return location === 'header' || location === 'query' || location === 'cookie'
    ? { ...known, location, name }
    : undefined;
}

/** The path with these parameters in place of any of the same names. */
function withQuery(path: string, added: readonly (readonly [name: string, encoded: string])[]): string {
  // With nothing to add, the path stays untouched, fragment included. Otherwise
  // "/orders?key=1&page=2#top" with key set to abc loses its fragment and its old key, and becomes
  // "/orders?page=2&key=abc".
  if (added.length === 0) return path;
  const [before = '', query = ''] = path.split('#', 1)[0]!.split(/\?(.*)/s);
  const names = added.map(([name]) => name);
  const kept = query.split('&').filter((part) => {
    // Names are compared decoded, so "k%65y" counts as "key". The parts that stay keep their own
    // spelling, and empty ones are dropped.
    const [name] = new URLSearchParams(part).keys();
    return name !== undefined && !names.includes(name);
  });
  const filled = added.map(([name, value]) => `${encodeURIComponent(name)}=${value}`);
  return `${before}?${[...kept, ...filled].join('&')}`;
}

const without = (headers: Record<string, string>, unwanted: string) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== unwanted));

/** What can't be sent along is left out, and said: otherwise the service's complaint would be a riddle. */
async function formDataFrom(entries: readonly unknown[]) {
  const data = new FormData();
  const notes: string[] = [];
  for (const entry of entries.slice(0, MAX_FORM_ENTRIES)) {
    const name = isRecord(entry) && firstText(entry.name);
    if (!name) continue;
    const path = textOf(entry.filePath);
    // An entry with a file path is an upload, and its value is ignored. One without is a text
    // field, empty if it has no value.
    if (!path) {
      data.append(name, textOf(entry.value) ?? '');
      continue;
    }
    const type = textOf(entry.contentType) ?? 'application/octet-stream';
    const file = await readUpload(path);
    // A string is the reason for a failure, a buffer the content. One bad file leaves a note while
    // the other entries are still sent.
    if (typeof file === 'string') notes.push(`${basename(path)} wasn’t sent: ${file}`);
    else data.append(name, new Blob([file], { type }), basename(path));
  }
  return { data, notes };
}

/** The file, or why it can't be sent. */
async function readUpload(path: string): Promise<Buffer<ArrayBuffer> | string> {
  try {
    // Kind and size are checked before reading, so that a large file isn't loaded just to be
    // refused. Exactly 25 MB still passes.
    const found = await stat(path);
    if (!found.isFile()) return 'it is no file.';
    if (found.size > MAX_UPLOAD_MB * 1024 * 1024) return `it is larger than ${MAX_UPLOAD_MB} MB.`;
    return await readFile(path);
  } catch {
    return 'it can’t be read.';
  }
}
