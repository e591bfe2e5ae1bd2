import { EventEmitter } from 'node:events';
import WebSocket from 'ws';
import type {
  BridgeConfig,
  BridgeResult,
  BridgeState,
  BridgeStatus,
  CapabilityCall,
  CapabilityParams,
  Circumstances,
  SecurityPolicy,
  ToolDefinition,
  ToolResolution,
} from '@/common/bridge/bridge-types';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { beginningOf } from '@/common/text/text-clamp.pure';
import type { OpenProject } from '@/quarn/daemon/server/project-scope';
import { redact, redactValue } from '@/quarn/daemon/server/redact.pure';
import { workFor } from '@/system/for-caller';
import { socketOut } from '@/system/way-out';
import { BridgeAuth } from './bridge-auth';
import { BridgeLogger } from './bridge-logger';
import { BridgeSecurity } from './bridge-security';
import type { CapabilityRouter } from './capabilities/capability-router';
import type { ProjectConfiguration } from './capabilities/types';
import {
  type ApprovalPort,
  askAbout,
  executeCapability,
  type GoOn,
  offeredTools,
  readCommand,
  resolveToolCall,
  runBridgeCommand,
  type Workshop,
} from './command-pipeline';
import type { ConfigurationStore } from './configuration-store';

const INITIAL_RECONNECT_DELAY = 1_000;
const MAX_RECONNECT_DELAY = 30_000;
const CONNECT_TIMEOUT = 15_000;
/** One and a half times the interval at which the server pings. */
const PONG_TIMEOUT = 45_000;
const WAKE_CHECK_INTERVAL = 10_000;
const WAKE_GAP_THRESHOLD = 30_000;

const TOKEN_EXPIRED_CLOSE_CODE = 4001;
const DEVICE_NOT_REGISTERED_CLOSE_CODE = 4002;
const USER_NOT_FOUND_CLOSE_CODE = 4003;

/** What the client needs of the process around it. */
export interface BridgeServices {
  /** The app's configuration manager, as far as the bridge uses it. */
  configManager: {
    getConfig(): { bridge: BridgeConfig } | Promise<{ bridge: BridgeConfig }>;
    updateConfig(updates: { bridge: BridgeConfig }): Promise<unknown>;
  };
  /** The activity log's file. */
  logPath: string;
  capabilities: CapabilityRouter;
  approvals: ApprovalPort;
  keepFocus?: Workshop['keepFocus'];
  pageInUse?: Workshop['pageInUse'];
  /** What the owner set for single projects. */
  configurations?: Pick<ConfigurationStore, 'of'>;
  openProject?: OpenProject;
  /** Ends what still works for an owner, before another one signs in. */
  endWorkOfOwner?(): Promise<unknown>;
  /** Hears of everything that the cloud's agents have done here. */
  onWork?(entry: BridgeActivityEntry): void;
}

interface BridgeEvents {
  stateChange: [BridgeState];
  activity: [BridgeActivityEntry];
  tokenExpired: [];
  deviceNotRegistered: [];
  loggedOut: [];
  bridgeError: [Error];
  error: [Error];
}

/**
 * Keeps this computer's one connection to the cloud, over which agents there send it commands.
 * The connection comes back by itself for as long as the user wants it and the sign-in is good.
 */
export class BridgeClient extends EventEmitter<BridgeEvents> {
  private socket: WebSocket | undefined;
  /** The token the socket was opened with: a sign-in since then is not what the server judges. */
  private socketToken: string | undefined;
  private state: BridgeState = 'disconnected';
  private readonly security: BridgeSecurity;
  private readonly auth: BridgeAuth;
  private readonly logger: BridgeLogger;
  private readonly workshop: Workshop;
  private reconnectTimer: NodeJS.Timeout | undefined;
  private reconnectDelay = INITIAL_RECONNECT_DELAY;
  private reconnectAttempts = 0;
  private connectedSince: number | undefined;
  private shouldReconnect = false;
  private pongTimer: NodeJS.Timeout | undefined;
  private connectTimer: NodeJS.Timeout | undefined;
  private wakeCheckTimer: NodeJS.Timeout | undefined;
  private loginInProgress = false;
  /** Who signed in last, also after they signed out. */
  private owner: string | undefined;
  /** The cloud no longer knows this computer; the same token won't change that. */
  private isForgotten = false;
  /** Ends what the cloud's agents are doing here as soon as the owner disconnects this computer. */
  private work = new AbortController();

