import { type ChildProcess, spawn } from 'node:child_process';
import { createReadStream, readdirSync, realpathSync, statSync } from 'node:fs';
import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { join, relative, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { appEnvironment, endTree, needsShell } from './builder';
import { typeOf } from './file-store';
import { listenOn } from './listen';
import { documentsPage, notePage } from './pages/notes';
import type { DeploymentRow, Site } from './rows';

/**
 * Serves what was built. Each address has a port of its own that stays across restarts; a program behind it
 * starts with the first request and ends when nobody has asked for a while.
 */

/** Few programs want these, and no system takes them for its own connections. */
const FIRST_PORT = 20_000;
const PORTS = 12_000;
const IDLE_MS = 10 * 60_000;
const START_MS = 60_000;
/** Some programs listen at one of its two addresses alone. */
const HERE = 'localhost';

interface Running {
  child: ChildProcess;
  port: number;
  ready: Promise<void>;
  idle: NodeJS.Timeout;
}

type Answer = (request: IncomingMessage, response: ServerResponse) => void | Promise<void>;

function say(response: ServerResponse, status: number, title: string, text: string): void {
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' }).end(notePage(title, text));
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() === true;

/** Not for visitors, though it lies beside their page: what is hidden, notes for agents, and reports for the owner alone. */
const BESIDE_PAGE = /^(?:reports\/[^/]+\.json|AGENTS\.md)$|(?:^|\/)\.(?!well-known\/)/i;

/** The file that an address means: itself, its index page, or the page of that name. */
function fileFor({ folder, isCode = false }: Site & { kind: 'files' }, url: string): string | null {
  const path = decodeURIComponent(new URL(url, 'http://site').pathname);
  const base = join(folder, path);
  const found = [base, join(base, 'index.html'), `${base}.html`].find(isFile);
  if (isCode && found && BESIDE_PAGE.test(relative(folder, found).replaceAll('\\', '/'))) return null;
  // A link in the app's own files must not lead to the rest of this computer.
  const inside = found && realpathSync(found).startsWith(realpathSync(folder) + sep);
  return inside ? found : null;
}

/** What an app of documents shows at its address, where no page of its own leads to them. */
const documentsAt = (url: string, { folder }: Site & { kind: 'files' }): string[] =>
  new URL(url, 'http://site').pathname === '/'
    ? readdirSync(folder).filter((name) => /^[^.].*\.(html|pdf)$/i.test(name))
    : [];

async function untilOpen(port: number, child: ChildProcess): Promise<void> {
  const until = Date.now() + START_MS;
  while (Date.now() < until && child.exitCode === null) {
    const open = await new Promise<boolean>((done) => {
      const socket = connect(port, HERE, () => done(true));
      socket.on('error', () => done(false)).on('connect', () => socket.destroy());
    });
    if (open) return;
    await sleep(100);
  }
  throw new Error('The app did not start to listen on its port.');
}

/** Another program has the port, or Windows keeps it for itself. */
const TAKEN = ['EADDRINUSE', 'EACCES'];

/** Whether the server has the port now. */
async function takes(front: Server, port: number): Promise<boolean> {
  try {
    await listenOn(front, '127.0.0.1', port);
    return true;
  } catch (error) {
    if (TAKEN.includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    throw error;
  }
}

export class Hosting {
  private readonly fronts = new Map<string, Server>();
  private readonly programs = new Map<string, Running>();
  private readonly promised = new Set<number>();

  constructor(
    private readonly variables: (deployment: DeploymentRow) => Record<string, string>,
    private readonly log: (deployment: DeploymentRow, level: 'stdout' | 'stderr', message: string) => void,
  ) {}

  /** Leaves these to the names that have them: an address that leads to another app is worse than a new one. */
  promise(ports: readonly number[]): void {
    for (const port of ports) this.promised.add(port);
  }

  /** Opens a port for the name, the known one when it is still free. */
  async open(name: string, answer: Answer, known: number | null): Promise<number> {
    const front = createServer((incoming, response) => {
      Promise.resolve(answer(incoming, response)).catch((error: Error) =>
        say(response, 502, 'This app does not answer', error.message),
      );
    });
    const port = known !== null && (await takes(front, known)) ? known : await this.newPort(front);
    this.fronts.set(name, front);
    return port;
  }

  private async newPort(front: Server): Promise<number> {
    // Two clouds on one computer that looked for the first free one would take it from each other whenever one is off.
    const start = Math.floor(Math.random() * PORTS);
    for (let i = 0; i < PORTS; i++) {
      const port = FIRST_PORT + ((start + i) % PORTS);
      if (!this.promised.has(port) && (await takes(front, port))) return port;
    }
    throw new Error(
      `No port from ${FIRST_PORT} to ${FIRST_PORT + PORTS - 1} is free for this app. End programs that listen on them, then publish it again.`,
    );
  }

  isOpen(name: string): boolean {
    return this.fronts.has(name);
  }

  async serve(deployment: DeploymentRow, incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { site } = deployment;
    if (site?.kind === 'page') {
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(site.html);
    } else if (site?.kind === 'files') {
      const { url = '/' } = incoming;
      const file = fileFor(site, url);
      const documents = file ? [] : documentsAt(url, site);
      if (file) {
        response.writeHead(200, { 'content-type': typeOf(file) });
        createReadStream(file).pipe(response);
      } else if (documents.length > 0) {
        response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(documentsPage(documents));
      } else say(response, 404, 'Page not found', 'This app has no page at this address.');
    } else if (site?.kind === 'program') {
      await this.forward(await this.program(deployment, site), incoming, response);
    } else say(response, 404, 'Nothing to show', 'This app has no pages.');
  }

  private forward(port: number, incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    return new Promise((done, fail) => {
      const { method, url: path, headers } = incoming;
      const onward = request({ host: HERE, port, method, path, headers }, (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.headers);
        answer.pipe(response).on('close', done);
      });
      onward.on('error', fail);
      incoming.pipe(onward);
    });
  }

  private async program(deployment: DeploymentRow, site: Site & { kind: 'program' }): Promise<number> {
    const running = this.programs.get(deployment.id) ?? (await this.start(deployment, site));
    running.idle.refresh();
    await running.ready;
    return running.port;
  }

  private async start(deployment: DeploymentRow, site: Site & { kind: 'program' }): Promise<Running> {
    const probe = createServer();
    const port = await listenOn(probe, '127.0.0.1', 0);
    await new Promise((done) => probe.close(done));
    const again = this.programs.get(deployment.id);
    if (again) return again;
    const args = site.args.map((arg) => (arg === '$PORT' ? String(port) : arg));
    const child = spawn(site.command, args, {
      cwd: site.folder,
      env: appEnvironment({
        NODE_ENV: 'production',
        ...this.variables(deployment),
        PORT: String(port),
        UVICORN_PORT: String(port),
      }),
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      shell: needsShell(site.command),
    });
    for (const level of ['stdout', 'stderr'] as const)
      child[level].setEncoding('utf8').on('data', (text: string) => {
        for (const line of text.split(/\r?\n/)) if (line.trim()) this.log(deployment, level, line);
      });
    const stop = () => endTree(child.pid);
    const running = { child, port, ready: untilOpen(port, child), idle: setTimeout(stop, IDLE_MS) };
    running.idle.unref();
    running.ready.catch(stop);
    const forget = () => {
      clearTimeout(running.idle);
      this.programs.delete(deployment.id);
    };
    child.once('error', forget).once('exit', forget);
    this.programs.set(deployment.id, running);
    return running;
  }

  /** Ends what serves the name, and gives its port back. */
  end(name: string): void {
    endTree(this.programs.get(name)?.child.pid);
    const front = this.fronts.get(name);
    front?.close();
    front?.closeAllConnections();
    this.fronts.delete(name);
  }

  close(): void {
    for (const name of new Set([...this.fronts.keys(), ...this.programs.keys()])) this.end(name);
  }
}
