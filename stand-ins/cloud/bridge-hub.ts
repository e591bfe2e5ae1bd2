import { randomUUID } from 'node:crypto';
import { type WebSocket, WebSocketServer } from 'ws';
import { Failure } from './failure';
import type { Store } from './store';
import { digest } from './tokens';

const PING_MS = 30_000;
const COMMAND_MS = 120_000;

const TOKEN_REVOKED = 4001;
const DEVICE_UNKNOWN = 4002;
const USER_GONE = 4003;

export interface HubCommand {
  capability: string;
  action: string;
  params?: unknown;
}

export interface CommandResult {
  status: 'success' | 'error' | 'denied';
  data?: unknown;
  error?: string;
}

interface Connection {
  socket: WebSocket;
  device: string;
  token: string;
  waiting: Map<string, (result: CommandResult) => void>;
}

/** The cloud's end of the bridge: the computers that are connected now, and the commands under way to them. */
export class BridgeHub {
  readonly server = new WebSocketServer({ noServer: true, maxPayload: 100 * 1024 * 1024 });
  /** Oldest first. A computer may hold several connections; commands go to its newest. */
  private connections: Connection[] = [];
  private readonly pings = setInterval(() => this.ping(), PING_MS);

  constructor(private readonly store: Store) {
    this.pings.unref();
  }

  /**
   * Takes a connection that was already upgraded. A bad token is answered by a close code, because a client
   * whose upgrade is refused can't tell why and would try for ever.
   */
  accept(socket: WebSocket, token = ''): void {
    socket.on('error', () => socket.terminate());
    const device = this.deviceOf(token);
    if (typeof device === 'number') {
      socket.close(device);
      return;
    }
    const connection: Connection = { socket, device, token: digest(token), waiting: new Map() };
    this.connections.push(connection);
    this.seen(device);
    socket.on('pong', () => this.seen(device));
    socket.on('message', (message) => settle(connection, String(message)));
    socket.on('close', () => {
      this.connections = this.connections.filter((other) => other !== connection);
      for (const answer of connection.waiting.values())
        answer({ status: 'error', error: 'The computer disconnected before it answered.' });
    });
  }

  /** The computer of a sign-in, or the close code that says why it has none. */
  private deviceOf(token: string): string | number {
    const signIn = this.store.recognise<{ device: string }>('brt', token);
    if (!signIn) return TOKEN_REVOKED;
    if (!this.store.get('user', signIn.owner)) return USER_GONE;
    return this.store.get('device', signIn.body.device) ? signIn.body.device : DEVICE_UNKNOWN;
  }

  isConnected(device: string): boolean {
    return this.connections.some((connection) => connection.device === device);
  }

  /**
   * Why the owner's switches forbid a command, if they do. An operation can also be called by other names than its
   * tool's, so once something is off only the names that have a switch count.
   */
  switchedOff(device: string, { capability, action }: HubCommand): string | undefined {
    const { tools = [], disabled_tools: off = [] } = this.store.get('device', device) ?? {};
    if (off.length === 0 || (capability === 'tool' && action === 'list')) return undefined;
    if (off.includes(action)) return `The tool "${action}" is switched off on this computer.`;
    return tools.length === 0 || tools.some(({ name }) => name === action)
      ? undefined
      : `"${action}" is no tool of this computer. Call it by the name in its list of tools.`;
  }

  /** Sends a command to the computer and waits for its answer. */
  async command(device: string, command: HubCommand, timeoutMs = COMMAND_MS): Promise<CommandResult> {
    const off = this.switchedOff(device, command);
    if (off) return { status: 'denied', error: off };
    const connection = this.connections.findLast((candidate) => candidate.device === device);
    if (!connection)
      throw new Failure(
        409,
        'not_ready',
        'This computer is not connected. Open Brimlet on it and try again.',
      );
    const id = randomUUID();
    return new Promise((done, fail) => {
      const finish = () => {
        clearTimeout(timer);
        connection.waiting.delete(id);
      };
      const timer = setTimeout(() => {
        finish();
        fail(new Failure(504, 'timeout', 'The computer did not answer in time.'));
      }, timeoutMs);
      connection.waiting.set(id, (result) => {
        finish();
        done(result);
      });
      connection.socket.send(JSON.stringify({ type: 'command', id, ...command }));
    });
  }

  /** Closes the connections of a sign-in that ended. */
  signOut(token: string): void {
    const hash = digest(token);
    for (const { socket, token: held } of this.connections) if (held === hash) socket.close(1000);
  }

  /** Closes connections with a code, all of them or those of one computer. */
  closeWith(code: number, device?: string): number {
    const chosen = this.connections.filter((connection) => !device || connection.device === device);
    for (const { socket } of chosen) socket.close(code);
    return chosen.length;
  }

  stop(): void {
    clearInterval(this.pings);
    for (const { socket } of this.connections) socket.terminate();
    this.server.close();
  }

  private ping(): void {
    for (const { socket } of this.connections) socket.ping();
  }

  private seen(device: string): void {
    try {
      if (this.store.get('device', device))
        this.store.change('device', device, { last_seen: this.store.now() });
    } catch (error) {
      // No request hears of it, and the connection holds on a full disk, too.
      console.error('[cloud] When a computer was seen last was not kept:', error);
    }
  }
}

function settle(connection: Connection, message: string): void {
  try {
    const { id, type, status, data, error } = JSON.parse(message);
    if (type === 'response') connection.waiting.get(id)?.({ status, data, error });
  } catch {
    // A computer that sends something else than JSON is left to its time limit.
  }
}
