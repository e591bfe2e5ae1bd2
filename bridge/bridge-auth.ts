import type { BridgeConfig, BridgeResult } from '@/common/bridge/bridge-types';
import { isRecord, parseRecord, recordOf } from '@/common/daemon/json.pure';

const LOGIN_TIMEOUT_MS = 15_000;
const LOGOUT_TIMEOUT_MS = 5_000;

type Json = Record<string, unknown>;
type SaveConfig = (config: BridgeConfig) => Promise<unknown>;

/** What the cloud answers to a sign-in, as the configuration stores it. */
type SignIn = Pick<
  BridgeConfig,
  'authToken' | 'serverUrl' | 'userId' | 'projectId' | 'projectName' | 'bridgeDeviceId'
>;

/**
 * Trades the user's access token for a bridge token and forgets it again. It writes into the very record
 * that the client uses, so a change counts there at once.
 */
export class BridgeAuth {
  /** A sign-in that was asked for before the last one of these must not undo it. */
  private signOuts = 0;

  constructor(
    private config: BridgeConfig,
    private readonly saveConfig: SaveConfig,
  ) {}

  updateConfig(config: BridgeConfig): void {
    this.config = config;
  }

  isAuthenticated(): boolean {
    return Boolean(this.config.authToken);
  }

  getAuthToken(): string | undefined {
    return this.config.authToken;
  }

  async login(userId: string, projectId: string, accessToken: string): Promise<BridgeResult> {
    if (!accessToken) return { success: false, error: 'No access token provided for bridge login' };
    const { signOuts } = this;
    try {
      const { ok, status, text } = await this.requestLogin(userId, projectId, accessToken);
      if (!ok) return { success: false, error: `Login failed: ${status} ${text}` };
      const signIn = readSignIn(text, this.config.serverUrl);
      if (signOuts !== this.signOuts) {
        void this.tellSignOut({ ...this.config, ...signIn });
        return { success: false, error: 'You signed out before this computer was connected.' };
      }
      // Choosing another project signs in again. That is no reason to undo what the owner has switched off.
      const enabled = this.config.enabled || !this.isAuthenticated();
      Object.assign(this.config, signIn, { platform: process.platform, enabled, autoConnect: true });
      await this.saveConfig(this.config);
      // The sign-in alone doesn't always store the device's name.
      if (signIn.bridgeDeviceId) void this.pushDeviceInfo(signIn.bridgeDeviceId, accessToken);
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) || 'Login request failed' };
    }
  }

  /** Tells the cloud when it can be reached; this computer forgets the sign-in in every case. */
  async logout(): Promise<void> {
    this.signOuts += 1;
    await this.tellSignOut(this.config);
    await this.clearToken();
  }

  async clearToken(): Promise<void> {
    const { config } = this;
    delete config.authToken;
    delete config.userId;
    delete config.projectId;
    delete config.projectName;
    delete config.bridgeDeviceId;
    config.autoConnect = false;
    await this.saveConfig(config);
  }

  async pushDeviceInfo(deviceRecordId: string, accessToken: string): Promise<void> {
    const { deviceName, platform } = this.config;
    const body = {
      ...(deviceName && { device_name: deviceName, deviceName }),
      ...(platform && { platform }),
    };
    if (Object.keys(body).length === 0) return;
    try {
      const path = `/bridge/devices/${encodeURIComponent(deviceRecordId)}`;
      const response = await this.send('PATCH', path, accessToken, body);
      if (response.ok) console.log('[BridgeAuth] pushDeviceInfo succeeded');
      else
        console.warn(`[BridgeAuth] pushDeviceInfo PATCH failed: ${response.status}`, await response.text());
    } catch (error) {
      console.warn('[BridgeAuth] pushDeviceInfo failed:', error);
    }
  }

  private async tellSignOut(signIn: BridgeConfig): Promise<void> {
    const { authToken, userId = '', projectId = '', deviceId } = signIn;
    if (!authToken) return;
    const body = { userId, projectId, deviceId };
    // A cloud that never answers must not keep the owner signed in.
    const limit = AbortSignal.timeout(LOGOUT_TIMEOUT_MS);
    await this.send('POST', '/bridge/logout', authToken, body, limit).catch((error) =>
      console.warn('[BridgeAuth] Logout request failed:', error),
    );
  }

  /** The limit holds until the answer begins, and once more until it is there: it can break off in between. */
  private async requestLogin(userId: string, projectId: string, accessToken: string) {
    const { deviceId, deviceName } = this.config;
    const { platform } = process;
    // In both spellings, so that either convention of the backend finds them.
    const body = {
      userId,
      projectId,
      deviceId,
      deviceName,
      platform,
      user_id: userId,
      project_id: projectId,
      device_id: deviceId,
      device_name: deviceName,
    };
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(new Error('Bridge login timed out')), LOGIN_TIMEOUT_MS);
    try {
      const response = await this.send('POST', '/bridge/login', accessToken, body, limit.signal);
      timer.refresh();
      const { ok, status } = response;
      return { ok, status, text: await response.text() };
    } finally {
      clearTimeout(timer);
    }
  }

  private send(
    method: string,
    path: string,
    token: string,
    body: Json,
    signal?: AbortSignal,
  ): Promise<Response> {
    return fetch(this.config.coreApiUrl.replace(/\/$/, '') + path, {
      method,
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
      signal,
    });
  }
}

/** Reads the whole answer before anything is stored, so that half a sign-in never happens. */
function readSignIn(text: string, currentServerUrl: string): SignIn {
  const answer = recordOf(parseRecord(text));
  const { user, project } = answer;
  const authToken = firstGiven(answer.token);
  if (!isRecord(user) || !isRecord(project) || !authToken) {
    throw new Error('The sign-in service sent an answer that could not be read. Please try again.');
  }
  const device = recordOf(answer.device);
  return {
    authToken,
    serverUrl: firstGiven(answer.wsUrl, answer.ws_url) ?? currentServerUrl,
    userId: firstGiven(user.id),
    projectId: firstGiven(project.id),
    projectName: firstGiven(project.name, project.project_name),
    bridgeDeviceId: firstGiven(device.id, device.device_id, answer.device_id, answer.deviceId),
  };
}

/** As text: ids may come as numbers. */
function firstGiven(...values: unknown[]): string | undefined {
  const value = values.find((candidate) => candidate !== undefined && candidate !== null && candidate !== '');
  return value === undefined ? undefined : String(value);
}

function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return typeof error === 'string' ? error : '';
  // `fetch` itself only says that it failed; the reason stands behind it.
  return error.cause instanceof Error && error.cause.message
    ? `${error.message}: ${error.cause.message}`
    : error.message;
}
