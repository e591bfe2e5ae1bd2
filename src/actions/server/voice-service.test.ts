/*
 * Calls the two voice handlers directly with a Request and looks at the Response, while fetch and
 * the access token are mocked so that no outside service is asked. Each test starts signed in and
 * with both keys set, then takes away one condition at a time. The handlers check the page first,
 * then the sign-in, then the key, and fetch last.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { describeScreen, signedUrl } from './voice-service';

/**
 * Vitest lifts vi.mock above ordinary constants, so the function it uses has to be hoisted too.
 */
const signedIn = vi.hoisted(() => vi.fn(async () => 'token'));
vi.mock('@/src/auth/session', () => ({ getAccessToken: signedIn }));

const fetch = vi.fn<(url: string, init: RequestInit) => Promise<Response>>();
beforeEach(() => {
  vi.stubGlobal('fetch', fetch.mockReset());
  vi.stubEnv('ELEVENLABS_API_KEY', 'secret');
  vi.stubEnv('OPENROUTER_API_KEY', 'secret');
});
afterEach(() => vi.unstubAllEnvs());

const ask = (site = 'same-origin') =>
  new Request('http://app.test/?agent_id=a%26b', { headers: { 'sec-fetch-site': site } });
const answer = async (reply: Promise<Response>) => {
  const response = await reply;
  return [response.status, await response.json()];
};

test('a talk begins with an address, and the key stays here', async () => {
  fetch.mockResolvedValue(Response.json({ signed_url: 'wss://talk' }));
  expect(await answer(signedUrl(ask()))).toEqual([200, { signedUrl: 'wss://talk' }]);
  const [url, { headers }] = fetch.mock.calls[0]!;
  // The id came in as "a%26b"; were it not encoded again on the way out, the service would read
  // just "a".
  expect(new URL(url).searchParams.get('agent_id')).toBe('a&b');
  expect(headers).toEqual({ 'xi-api-key': 'secret' });
});

test('nobody else spends the keys, and a missing or refused one is said in a sentence', async () => {
  expect((await signedUrl(ask('cross-site'))).status).toBe(403);
  // Only the next call fails, and the handler takes that as not signed in rather than letting the
  // error out.
  signedIn.mockRejectedValueOnce(new Error());
  expect((await signedUrl(ask())).status).toBe(401);
  vi.stubEnv('ELEVENLABS_API_KEY', '');
  expect(await answer(signedUrl(ask()))).toEqual([
    503,
    { error: expect.stringContaining('ELEVENLABS_API_KEY') },
  ]);
  // None of the three refusals above may have cost a request.
  expect(fetch).not.toHaveBeenCalled();
  vi.stubEnv('ELEVENLABS_API_KEY', 'old');
  fetch.mockResolvedValue(Response.json({}, { status: 401 }));
  expect(await answer(signedUrl(ask()))).toEqual([
    502,
    { error: expect.stringContaining('refused the key') },
  ]);
  // A status below 500 other than 401 and 403 is taken as an unknown agent, hence the hint at its
  // setting.
  fetch.mockResolvedValue(Response.json({}, { status: 404 }));
  expect(await answer(signedUrl(ask()))).toEqual([
    502,
    { error: expect.stringContaining('ELEVENLABS_AGENT_ID') },
  ]);
});

test('a picture of the screen is described in answer to a question', async () => {
  const look = (body: object) =>
    describeScreen(
      new Request('http://app.test/', {
        method: 'POST',
        headers: { 'sec-fetch-site': 'same-origin' },
        body: JSON.stringify(body),
      }),
    );
  fetch.mockResolvedValue(Response.json({ choices: [{ message: { content: 'A cat.' } }] }));
  expect(await answer(look({ screenshot: 'QUJD', query: 'What is it?' }))).toEqual([
    200,
    { description: 'A cat.' },
  ]);
  expect(fetch.mock.calls[0]![1].body).toContain('data:image/png;base64,QUJD');
  expect((await look({ screenshot: 'QUJD' })).status).toBe(400);
});
