/*
 * Starts a real server on a folder of its own and talks to it as its clients do: through the
 * Supabase client, plain HTTP requests and a WebSocket. The tests cover signing in by password,
 * letter and desktop approval, the bridge to a computer, restarts, and how failures are answered.
 * They share one server and its data, so each test uses its own email addresses. One test closes
 * the server and puts a new one in `cloud`, so addresses are read from `cloud.url` when needed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RunningCloud, startCloud } from './index';
import { Store } from './store';
import { sender, signUpComputer } from './test-account';

const dataFolder = mkdtempSync(join(tmpdir(), 'cloud-'));
let cloud: RunningCloud;
/**
 * Port 0 lets the system choose a free port. The folder stays the same from one start to the next,
 * which is what lets the restart test find its data again. The empty `env` keeps keys on the
 * developer's machine out of the tests.
 */
const start = () => startCloud({ port: 0, dataFolder, testing: true, env: {} });

beforeAll(async () => {
  cloud = await start();
});
// The server is closed first, so that it no longer uses the files when the folder is removed.
afterAll(async () => {
  await cloud.close();
  rmSync(dataFolder, { recursive: true });
});

/**
 * Each call makes a client that stores no session, so a second client knows nothing but the tokens
 * it is handed.
 */
const client = () =>
  createClient(cloud.url, 'any-key', { auth: { persistSession: false, autoRefreshToken: false } });

test('the stock client signs up, signs in, refreshes, reads its user and signs out', async () => {
  const supabase = client();
  const account = { email: 'Jane@example.com', password: 'secret-1' };
  const weak = await supabase.auth.signUp({ ...account, password: 'abc' });
  expect(weak.error).toMatchObject({ status: 422, code: 'weak_password' });
  const made = await supabase.auth.signUp({ ...account, options: { data: { full_name: 'Jane Doe' } } });
  expect(made.data.user).toMatchObject({
    email: 'jane@example.com',
    user_metadata: { full_name: 'Jane Doe' },
  });
  // Signing up gives a user but no session yet; the link in the letter is opened before the first
  // sign-in.
  expect(made.data.session).toBeNull();
  const [letter] = await sender(cloud.url)('GET /__dev/mail');
  expect(letter.to).toBe('jane@example.com');
  expect(await (await fetch(letter.links[0])).text()).toContain('Go back to Brimlet and sign in.');
  // Signing up again with a known address gives no error, just a user with an empty `identities`.
  const again = await supabase.auth.signUp(account);
  expect(again.data.user?.identities).toEqual([]);

  const wrong = await supabase.auth.signInWithPassword({ ...account, password: 'secret-2' });
  expect(wrong.error).toMatchObject({ code: 'invalid_credentials', message: 'Invalid login credentials' });
  const { data } = await supabase.auth.signInWithPassword(account);
  const refresh_token = data.session!.refresh_token;
  // Two clients use the same refresh token at the same moment, as two open windows might. Both
  // must get the same new token, or one of them would be signed out.
  const [one, two] = await Promise.all([
    client().auth.refreshSession({ refresh_token }),
    client().auth.refreshSession({ refresh_token }),
  ]);
  expect(one.data.session!.refresh_token).toBe(two.data.session!.refresh_token);
  expect(one.data.session!.refresh_token).not.toBe(refresh_token);

  const { access_token } = one.data.session!;
  expect((await client().auth.getUser('not.a.token')).error).toMatchObject({ status: 401, code: 'bad_jwt' });
  expect((await client().auth.getUser(access_token)).data.user?.id).toBe(made.data.user?.id);
  // Signing out ends the session on the server too: other clients that hold its access token or
  // its refresh token are refused from here on.
  await supabase.auth.signOut();
  expect((await client().auth.getUser(access_token)).error).toMatchObject({
    name: 'AuthSessionMissingError',
  });
  const stale = await client().auth.refreshSession({ refresh_token: one.data.session!.refresh_token });
  expect(stale.error).toMatchObject({ status: 400, code: 'refresh_token_not_found' });
});

