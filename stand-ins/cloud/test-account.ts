// biome-ignore lint/suspicious/noExplicitAny: tests read answers of every shape.
type Answer = any;

/** Sends "METHOD /path" and gives the JSON answer; a refusal throws its status and message. */
type Send = (request: string, body?: unknown) => Promise<Answer>;

/** An account for tests. */
export interface TestAccount {
  user: string;
  organization: string;
  project: string;
  accessToken: string;
  bridgeToken: string;
  /** What the bridge sign-in answered. */
  login: Answer;
  /** As the account's pages ask. */
  page: Send;
  /** As the account's computer asks, signed in to the bridge. */
  computer: Send;
}

export const sender =
  (url: string, token?: string): Send =>
  async (request, body) => {
    const [method, path] = request.split(' ');
    const answer = await fetch(`${url}${path}`, {
      method,
      headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${answer.status}: ${text}`);
    return JSON.parse(text);
  };

/** Makes the account, password "secret-1", and signs one computer in to its first project. */
export async function signUp(url: string, email: string): Promise<TestAccount> {
  const account = { email, password: 'secret-1' };
  await sender(url)('POST /auth/v1/signup', account);
  const session = await sender(url)('POST /auth/v1/token?grant_type=password', account);
  const accessToken = session.access_token;
  const page = sender(url, accessToken);
  const me = await page('GET /users/me');
  const login = await page('POST /bridge/login', {
    userId: me.id,
    projectId: me.active_project_id,
    deviceId: 'device-1',
    deviceName: 'Test computer',
    platform: 'linux',
  });
  return {
    user: me.id,
    organization: me.active_organization_id,
    project: me.active_project_id,
    accessToken,
    bridgeToken: login.token,
    login,
    page,
    computer: sender(url, login.token),
  };
}
