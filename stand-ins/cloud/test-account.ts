import { type CloudAnswer, type SendToCloud, sender } from './sender';

export { sender };

/** An account for tests. */
export interface TestAccount {
  user: string;
  organization: string;
  project: string;
  accessToken: string;
  bridgeToken: string;
  /** What the bridge sign-in answered. */
  login: CloudAnswer;
  /** As the account's pages ask. */
  page: SendToCloud;
  /** As the account's computer asks, signed in to the bridge. */
  computer: SendToCloud;
}

/** Makes the account, password "secret-1", and signs one computer in to its first project. */
export async function signUpComputer(url: string, email: string): Promise<TestAccount> {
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