  constructor(
    private config: BridgeConfig,
    private readonly services: BridgeServices,
  ) {
    super();
    const { capabilities, approvals, keepFocus, pageInUse } = services;
    this.security = new BridgeSecurity(config.security);
    const settingsOf = (projectId?: string) => this.settingsOf(projectId);
    this.workshop = { capabilities, approvals, keepFocus, pageInUse, security: this.security, settingsOf };
    this.auth = new BridgeAuth(config, (bridge) => services.configManager.updateConfig({ bridge }));
    this.logger = new BridgeLogger(services.logPath);
    if (config.alwaysAllowRules) this.services.approvals.loadAlwaysAllowRules(config.alwaysAllowRules);
    this.owner = config.userId;
  }

  connect(): void {
    if (this.state === 'connecting' || this.state === 'connected') return;
    const token = this.auth.getAuthToken();
    if (!token) {
      console.log('[BridgeClient] Not authenticated, cannot connect');
      return;
    }
    this.shouldReconnect = true;
    this.setState('connecting');
    const url = bridgeUrl(this.config.serverUrl);
    console.log(`[BridgeClient] Connecting to ${url}`);
    try {
      this.socket = new WebSocket(url, {
        headers: { Authorization: `Bearer ${token}` },
        createConnection: socketOut(url),
      });
    } catch (error) {
      console.error('[BridgeClient] Failed to create WebSocket:', error);
      this.setState('error');
      this.scheduleReconnect();
      return;
    }
    this.socketToken = token;
    this.listen(this.socket);
    this.connectTimer = setTimeout(() => {
      console.warn(`[BridgeClient] Connection timed out after ${CONNECT_TIMEOUT}ms`);
      this.socket?.terminate();
    }, CONNECT_TIMEOUT);
  }

  disconnect(): void {
    this.work.abort(new Error('This computer was disconnected by its owner.'));
    this.work = new AbortController();
    this.shouldReconnect = false;
    clearTimeout(this.reconnectTimer);
    this.cleanup();
    this.setState('disconnected');
  }

  /** A fresh attempt now, without the waits that earlier failures added up. */
  forceReconnect(): BridgeResult {
    clearTimeout(this.reconnectTimer);
    this.reconnectDelay = INITIAL_RECONNECT_DELAY;
    this.reconnectAttempts = 0;
    this.cleanup();
    this.state = 'disconnected';
    if (!this.auth.isAuthenticated()) return { success: false, error: 'not_authenticated' };
    if (this.isForgotten) return { success: false, error: 'device_not_registered' };
    this.connect();
    return { success: true };
  }

  async login(userId: string, projectId: string, accessToken: string): Promise<BridgeResult> {
    this.loginInProgress = true;
    try {
      // The agents of another account lose this computer now, whatever becomes of the new sign-in.
      if (this.owner !== undefined && this.owner !== userId) await this.leaveOwner();
      const result = await this.auth.login(userId, projectId, accessToken);
      if (result.success) {
        await this.reloadConfig();
        this.owner = this.config.userId;
        this.isForgotten = false;
        if (this.config.enabled) this.connect();
      }
      return result;
    } finally {
      this.loginInProgress = false;
    }
  }

  async logout(): Promise<void> {
    this.disconnect();
    await this.auth.logout();
    // A sign-in that was just being stored may have connected meanwhile.
    this.disconnect();
    await this.reloadConfig();
    this.emit('loggedOut');
  }

  getStatus(): BridgeStatus {
    const { enabled, deviceId, deviceName, platform, serverUrl } = this.config;
    const { userId, projectId, projectName, bridgeDeviceId } = this.config;
    return {
      state: this.state,
      enabled,
      deviceId,
      deviceName,
      platform,
      serverUrl,
      isLoggedIn: this.auth.isAuthenticated(),
      userId,
      projectId,
      projectName,
      bridgeDeviceId,
      connectedSince: this.connectedSince,
      requestsToday: this.logger.getTodayCount(),
      loginInProgress: this.loginInProgress,
    };
  }

  getActivityLog(limit?: number): BridgeActivityEntry[] {
    return this.logger.getEntries(limit);
  }

  clearActivityLog(): void {
    this.logger.clear();
  }

  getSecurity(): SecurityPolicy {
    return this.security.getPolicy();
  }

  /** A field that is given replaces the old one whole, lists included. */
  async updateSecurity(policy: Partial<SecurityPolicy>): Promise<void> {
    this.config.security = { ...this.config.security, ...policy };
    this.security.updatePolicy(this.config.security);
    await this.saveConfig();
  }

  /** Switching the bridge on doesn't connect it. */
  async setEnabled(enabled: boolean): Promise<void> {
    this.config.enabled = enabled;
    if (!enabled) this.disconnect();
    await this.saveConfig();
  }

