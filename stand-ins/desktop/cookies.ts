/*
 * Reads and writes the cookies of one browser context over the debugging protocol and translates
 * between its fields and those of Electron. Nothing is cached: `get` fetches all cookies of the
 * context and filters them here with `matches`. `remove` builds on `get`, because it needs the
 * domain and path of each match to let that cookie expire.
 */
import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Cookie, CookiesGetFilter, CookiesSetDetails, Cookies as RuntimeCookies } from 'electron';
import { startedBrowser } from './runtime';

/**
 * The two tables are each other's reverse. 'unspecified' is in neither: `set` sends undefined for
 * it, and `describe` gives it to a cookie without the field.
 */
const SAME_SITE = { no_restriction: 'None', lax: 'Lax', strict: 'Strict' } as const;
const FROM_SAME_SITE = { None: 'no_restriction', Lax: 'lax', Strict: 'strict' } as const;

/** The cookies of one session, kept by the browser. */
export class Cookies
  extends EventEmitter
  implements Pick<RuntimeCookies, 'get' | 'set' | 'remove' | 'flushStore'>
{
  /**
   * A function and not an id, so a session can be set up before its context exists. Undefined
   * stands for the browser's default context.
   */
  readonly #context: () => Promise<string | undefined>;

  constructor(context: () => Promise<string | undefined>) {
    super();
    this.#context = context;
  }

  async get(filter: CookiesGetFilter): Promise<Cookie[]> {
    const { cdp } = await startedBrowser;
    const { cookies } = await cdp.send('Storage.getCookies', { browserContextId: await this.#context() });
    return cookies.filter((cookie) => matches(cookie, filter)).map(describe);
  }

  async set(details: CookiesSetDetails): Promise<void> {
    const { url, name = '', value = '', domain, path, secure, httpOnly, expirationDate, sameSite } = details;
    // Without a domain the browser ties the cookie to the host of the url, and without `expires`
    // it keeps it as a session cookie.
    const cookie = {
      url,
      name,
      value,
      domain,
      path,
      secure,
      httpOnly,
      expires: expirationDate,
      sameSite: sameSite && sameSite !== 'unspecified' ? SAME_SITE[sameSite] : undefined,
    };
    const { cdp } = await startedBrowser;
    await cdp.send('Storage.setCookies', { cookies: [cookie], browserContextId: await this.#context() });
  }

  async remove(url: string, name: string): Promise<void> {
    const { cdp } = await startedBrowser;
    const browserContextId = await this.#context();
    // One name can occur under several paths and domains, so every match for the url is expired,
    // one after the other.
    for (const { domain, path } of await this.get({ url, name })) {
      // The protocol removes no single cookie, but one that has expired is gone.
      const expired = {
        url,
        name,
        value: '',
        path,
        expires: 1,
        domain: domain?.startsWith('.') ? domain : undefined,
      };
      await cdp.send('Storage.setCookies', { cookies: [expired], browserContextId });
    }
  }

  /** The browser writes its cookies by itself, at the latest when it ends. */
  async flushStore(): Promise<void> {}
}

/**
 * Compares with undefined and not for truth, so a filter of `secure: false` asks for cookies that
 * are not secure, while a missing field asks for nothing.
 */
function matches(cookie: Protocol.Network.Cookie, filter: CookiesGetFilter): boolean {
  if (filter.name !== undefined && filter.name !== cookie.name) return false;
  if (filter.path !== undefined && filter.path !== cookie.path) return false;
  if (filter.secure !== undefined && filter.secure !== cookie.secure) return false;
  if (filter.session !== undefined && filter.session !== cookie.session) return false;
  if (filter.httpOnly !== undefined && filter.httpOnly !== cookie.httpOnly) return false;
  // With or without its dot, 'example.com' takes in cookies of example.com and a.example.com, but
  // not of badexample.com.
  if (filter.domain !== undefined && !covers(`.${filter.domain.replace(/^\./, '')}`, bare(cookie.domain))) {
    return false;
  }
  if (!filter.url) return true;
  const { hostname, pathname, protocol } = new URL(filter.url);
  const local = hostname === 'localhost' || hostname.endsWith('.localhost') || hostname === '127.0.0.1';
  if (cookie.secure && protocol !== 'https:' && !local) return false;
  // The closing slashes make whole folders count: a cookie for '/docs' matches '/docs' and
  // '/docs/a', but not '/docs2'.
  const folder = cookie.path.endsWith('/') ? cookie.path : `${cookie.path}/`;
  return covers(cookie.domain, hostname) && `${pathname}/`.startsWith(folder);
}

const bare = (domain: string) => domain.replace(/^\./, '');
/** A domain that begins with a dot covers every host below it, another only itself. */
const covers = (domain: string, host: string) =>
  host === bare(domain) || (domain.startsWith('.') && host.endsWith(domain));

/**
 * Electron's `hostOnly` is read from the missing leading dot. A session cookie gets no
 * `expirationDate` key at all.
 */
function describe({ sameSite, expires, session, ...cookie }: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly } = cookie;
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    session,
    hostOnly: !domain.startsWith('.'),
    sameSite: sameSite ? FROM_SAME_SITE[sameSite] : 'unspecified',
    ...(session ? {} : { expirationDate: expires }),
  };
}
