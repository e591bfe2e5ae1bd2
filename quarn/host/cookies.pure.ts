/** Cookies as the headers of requests and answers carry them, for answers that the browser's own network never sees. */

type SameSite = 'no_restriction' | 'strict' | 'lax' | 'unspecified';

interface ParsedCookie {
  name: string;
  value: string;
  path?: string;
  /** Without a dot in front. */
  domain?: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite: SameSite;
  /** In whole seconds since the epoch; without it the cookie stays as long as the app runs. */
  expirationDate?: number;
}

export interface CookieMutations {
  set: (ParsedCookie & { url: string })[];
  remove: { url: string; name: string }[];
}

const SAME_SITE: Readonly<Record<string, SameSite>> = {
  none: 'no_restriction',
  strict: 'strict',
  lax: 'lax',
};

/** One `Set-Cookie` line; undefined when it sets none. `now` is in milliseconds. */
function parseSetCookie(line: string, now: number): ParsedCookie | undefined {
  const [pair = '', ...attributes] = line.split(';');
  const [, name, value = ''] = /^\s*([^=]*[^=\s])\s*=(.*)$/s.exec(pair) ?? [];
  if (!name) return undefined;

  const cookie: ParsedCookie = {
    name,
    value: value.trim(),
    secure: false,
    httpOnly: false,
    sameSite: 'unspecified',
  };
  let maxAge: number | undefined;
  let expires: number | undefined;
  for (const attribute of attributes) {
    const [key = '', ...rest] = attribute.split('=');
    const text = rest.join('=').trim();
    switch (key.trim().toLowerCase()) {
      case 'path':
        cookie.path = text || '/';
        break;
      case 'domain':
        cookie.domain = text.replace(/^\./, '').toLowerCase() || undefined;
        break;
      case 'secure':
        cookie.secure = true;
        break;
      case 'httponly':
        cookie.httpOnly = true;
        break;
      case 'samesite':
        cookie.sameSite = SAME_SITE[text.toLowerCase()] ?? 'unspecified';
        break;
      case 'max-age':
        if (text && Number.isFinite(Number(text))) maxAge = Number(text);
        break;
      case 'expires':
        // The very first moment, with which most servers take a cookie away, is zero.
        if (!Number.isNaN(Date.parse(text))) expires = Date.parse(text);
        break;
    }
  }
  // The age outranks the date.
  const end = maxAge === undefined ? expires : now + maxAge * 1000;
  if (end !== undefined) cookie.expirationDate = Math.floor(end / 1000);
  return cookie;
}

/**
 * What an answer changes in the jar, the removals first: a sign-in may clear a cookie before it sets it anew. Nobody sets
 * a cookie for a host that isn't above their own.
 */
export function cookieMutationsFor(lines: readonly string[], url: string, now: number): CookieMutations {
  const { hostname } = new URL(url);
  const mutations: CookieMutations = { set: [], remove: [] };
  for (const line of lines) {
    const cookie = parseSetCookie(line, now);
    if (!cookie || (cookie.domain && !`.${hostname}`.endsWith(`.${cookie.domain}`))) continue;
    const gone = cookie.expirationDate !== undefined && cookie.expirationDate * 1000 <= now;
    const { name, path, domain } = cookie;
    // The last line about a cookie counts.
    mutations.set = mutations.set.filter(
      (other) => other.name !== name || other.path !== path || other.domain !== domain,
    );
    if (gone) mutations.remove.push({ url, name });
    else mutations.set.push({ ...cookie, url });
  }
  return mutations;
}

export const cookieHeaderValue = (cookies: readonly { name: string; value: string }[]): string =>
  cookies
    .filter(({ name }) => name)
    .map(({ name, value }) => `${name}=${value}`)
    .join('; ');