  updateConfig(config: BridgeConfig): void {
    this.config = config;
    this.security.updatePolicy(config.security);
    this.auth.updateConfig(config);
    if (config.alwaysAllowRules) this.services.approvals.loadAlwaysAllowRules(config.alwaysAllowRules);
  }

  /** What agents can be offered on this computer. */
  getTools(): ToolDefinition[] {
    return offeredTools(this.workshop);
  }

  /** The checks for a tool call of a local agent; the caller asks for the approval. */
  resolveToolCall(name: string, params: CapabilityParams, projectId?: string): ToolResolution {
    return resolveToolCall(name, params, this.workshop, projectId);
  }

  /** Asks the owner about such a call. The second value is for `executeCapability`. */
  askAbout<T>(
    call: CapabilityCall,
    ask: (circumstances: Circumstances) => Promise<T>,
    projectId?: string,
  ): Promise<[T, GoOn]> {
    return askAbout(call, this.workshop, ask, projectId);
  }

  /** Runs a call that `resolveToolCall` has let through. */
  executeCapability(
    capability: string,
    method: string,
    params: CapabilityParams,
    projectId?: string,
    goOn?: GoOn,
  ): Promise<unknown> {
    return executeCapability({ capability, method, params }, this.workshop, projectId, goOn);
  }

  /** Keeps what an agent of the cloud did here, and tells the pages. Answers the entry as it is kept. */
  recordActivity(activity: BridgeActivityEntry): BridgeActivityEntry {
    const entry = { ...activity, params: paramsToKeep(activity.params) };
    // A browser tells after its failure all it did before, and with it what it was to type.
    if (entry.error !== undefined) entry.error = redact(entry.error.split('\nCall log:')[0]);
    this.logger.log(entry);
    this.emit('activity', entry);
    return entry;
  }

  async destroy(): Promise<void> {
    this.disconnect();
    await Promise.all([this.services.capabilities.cleanup(), this.logger.flush()]);
  }

  /** What one owner has allowed and left at work is not the next one's. */
  private async leaveOwner(): Promise<void> {
    this.disconnect();
    this.services.approvals.clearAlwaysAllowRules();
    // While the sign-in is still theirs, so that it is recorded in their name.
    await Promise.allSettled([this.services.capabilities.cleanup(), this.services.endWorkOfOwner?.()]);
    if (this.auth.isAuthenticated()) await this.logout();
    this.owner = undefined;
  }

  /** The project of the call, else the one this computer is signed in to, else the one that is open. */
  private settingsOf(wanted?: string): ProjectConfiguration {
    const { userId } = this.config;
    const projectId =
      wanted ?? this.config.projectId ?? this.services.openProject?.getActiveScope().projectId;
    const isProtected = this.security.protection();
    return { ...this.services.configurations?.of({ userId, projectId }), projectId, isProtected };
  }

  private listen(socket: WebSocket): void {
    socket.on('open', () => {
      clearTimeout(this.connectTimer);
      console.log('[BridgeClient] Connected to bridge server');
      this.connectedSince = Date.now();
      this.reconnectDelay = INITIAL_RECONNECT_DELAY;
      this.reconnectAttempts = 0;
      this.resetPongTimer();
      this.startWakeDetector();
      this.setState('connected');
    });
    socket.on('message', (data) => void this.handleMessage(String(data)));
    socket.on('ping', () => this.resetPongTimer());
    socket.on('close', (code, reason) => this.handleClose(code, String(reason)));
    socket.on('error', (error) => {
      console.error('[BridgeClient] WebSocket error:', error.message);
      this.emitError(error);
    });
  }

  private handleClose(code: number, reason: string): void {
    console.log(`[BridgeClient] Disconnected: ${code} ${reason}`);
    const refusedToken = this.socketToken;
    this.cleanup();
    const signInLost = code === TOKEN_EXPIRED_CLOSE_CODE || code === USER_NOT_FOUND_CLOSE_CODE;
    if (signInLost && refusedToken === this.auth.getAuthToken()) {
      const fault = code === TOKEN_EXPIRED_CLOSE_CODE ? 'Token expired/revoked' : 'User not found';
      console.log(`[BridgeClient] ${fault} (${code}), clearing auth`);
      this.shouldReconnect = false;
      void this.auth.clearToken();
      this.setState('disconnected');
      this.emit('tokenExpired');
    } else if (code === DEVICE_NOT_REGISTERED_CLOSE_CODE) {
      console.log('[BridgeClient] Device not registered (4002), need to login');
      this.shouldReconnect = false;
      this.isForgotten = true;
      this.setState('disconnected');
      this.emit('deviceNotRegistered');
    } else {
      this.setState('disconnected');
      this.scheduleReconnect();
    }
  }

