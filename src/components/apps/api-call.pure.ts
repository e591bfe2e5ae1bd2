/*
 * Puts the places a service can be called at, and the outcome of a call, into words and options
 * for the screen. Headline, advice and tone read the same result in the same order: nothing sent,
 * no answer, then the status. The functions keep no state, so they can be called in any order.
 */
import type { ApiAuth, ApiCallResult, ApiEnvironment, ApiEnvironments } from '@/common/apps/api-calls';
import { TEXT_OR_NUMBER } from '@/common/daemon/json.pure';

/** How a call to a service is spoken of. */

export interface EnvironmentOption {
  id: ApiEnvironment;
  label: string;
  /**
   * Null exactly when reason is set.
   */
  url: string | null;
  /** Why it can't be called. */
  reason: string | null;
}

/**
 * The order counts: defaultEnvironment takes the first place that has an address.
 */
const PLACES: readonly [ApiEnvironment, label: string, missing: string][] = [
  ['local', 'On this computer', 'Not running here. Open the preview to start it.'],
  ['preview', 'Preview', 'Nothing has been previewed yet.'],
  ['production', 'Live', 'Nothing has gone live yet.'],
];

export const environmentOptions = (urls: Partial<ApiEnvironments>): EnvironmentOption[] =>
  PLACES.map(([id, label, missing]) => {
    // Missing, null and empty addresses alike become null and so get a reason.
    const url = urls[id] || null;
    return { id, label, url, reason: url ? null : missing };
  });

/**
 * With preview and production known but nothing local, this gives preview. With no address at all
 * it falls back to local.
 */
export const defaultEnvironment = (urls: Partial<ApiEnvironments>): ApiEnvironment =>
  environmentOptions(urls).find(({ url }) => url)?.id ?? 'local';

type Result = Pick<ApiCallResult, 'ok' | 'status' | 'statusText' | 'error'> | null | undefined;

const isGood = (status: number) => status >= 200 && status <= 299;
const isRefusal = (status: number) => status === 401 || status === 403;

/**
 * 401, 403 and 404 are picked out before the general cases. What is left below 500, a 302 or a 422
 * for instance, reads "It said no".
 */
function phraseFor(status: number): string {
  if (isGood(status)) return 'It worked';
  if (isRefusal(status)) return 'It refused the request';
  if (status === 404) return 'Nothing there';
  return status >= 500 ? 'The service broke' : 'It said no';
}

export function callHeadline(result: Result): string {
  if (!result) return 'Nothing sent yet';
  const { ok, status, statusText, error } = result;
  // ok tells that an answer came, not that it was a good one: an ok result with status 500 goes on
  // to the phrase below.
  if (!ok || status === null) return error || 'The service did not answer.';
  // Status 404 with the text "Not Found" gives "Nothing there · 404 Not Found"; without a text it
  // ends at the number.
  return `${phraseFor(status)} · ${statusText ? `${status} ${statusText}` : status}`;
}

/**
 * Null where there is nothing to add, as for 200 or 422.
 */
export function callAdvice(result: Result): string | null {
  if (!result) return null;
  const { ok, status } = result;
  if (!ok || status === null)
    return 'Nothing answered at that address. Check the service is running, and that you picked the right environment.';
  if (isRefusal(status))
    return "The service wanted credentials it did not get. The token comes from this app's own settings, not from here.";
  if (status === 404) return 'The service is answering, but nothing is built at that path yet.';
  if (status >= 500)
    return 'The request reached the service and it failed while handling it. Its log will say why.';
  return null;
}

export function callTone(result: Result): 'idle' | 'failed' | 'passed' | 'attention' {
  if (!result) return 'idle';
  if (!result.ok || result.status === null) return 'failed';
  // A redirect such as 302 also asks for attention, since just 200 to 299 pass.
  return isGood(result.status) ? 'passed' : 'attention';
}

/**
 * Header names are compared without regard to case. Undefined if there is none.
 */
export const contentTypeOf = (headers: Readonly<Record<string, string>>): string | undefined =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')?.[1];

/** What stands where a credential belongs, in a text that others may see. */
export function credentialPlaceholder(kind: ApiAuth['kind'], name: string): string {
  if (kind === 'apiKey') return `<${name}>`;
  return kind === 'basic' ? 'Basic <base64 user:password>' : 'Bearer <token>';
}

/** JSON with its lines set in; anything else as it came. Long ids have more digits than a number here can hold. */
export function formatBody(body: string, contentType = ''): string {
  // Without a JSON content type, a body is still tried if it begins with a bracket or brace.
  if (!/json/i.test(contentType) && !/^\s*[[{]/.test(body)) return body;
  try {
    // Checks the body as it came, before numbers are quoted. {1:2} is not JSON, but quoting its
    // numbers would make it so.
    JSON.parse(body);
    // Numbers become strings marked with an escaped null character, so parsing can't round them:
    // 9007199254740993 would otherwise come out as 9007199254740992. Strings are left alone.
    const worded = body.replace(TEXT_OR_NUMBER, (part) => (part.startsWith('"') ? part : `"\\u0000${part}"`));
    // Takes the quotes and the mark off again. A string such as "42" has no mark and keeps its
    // quotes.
    return JSON.stringify(JSON.parse(worded), null, 2).replace(/"\\u0000(-?\d[\d.eE+-]*)"/g, '$1');
  } catch {
    return body;
  }
}
