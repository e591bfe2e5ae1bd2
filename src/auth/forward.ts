import type { NextRequest } from 'next/server';
import { PAGE_KEY } from './page-key';
import { askAuthService, authServiceKey, authServiceUrl } from './service';

const PASSED_ON = ['authorization', 'content-type', 'x-client-info', 'x-supabase-api-version'];

/**
 * Pages speak to the authentication service through their own origin. So they need to know neither its
 * address nor its key, and the same build of the pages serves every backend.
 */
export async function forwardToAuthService(request: NextRequest): Promise<Response> {
  const headers = new Headers({ apikey: authServiceKey() });
  for (const name of PASSED_ON) {
    const value = request.headers.get(name);
    if (value) headers.set(name, value);
  }
  if (headers.get('authorization') === `Bearer ${PAGE_KEY}`) {
    headers.set('authorization', `Bearer ${authServiceKey()}`);
  }
  try {
    const address = `${authServiceUrl()}${request.nextUrl.pathname}${request.nextUrl.search}`;
    const answer = await askAuthService(address, {
      method: request.method,
      headers,
      body: request.method === 'GET' ? undefined : await request.arrayBuffer(),
      redirect: 'manual',
      cache: 'no-store',
    });
    const type = answer.headers.get('content-type');
    return new Response(answer.body, {
      status: answer.status,
      headers: { 'cache-control': 'no-store', ...(type ? { 'content-type': type } : {}) },
    });
  } catch {
    // 503 is what the client tries again after.
    return Response.json(
      {
        code: 503,
        error_code: 'unreachable',
        msg: 'Brimlet can’t reach its sign-in service. Check your connection and try again.',
      },
      { status: 503 },
    );
  }
}