test('a reset letter signs in by its link, once, and only back to this computer', async () => {
  await signUpComputer(cloud.url, 'reset@example.com');
  // Letters pile up over the tests, so the newest one, at the end of the list, is the one just
  // asked for.
  const ask = async (redirectTo: string) => {
    await client().auth.resetPasswordForEmail('reset@example.com', { redirectTo });
    const letters = await (await fetch(`${cloud.url}/__dev/mail`)).json();
    return letters.at(-1).links[0] as string;
  };
  const link = await ask('http://localhost:3333/reset');
  // With `manual` the redirect isn't followed, so the test can read the `location` header; nothing
  // needs to listen on port 3333.
  const first = await fetch(link, { redirect: 'manual' });
  expect(first.headers.get('location')).toMatch(
    /^http:\/\/localhost:3333\/reset#access_token=.+type=recovery/,
  );
  // The first visit used the link up, so the second is sent back with an error in place of tokens.
  const second = await fetch(link, { redirect: 'manual' });
  expect(second.headers.get('location')).toContain('error_description=');
  // For an address on another host there is no redirect at all: the server answers with its own
  // page for a new password.
  const foreign = await fetch(await ask('https://evil.example/take'), { redirect: 'manual' });
  expect(foreign.status).toBe(200);
  expect(await foreign.text()).toContain('Choose a new password');
});

test('a link that was asked for with a code challenge signs in only the client that asked', async () => {
  await signUpComputer(cloud.url, 'pkce@example.com');
  // The client keeps its code verifier in this storage between asking for the letter and
  // exchanging the code. Another client lacks the verifier and couldn't use the code.
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  const auth = { flowType: 'pkce' as const, storage, autoRefreshToken: false };
  const asking = createClient(cloud.url, 'any-key', { auth });
  await asking.auth.resetPasswordForEmail('pkce@example.com', { redirectTo: 'http://localhost:3333/reset' });
  const letters = await sender(cloud.url)('GET /__dev/mail');
  const link = await fetch(letters.at(-1).links[0], { redirect: 'manual' });
  // In this flow the link carries a `code` in the query, not tokens after the `#`.
  const code = new URL(link.headers.get('location')!).searchParams.get('code')!;
  const { data } = await asking.auth.exchangeCodeForSession(code);
  expect(data.user?.email).toBe('pkce@example.com');
  // Changing the password, then signing in with it from a fresh client, shows that the exchange
  // gave a working session.
  expect((await asking.auth.updateUser({ password: 'changed-1' })).error).toBeNull();
  const again = { email: 'pkce@example.com', password: 'changed-1' };
  expect((await client().auth.signInWithPassword(again)).error).toBeNull();
});