  /** Each message starts at once; answers leave in the order in which the work is done. */
  private async handleMessage(text: string): Promise<void> {
    let command: ReturnType<typeof readCommand>;
    try {
      command = readCommand(text);
    } catch {
      console.error('[BridgeClient] Invalid message format');
      return;
    }
    if (!command) return;
    const { socket } = this;
    const { userId } = this.config;
    const isSignedIn = () => this.config.userId === userId;
    const isWanted = () => this.socket === socket;
    const { answer, entry } = await workFor(this.work.signal, () =>
      runBridgeCommand(command, this.workshop, isWanted),
    );
    // The socket may have been replaced meanwhile; the cloud matches answers by their id. Another account gets none.
    if (this.socket?.readyState === WebSocket.OPEN && isSignedIn()) this.socket.send(answer);
    const kept = this.recordActivity(entry);
    try {
      this.services.onWork?.(kept);
    } catch {
      // The mirror in the conversation is a courtesy; the command is done and answered.
    }
  }

  private scheduleReconnect(): void {
    if (!this.shouldReconnect) return;
    clearTimeout(this.reconnectTimer);
    console.log(
      `[BridgeClient] Reconnecting in ${this.reconnectDelay}ms (attempt ${this.reconnectAttempts + 1})`,
    );
    this.reconnectTimer = setTimeout(() => {
      this.reconnectAttempts += 1;
      this.reconnectDelay = Math.min(this.reconnectDelay * 2, MAX_RECONNECT_DELAY);
      this.connect();
    }, this.reconnectDelay);
  }

  private resetPongTimer(): void {
    clearTimeout(this.pongTimer);
    this.pongTimer = setTimeout(() => {
      console.warn(`[BridgeClient] No server ping in ${PONG_TIMEOUT}ms, connection likely dead`);
      this.socket?.terminate();
    }, PONG_TIMEOUT);
  }

  /** A sleeping computer stops its timers, so a late tick tells that the socket lived through a sleep. */
  private startWakeDetector(): void {
    clearInterval(this.wakeCheckTimer);
    let lastWakeCheck = Date.now();
    this.wakeCheckTimer = setInterval(() => {
      const gap = Date.now() - lastWakeCheck;
      lastWakeCheck = Date.now();
      if (gap <= WAKE_GAP_THRESHOLD || this.state !== 'connected') return;
      console.log(`[BridgeClient] Wake detected (gap ${gap}ms), forcing reconnect`);
      this.socket?.terminate();
    }, WAKE_CHECK_INTERVAL);
  }

  /** Lets go of the socket and its timers. State and reconnecting are the caller's. */
  private cleanup(): void {
    clearTimeout(this.connectTimer);
    clearTimeout(this.pongTimer);
    clearInterval(this.wakeCheckTimer);
    this.connectedSince = undefined;
    const { socket } = this;
    if (!socket) return;
    this.socket = undefined;
    socket.removeAllListeners();
    // A socket torn down while it is still opening fails a moment later.
    socket.on('error', (error) => console.warn('[BridgeClient] error on discarded socket:', error.message));
    if (socket.readyState === WebSocket.OPEN || socket.readyState === WebSocket.CONNECTING) socket.close();
  }

  private setState(state: BridgeState): void {
    if (state === this.state) return;
    this.state = state;
    this.emit('stateChange', state);
  }

  /** An unreachable cloud is an ordinary condition: it must not end up as a fault of the process. */
  private emitError(error: Error): void {
    this.emit('bridgeError', error);
    if (this.listenerCount('error') > 0) this.emit('error', error);
  }

  private async reloadConfig(): Promise<void> {
    this.updateConfig((await this.services.configManager.getConfig()).bridge);
  }

  private saveConfig(): Promise<unknown> {
    return this.services.configManager.updateConfig({ bridge: this.config });
  }
}

const LOGGED_TEXT = 2_000;
/** What an agent types or copies is named so. */
const TYPED = new Set(['text', 'value']);

/**
 * The log is a file and stands on pages: credentials stay out of it, and so do the files that agents write. What they
 * type may be a password, which nothing else tells.
 */
function paramsToKeep(params: CapabilityParams): CapabilityParams {
  const text = JSON.stringify(redactValue(params), (name, value: unknown) => {
    if (typeof value !== 'string') return value;
    if (TYPED.has(name)) return `(${value.length} characters)`;
    return value.length > LOGGED_TEXT ? `${beginningOf(value, LOGGED_TEXT)}…` : value;
  });
  return JSON.parse(text);
}

/** The cloud hands out its address with or without the bridge path; here it stands in it exactly once. */
function bridgeUrl(serverUrl: string): string {
  return `${serverUrl.replace(/\/$/, '').replace(/\/ws\/bridge$/, '')}/ws/bridge`;
}
