import { randomUUID, timingSafeEqual } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { WebSocket, WebSocketServer } from 'ws';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { BrowserExtension } from '@/common/channels/desktop';
import { parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { isRecent } from '@/common/time-limit';
import { registerSecret } from '@/quarn/daemon/server/redact.pure';
import { brimletDir, brimletFile } from '@/system/home-paths';
import { isFromSameUser } from '@/system/same-user';
import { writeWholeFile } from '@/system/whole-file';
import { extensionIdOf, isTrustedExtensionOrigin } from './extension-token-origin';

const COMMAND_TIMEOUT_MS = 30_000;
const MAX_COMMANDS_PER_MINUTE = 120;
const HELLO_TIMEOUT_MS = 10_000;

interface PendingCommand {
  resolve(data: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

interface Link extends BrowserExtension {
  socket: WebSocket;
}

interface ExtensionEvents {
  connected: [];
  disconnected: [];
  /** An extension that the owner hasn't let in yet has proved itself, or has gone again. */
  waiting: [];
}

/**
 * This computer's end of the link to the Brimlet extension in the owner's browser. One extension at a time takes
 * commands. Until one has shown the token of this start and the owner lets it in, it gets nothing, and it takes nothing
 * from the one that is there.
 */
export class ExtensionBridgeServer extends EventEmitter<ExtensionEvents> {
  private wss: WebSocketServer | undefined;
  private client: Link | undefined;
  private waiting: Link | undefined;
  private commandId = 0;
  private readonly pendingCommands = new Map<string, PendingCommand>();
  private authToken = '';
  private commandTimestamps: number[] = [];

  constructor(
    private readonly port = 9333,
    /** Whether the owner lets this extension in. */
    private readonly isAllowed: (id: string) => boolean = () => true,
  ) {
    super();
  }

  /** Resolves when it listens, or can't; then the app runs without the extension. */
  async start(): Promise<void> {
    if (this.wss) return;
    const wss = new WebSocketServer({
      host: '127.0.0.1',
      port: this.port,
      verifyClient: async ({ req: { headers, socket } }, answer) => {
        if (isTrustedExtensionOrigin(headers.origin) && (await isFromSameUser(socket))) return answer(true);
        console.warn(
          `[extension-server] Rejected WebSocket handshake from untrusted origin: ${headers.origin}`,
        );
        answer(false, 403, 'Forbidden');
      },
    });
    this.wss = wss;
    this.authToken = randomUUID();
    // It lies in a file that agents can read.
    registerSecret(this.authToken);
    wss.on('connection', (socket, { headers }) => this.greet(socket, extensionIdOf(headers.origin)!));
    const listens = new Promise<boolean>((done) => {
      wss.once('listening', () => done(true));
      wss.on('error', ({ message }) => {
        console.error(
          `[extension-server] The Brimlet extension in your browser can't connect. Close what uses port ${this.port}, then start Brimlet again. (${message})`,
        );
        done(false);
      });
    });
    if (!(await listens)) {
      if (this.wss === wss) this.wss = undefined;
      return;
    }
    console.log(`[extension-server] WebSocket server listening on 127.0.0.1:${this.port}`);
    const file = brimletFile('extension-token');
    try {
      await mkdir(brimletDir(), { recursive: true });
      await writeWholeFile(file, this.authToken, { mode: 0o600 });
      console.log(`[extension-server] Auth token written to ${file}`);
    } catch (error) {
      // The extension asks for it anyway.
      console.warn('[extension-server] Auth token could not be written:', error);
    }
  }

  stop(): void {
    const sockets = [...(this.wss?.clients ?? [])];
    this.wss?.close();
    this.wss = undefined;
    this.waiting = undefined;
    this.dropClient('Server stopped');
    for (const socket of sockets) socket.close();
  }

  isConnected(): boolean {
    return this.client?.socket.readyState === WebSocket.OPEN;
  }

  getStatus() {
    return {
      serverRunning: this.wss !== undefined,
      extensionConnected: this.isConnected(),
      port: this.port,
      client: describe(this.client),
      waiting: describe(this.waiting),
    };
  }

  getAuthToken(): string {
    return this.authToken;
  }

  tokenMatches(candidate: unknown): boolean {
    if (typeof candidate !== 'string') return false;
    const [given, own] = [Buffer.from(candidate), Buffer.from(this.authToken)];
    return given.length === own.length && timingSafeEqual(given, own);
  }

  /** Asks again for who waits, now that the owner has decided. */
  letIn(): void {
    const link = this.waiting;
    if (!link || !this.isAllowed(link.id)) return;
    this.waiting = undefined;
    this.welcome(link);
  }

  /** Ends the connection. The extension comes back by itself, and then waits if it isn't let in any more. */
  disconnect(): void {
    this.client?.socket.close();
    this.dropClient('Extension disconnected');
  }

  /** Answers the data of the extension's reply. */
  sendCommand(action: string, params: CapabilityParams = {}): Promise<unknown> {
    if (!this.isConnected()) return Promise.reject(new Error('Chrome extension is not connected'));
    const now = Date.now();
    this.commandTimestamps = this.commandTimestamps.filter((sent) => isRecent(sent, 60_000, now));
    if (this.commandTimestamps.length >= MAX_COMMANDS_PER_MINUTE) {
      return Promise.reject(new Error('Rate limit exceeded: too many commands per minute'));
    }
    this.commandTimestamps.push(now);
    this.commandId += 1;
    const id = `cmd_${this.commandId}`;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pendingCommands.delete(id);
        reject(new Error(`Command "${action}" timed out after ${COMMAND_TIMEOUT_MS}ms`));
      }, COMMAND_TIMEOUT_MS);
      this.pendingCommands.set(id, { resolve, reject, timer });
      this.send({ id, action, params });
    });
  }

  private send(message: object): void {
    if (this.isConnected()) this.client!.socket.send(JSON.stringify(message));
  }

  /** A connection is nobody's until its hello. */
  private greet(socket: WebSocket, id: string): void {
    console.log('[extension-server] Chrome extension connected (awaiting auth)');
    const refuse = (reason: string) => {
      if (this.client?.socket === socket) this.dropClient('Extension disconnected');
      if (this.waiting?.socket === socket) this.stopWaiting();
      socket.close(4001, reason);
    };
    const patience = setTimeout(() => refuse('Not authenticated'), HELLO_TIMEOUT_MS);
    let proved = false;
    socket.on('message', (data) => {
      if (socket.readyState !== WebSocket.OPEN) return;
      const message = parseRecord(String(data));
      if (!message) {
        console.warn('[extension-server] Invalid JSON from extension');
        return;
      }
      if (message.type === 'hello') {
        clearTimeout(patience);
        if (!this.tokenMatches(message.token)) return refuse('Invalid auth token');
        proved = true;
        const version = (textOf(message.extensionVersion) ?? '').replace(/[^\w.+-]/g, '').slice(0, 40);
        return this.arrive({ socket, id, version });
      }
      if (!proved) {
        console.warn('[extension-server] Message before authentication');
        return refuse('Not authenticated');
      }
      if (this.client?.socket === socket) this.settle(message);
    });
    socket.on('error', (error) => console.warn('[extension-server] Connection error:', error.message));
    socket.on('close', () => {
      clearTimeout(patience);
      console.log('[extension-server] Chrome extension disconnected');
      if (this.waiting?.socket === socket) this.stopWaiting();
      if (this.client?.socket === socket) this.dropClient('Extension disconnected');
    });
  }

  private arrive(link: Link): void {
    if (this.isAllowed(link.id)) {
      this.welcome(link);
      return;
    }
    if (this.waiting && this.waiting.socket !== link.socket) replace(this.waiting);
    this.waiting = link;
    console.log(`[extension-server] Extension ${link.id} waits for its owner's leave`);
    this.emit('waiting');
  }

  private welcome(link: Link): void {
    const before = this.client;
    if (before && before.socket !== link.socket) {
      console.log('[extension-server] Replacing the connection: the extension was reloaded');
      this.client = undefined;
      this.failAll('Extension reconnected');
      replace(before);
    }
    this.client = link;
    console.log(`[extension-server] Extension authenticated (version ${link.version || 'unknown'})`);
    this.send({ type: 'hello-ack' });
    this.emit('connected');
  }

  private settle({ id, status, data }: Record<string, unknown>): void {
    const command = typeof id === 'string' ? this.pendingCommands.get(id) : undefined;
    if (!command || (status !== 'ok' && status !== 'error')) return;
    clearTimeout(command.timer);
    this.pendingCommands.delete(id as string);
    if (status === 'ok') command.resolve(data);
    else command.reject(new Error(textOf(recordOf(data).error) ?? 'Extension command failed'));
  }

  private stopWaiting(): void {
    this.waiting = undefined;
    this.emit('waiting');
  }

  private dropClient(reason: string): void {
    const had = this.client !== undefined;
    this.client = undefined;
    this.failAll(reason);
    if (had) this.emit('disconnected');
  }

  private failAll(reason: string): void {
    for (const { timer, reject } of this.pendingCommands.values()) {
      clearTimeout(timer);
      reject(new Error(reason));
    }
    this.pendingCommands.clear();
  }
}

const replace = ({ socket }: Link) => socket.close(4002, 'Replaced by new connection');

const describe = (link: Link | undefined): BrowserExtension | undefined =>
  link && { id: link.id, version: link.version };
