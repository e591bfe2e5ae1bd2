import { createServerClient } from '@supabase/ssr';
import { cookies } from 'next/headers';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { CloudError, isUnanswered } from '@/src/actions/cloud-error';
import { askAuthService, authServiceKey, authServiceUrl } from './service';

/**
 * The signed-in user as the page server sees them. Pages ask `browser-session` instead: both read the
 * same cookie, and whoever finds the token expired renews it for both.
 */
export async function getAccessToken(): Promise<string> {
  const jar = await cookies();
  const client = createServerClient(authServiceUrl(), authServiceKey(), {
    cookieOptions: { name: SESSION_COOKIE },
    global: { fetch: askAuthService },
    cookies: {
      getAll: () => jar.getAll(),
      setAll: (changed) => {
        for (const { name, value, options } of changed) jar.set(name, value, options);
      },
    },
  });
  const { data, error } = await client.auth.getSession();
  if (data.session) return data.session.access_token;
  if (error && isUnanswered(error)) throw new CloudError("Couldn't reach the service.");
  throw new CloudError('You are not signed in.', 401);
}

export async function getCoreApiHeaders(): Promise<Record<string, string>> {
  return { Authorization: `Bearer ${await getAccessToken()}`, 'Content-Type': 'application/json' };
}
