import { coreApiUrl } from '@/src/actions/server/core-api-url';

/** Where accounts live: the core API itself, unless the build names another service. */
export function authServiceUrl(): string {
  return process.env.SUPABASE_URL || coreApiUrl();
}

/** The service's public client key. The local backend takes any. */
export function authServiceKey(): string {
  return process.env.SUPABASE_ANON_KEY || 'brimlet-pages';
}

/**
 * Asks the service. Whatever it fails with by itself counts as "not now", and so does a renewal that it is too busy for:
 * its client keeps a session over a 503 only, and would sign the user out after any other failure.
 */
export async function askAuthService(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const answer = await fetch(input, { ...init, signal: AbortSignal.timeout(20_000) });
  const isRenewal = String(input instanceof Request ? input.url : input).includes('grant_type=refresh_token');
  if (answer.status < 500 && !(isRenewal && answer.status === 429)) return answer;
  return new Response(answer.body, { status: 503, headers: answer.headers });
}
