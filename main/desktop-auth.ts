import type {
  DesktopAuthPoll,
  DesktopAuthRequests,
  DesktopAuthTokens,
  DesktopAuthTransaction,
} from '@/common/channels/shell';
import { anyText, recordOf } from '@/common/daemon/json.pure';
import { coreApiBaseUrl } from '@/common/service-urls.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { answerPages } from '@/system/page-channels';

/**
 * A sign-in runs in the system browser, so the app never sees a password. Each transaction has a
 * secret that proves to the cloud who started it; it stays here, in memory, and no page gets it.
 */
export class DesktopAuth {
  private readonly desktopAuthSecrets = new Map<string, string>();

  registerDesktopAuthChannels(): void {
    answerPages<DesktopAuthRequests>({
      'desktop-auth:start': () => this.start(),
      'desktop-auth:poll': (_page, id) => this.poll(id),
      'desktop-auth:consume': (_page, id, consumeToken) => this.consume(id, consumeToken),
      'desktop-auth:cancel': (_page, id) => this.cancel(id),
    });
  }

  private async start(): Promise<DesktopAuthTransaction> {
    const response = await reach('', { method: 'POST' });
    const { clientSecret, ...transaction } = await read<DesktopAuthTransaction & { clientSecret: string }>(
      response,
    );
    this.desktopAuthSecrets.set(transaction.transactionId, clientSecret);
    return { ...transaction, expiresAt: byOwnClock(transaction.expiresAt, response) };
  }

  /** A service that can't answer right now has refused nothing: the page asks again until the sign-in expires. */
  private async poll(id: string): Promise<DesktopAuthPoll> {
    const response = await this.ask(id, '').catch(() => undefined);
    if (!response || response.status === 429 || response.status >= 500) return { status: 'pending' };
    return read(response);
  }

  private async consume(id: string, consumeToken: string): Promise<DesktopAuthTokens> {
    const response = await this.ask(id, '/consume', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ consumeToken }),
    });
    // Tried once, whatever the answer is.
    this.desktopAuthSecrets.delete(id);
    return read(response);
  }

  private async cancel(id: string): Promise<void> {
    if (!this.desktopAuthSecrets.has(id)) return;
    await this.ask(id, '/cancel', { method: 'POST' });
    this.desktopAuthSecrets.delete(id);
  }

  private ask(id: string, path: '' | '/consume' | '/cancel', init: RequestInit = {}): Promise<Response> {
    const secret = this.desktopAuthSecrets.get(id);
    if (!secret) throw new Error('Desktop sign-in request is unavailable');
    return reach(`/${encodeURIComponent(id)}${path}`, {
      ...init,
      headers: { ...init.headers, 'x-desktop-auth-secret': secret },
    });
  }
}

/** A service that is silent for this long can't be reached. */
const SILENT_MS = 20_000;

async function reach(path: string, init: RequestInit): Promise<Response> {
  const base = signInBaseUrl();
  const signal = AbortSignal.timeout(SILENT_MS);
  return fetch(`${base}/desktop-auth/transactions${path}`, { ...init, signal }).catch(() => {
    throw new Error(
      `Could not reach the sign-in service at ${base}. Check that it is running and that you are online.`,
    );
  });
}

/** A clock that is an hour ahead would take every new sign-in for expired. */
function byOwnClock(time: string, { headers }: Response): string {
  const now = Date.now();
  const theirs = Date.parse(headers.get('date') ?? '') || now;
  return new Date(readTime(time) + now - theirs).toISOString();
}

async function read<T>(response: Response): Promise<T> {
  if (!response.ok) throw new Error(await describeAuthFailure(response, signInBaseUrl()));
  return response.json() as Promise<T>;
}

/** Why the sign-in service refused, as a sentence for the user. Its own words come before ours. */
async function describeAuthFailure(response: Response, base: string): Promise<string> {
  const { status } = response;
  if (status === 429) return 'Too many sign-in attempts. Wait a minute and try again.';
  if (status === 404) {
    return `The sign-in service at ${base} has no sign-in route — this build is pointed at the wrong backend. Check BRIMLET_ENV (\`npm run dev:local\` runs against localhost).`;
  }
  const own = await ownWords(response);
  if (own) return own;
  return status >= 500
    ? 'The sign-in service is having a problem. Try again shortly.'
    : `Sign-in was refused (${status}).`;
}

async function ownWords(response: Response): Promise<string | undefined> {
  try {
    const { message, error } = recordOf(JSON.parse(await response.text()));
    return anyText(message || error);
  } catch {
    return undefined;
  }
}

function signInBaseUrl(): string {
  return process.env.BRIMLET_CORE_API_SERVICE_BASE_URL || coreApiBaseUrl();
}
