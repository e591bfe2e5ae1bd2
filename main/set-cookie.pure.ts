import type { CookiesSetDetails } from './desktop';

const SAME_SITE = { lax: 'lax', strict: 'strict', none: 'no_restriction' } as const;

/** One `Set-Cookie` line as the window session stores it. Undefined when the line has no name. */
export function readSetCookie(line: string, url: string, now = Date.now()): CookiesSetDetails | undefined {
  const [pair = '', ...attributes] = line.split(';').map((part) => part.trim());
  const equals = pair.indexOf('=');
  if (equals < 1) return undefined;

  const cookie: CookiesSetDetails = { url, name: pair.slice(0, equals), value: pair.slice(equals + 1) };
  let maxAge: number | undefined;
  for (const attribute of attributes) {
    const [key = '', value = ''] = attribute.split(/=(.*)/s);
    switch (key.toLowerCase()) {
      case 'path':
        cookie.path = value;
        break;
      case 'domain':
        cookie.domain = value;
        break;
      case 'secure':
        cookie.secure = true;
        break;
      case 'httponly':
        cookie.httpOnly = true;
        break;
      case 'samesite':
        cookie.sameSite = SAME_SITE[value.toLowerCase() as keyof typeof SAME_SITE];
        break;
      case 'expires':
        cookie.expirationDate ??= Date.parse(value) / 1000 || undefined;
        break;
      case 'max-age':
        maxAge = Number(value);
        break;
    }
  }
  // The age outranks the date.
  if (maxAge !== undefined && Number.isFinite(maxAge)) cookie.expirationDate = now / 1000 + maxAge;
  return cookie;
}