test('a desktop sign-in is approved once, by its own secret, and its tokens work', async () => {
  const post = (path: string, body: object = {}, headers = {}) =>
    fetch(`${cloud.url}/desktop-auth/transactions${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    });
  const begun = await (await post('')).json();
  const at = `/${begun.transactionId}`;
  // The secret is handed out when the transaction begins. Polling without it gives 401, so knowing
  // the transaction's id is not enough.
  const own = { 'x-desktop-auth-secret': begun.clientSecret };
  const poll = async (headers: Record<string, string> = own) =>
    fetch(`${cloud.url}/desktop-auth/transactions${at}`, { headers });
  expect(await (await poll()).json()).toEqual({ status: 'pending' });
  expect((await poll({})).status).toBe(401);
  expect(await (await fetch(begun.verificationUri)).text()).toContain('Approve');

  // An approval sent from a page of another origin is refused with 403, before any account is
  // involved.
  const foreign = { origin: 'https://evil.example' };
  expect((await post(`${at}/approve`, { email: 'new@example.com' }, foreign)).status).toBe(403);
  await signUpComputer(cloud.url, 'guarded@example.com');
  // This address already has an account with a password, so the address alone doesn't approve it.
  // The new address below has none and is approved.
  expect((await post(`${at}/approve`, { email: 'guarded@example.com' })).status).toBe(401);
  expect(await (await post(`${at}/approve`, { email: 'new@example.com' })).json()).toEqual({
    status: 'approved',
  });

  // The consume token comes with the poll after the approval. A wrong guess gives 401 and doesn't
  // use up the transaction, the right token then works, and a second use of it gives 409.
  const { consumeToken } = await (await poll()).json();
  expect((await post(`${at}/consume`, { consumeToken: 'guess' }, own)).status).toBe(401);
  const tokens = await (await post(`${at}/consume`, { consumeToken }, own)).json();
  expect((await post(`${at}/consume`, { consumeToken }, own)).status).toBe(409);
  const { data } = await client().auth.setSession({
    access_token: tokens.accessToken,
    refresh_token: tokens.refreshToken,
  });
  expect(data.user).toMatchObject({ email: 'new@example.com', app_metadata: { provider: 'google' } });
});

/**
 * Resolves once the socket is open and rejects if the connection fails first, so a refused
 * handshake fails the test at once.
 */
function connect(url: string, token: string): Promise<WebSocket> {
  const socket = new WebSocket(`${url}/ws/bridge`, { headers: { authorization: `Bearer ${token}` } });
  return new Promise((done, fail) => socket.once('open', () => done(socket)).once('error', fail));
}
/**
 * Listens from the moment it is called, so call it before whatever closes the socket, or the event
 * is missed and the promise never settles.
 */
const closeCode = (socket: WebSocket) => new Promise((done) => socket.once('close', done));

test('a computer signs in to the bridge, takes commands, and hears that its sign-in ended', async () => {
  const account = await signUpComputer(cloud.url, 'bridge@example.com');
  const { wsUrl } = account.login;
  const socket = await connect(wsUrl, account.bridgeToken);
  // Plays the computer: it answers every command with success. The answer repeats the command's
  // `id`, which ties it to the request that is waiting.
  socket.on('message', (text) => {
    const { id, action } = JSON.parse(String(text));
    socket.send(JSON.stringify({ id, type: 'response', status: 'success', data: `did ${action}` }));
  });
  const device = account.login.device.id;
  const [listed] = await account.page(`GET /bridge/devices/user/${account.user}/project/${account.project}`);
  expect(listed).toMatchObject({ id: device, device_id: 'device-1', connected: true });
  expect(
    await account.page(`POST /bridge/devices/${device}/commands`, {
      capability: 'shell',
      action: 'runCommand',
    }),
  ).toEqual({ status: 'success', data: 'did runCommand' });
  // A tool that is switched off is refused with 403, though the computer is still connected and
  // would answer.
  await account.page(`PUT /bridge/devices/${device}/tools/shell/runCommand`, { enabled: false });
  await expect(
    account.page(`POST /bridge/devices/${device}/commands`, { capability: 'shell', action: 'runCommand' }),
  ).rejects.toThrow('403');

  // The listener is in place before the logout, which closes the socket with 1000, a normal end. A
  // later connection with the same token still opens, but is then closed with 4001.
  const closed = closeCode(socket);
  await account.computer('POST /bridge/logout', { userId: '', projectId: '', deviceId: '' });
  expect(await closed).toBe(1000);
  expect(await closeCode(await connect(wsUrl, account.bridgeToken))).toBe(4001);
});

test('everything is there after a restart', async () => {
  const account = await signUpComputer(cloud.url, 'stay@example.com');
  await cloud.close();
  // The new server may get another port, so both senders below are made after the start, with
  // tokens from before it.
  cloud = await start();
  const page = sender(cloud.url, account.accessToken);
  const computer = sender(cloud.url, account.bridgeToken);
  expect(await page('GET /quarn/whoami')).toMatchObject({
    project: { name: 'My first project' },
    device: null,
  });
  // The two tokens belong to the same account, but the bridge token also stands for a computer, so
  // only its answer names a device.
  expect(await computer('GET /quarn/whoami')).toMatchObject({ device: { name: 'Test computer' } });
});

test('what a full disk doesn’t take may be sent again later', async () => {
  const page = sender(cloud.url, (await signUpComputer(cloud.url, 'full@example.com')).accessToken);
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  // Replaces just the next `insert`, so the account has to be made before this line. The request
  // that follows meets the error and must come back as 503, which tells the caller to try again.
  vi.spyOn(Store.prototype, 'insert').mockImplementationOnce(() => {
    throw full;
  });
  await expect(page('POST /quarn/conversations', { title: 'Menu' })).rejects.toThrow(/503.*disk is full/s);
});

test('what it does not know is refused, and what it saw can be read without its secrets', async () => {
  const answer = await fetch(`${cloud.url}/quarn/no-such-thing?x=1`);
  expect(answer.status).toBe(501);
  expect((await answer.json()).message).toContain('GET /quarn/no-such-thing');
  const seen = cloud.requests.list({ path: '/no-such-thing' });
  expect(seen).toMatchObject([{ method: 'GET', status: 501, query: { x: '1' } }]);
  await signUpComputer(cloud.url, 'log@example.com');
  // `secret-1` is the password these tests sign up with; it must not turn up anywhere in the log.
  expect(JSON.stringify(cloud.requests.list())).not.toContain('secret-1');
  // The fault applies once: the first request gets the planned 500, the second reaches the real
  // route and gets 401 for its missing token.
  cloud.faults.add({ path: '/quarn/*', status: 500, times: 1 });
  expect((await fetch(`${cloud.url}/quarn/whoami`)).status).toBe(500);
  expect((await fetch(`${cloud.url}/quarn/whoami`)).status).toBe(401);
});
