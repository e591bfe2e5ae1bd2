import { existsSync, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { badRequest, notFound } from './failure';
import { greet } from './postgres-login';
import type { Row } from './rows';
import type { Store } from './store';
import { mintSecret } from './tokens';

/**
 * Every project has a PostgreSQL database of its own. It is an embedded one that runs in a thread and is opened
 * when somebody first asks for it; a small listener in front of it keeps one address and checks the password.
 */

/** Runs inside the thread. Plain JavaScript, because a thread can't load this project's own modules. */
const THREAD = `
const { cpSync, existsSync } = require('node:fs');
const { mkdir, rename, rm } = require('node:fs/promises');
const { dirname } = require('node:path');
const { parentPort, workerData } = require('node:worker_threads');
const { PGlite, types } = require(workerData.database);
const { PGLiteSocketServer } = require(workerData.server);
// Text is exact. A number of JavaScript rounds long ones, and its dates end at the millisecond.
const asText = (value) => value;
const asNumber = (value) => (Number.isFinite(Number(value)) ? Number(value) : value);
const asTime = (value) => value.replace(' ', 'T').replace(/([+-]\\d\\d)$/, '$1:00').replace('+00:00', 'Z');
const parsers = {
  ...Object.fromEntries(['INT8', 'NUMERIC', 'DATE', 'BYTEA'].map((name) => [types[name], asText])),
  ...Object.fromEntries(['FLOAT4', 'FLOAT8'].map((name) => [types[name], asNumber])),
  ...Object.fromEntries(['TIMESTAMP', 'TIMESTAMPTZ'].map((name) => [types[name], asTime])),
};
const asWritten = { parsers: { [types.JSON]: asText, [types.JSONB]: asText } };
// Setting a new database up takes seconds, copying one that nobody has used yet a moment. Neither is ever half there.
async function prepare({ folder, blank }) {
  if (existsSync(folder)) return;
  const own = blank + '-' + process.pid + '-' + Date.now();
  if (!existsSync(blank)) {
    await mkdir(dirname(blank), { recursive: true });
    await (await PGlite.create(own)).close();
    await rename(own, blank).catch(() => rm(own, { recursive: true, force: true }));
  }
  await rm(folder + '.new', { recursive: true, force: true });
  // A thousand small files, each of which would wait for its turn several times on a busy computer.
  cpSync(blank, folder + '.new', { recursive: true });
  await rename(folder + '.new', folder);
}
// Where no blank one can be kept, it is set up in its place.
const ready = prepare(workerData).catch(() => {});
const opened = ready.then(() => PGlite.create(workerData.folder, { parsers })).then(async (db) => {
  const server = new PGLiteSocketServer({ db, host: '127.0.0.1', port: 0, maxConnections: 50 });
  await server.start();
  parentPort.postMessage({ port: Number(server.getServerConn().split(':').at(-1)) });
  return db;
});
opened.catch((error) => parentPort.postMessage({ failed: error.message }));
const KINDS = \`SELECT typcategory AS kind FROM unnest($1::int[]) WITH ORDINALITY AS value(type, place)
  JOIN pg_type ON oid = type ORDER BY place\`;
parentPort.on('message', async ({ id, sql, params, onlyKinds }) => {
  if (id === 0) {
    await opened.then((db) => db.close()).catch(() => {});
    process.exit(0);
  }
  try {
    const db = await opened;
    if (onlyKinds) {
      const { queryParams } = await db.describeQuery(sql);
      const { rows } = await db.query(KINDS, [queryParams.map(({ dataTypeID }) => dataTypeID)]);
      return parentPort.postMessage({ id, rows, affected: 0 });
    }
    let results;
    if (params) results = [await db.query(sql, params)];
    else {
      results = await db.exec(sql, asWritten);
      // A transaction that was begun and left open would hold up everybody else.
      await db.exec('ROLLBACK');
    }
    // Other counts add up what all statements before this one did.
    const { rows, fields, rowCount } = results.at(-1) ?? { rows: [], fields: [] };
    parentPort.postMessage({ id, rows, affected: fields.length > 0 ? 0 : (rowCount ?? 0) });
  } catch ({ message, detail, hint }) {
    parentPort.postMessage({ id, error: [message, detail, hint].filter(Boolean).join('. ') });
  }
});`;

const IDLE_MS = 5 * 60_000;

export interface QueryResult {
  rows: Record<string, unknown>[];
  affected: number;
}

interface Waiting {
  done: (result: QueryResult) => void;
  fail: (error: Error) => void;
}

class Database {
  private readonly waiting = new Map<number, Waiting>();
  private count = 0;
  private readonly worker: Worker;
  /** Apps that are connected right now. */
  clients = 0;
  private readonly idle = setTimeout(() => this.rest(), IDLE_MS);
  /** Where the thread itself listens. */
  readonly port: Promise<number>;

  constructor(folder: string, onEnd: () => void) {
    const require = createRequire(import.meta.url);
    const database = require.resolve('@electric-sql/pglite');
    const { version } = require(join(dirname(database), '../package.json')) as { version: string };
    const workerData = {
      folder,
      blank: join(database.split('@electric-sql')[0]!, '.cache/brimlet', `postgres-${version}`),
      database,
      server: require.resolve('@electric-sql/pglite-socket'),
    };
    this.worker = new Worker(THREAD, { eval: true, workerData });
    this.port = new Promise((done, fail) => {
      this.worker.on('message', ({ id, port, failed, error, ...result }) => {
        if (port) return done(port);
        if (failed) return fail(new Error(failed));
        const asker = this.waiting.get(id);
        this.waiting.delete(id);
        if (error) asker?.fail(badRequest(error));
        else asker?.done(result);
      });
      this.worker.on('error', fail);
      this.worker.on('exit', () => {
        fail(new Error('The database stopped.'));
        for (const { fail: refuse } of this.waiting.values()) refuse(new Error('The database stopped.'));
        onEnd();
      });
    });
    this.port.catch(() => {});
  }

  /** An open database takes hundreds of megabytes, so one that nobody uses is closed again. */
  private rest(): void {
    if (this.clients === 0 && this.waiting.size === 0) void this.close();
    else this.idle.refresh();
  }

  query(sql: string, params?: unknown[]): Promise<QueryResult> {
    return this.ask({ sql, params });
  }

  async kindsOfValues(sql: string): Promise<string[]> {
    const { rows } = await this.ask({ sql, onlyKinds: true });
    return rows.map(({ kind }) => String(kind));
  }

  private ask(question: { sql: string; params?: unknown[]; onlyKinds?: true }): Promise<QueryResult> {
    this.idle.refresh();
    this.count += 1;
    const id = this.count;
    return new Promise((done, fail) => {
      this.waiting.set(id, { done, fail });
      this.worker.postMessage({ id, ...question });
    });
  }

  async close(): Promise<void> {
    clearTimeout(this.idle);
    const ended = new Promise((done) => this.worker.once('exit', done));
    this.worker.postMessage({ id: 0 });
    await ended;
  }
}

export class Databases {
  private readonly open = new Map<string, Database>();
  private readonly fronts = new Map<string, Server>();
  private readonly clients = new Set<Socket>();

  constructor(
    private readonly store: Store,
    private readonly folder: string,
  ) {}

  find(project: string): Row | undefined {
    return this.store.first('database', { under: project });
  }

  private database(project: string): Database {
    const known = this.open.get(project);
    if (known) return known;
    mkdirSync(this.folder, { recursive: true });
    const made = new Database(join(this.folder, project), () => {
      if (this.open.get(project) === made) this.open.delete(project);
    });
    this.open.set(project, made);
    return made;
  }

  /** The bytes that the apps' tables take with their indexes. The empty database itself is nobody's doing. */
  async size(project: string): Promise<number> {
    if (!existsSync(join(this.folder, project))) return 0;
    const { rows } = await this.query(
      project,
      `SELECT coalesce(sum(pg_total_relation_size(format('%I.%I', schemaname, tablename)::regclass)), 0)::float8 AS bytes
       FROM pg_tables WHERE schemaname = 'public'`,
      [],
    );
    return Number(rows[0]?.bytes);
  }

  /** Several statements at once without values, or one with them. */
  query(project: string, sql: string, params?: unknown[]): Promise<QueryResult> {
    if (!this.find(project)) throw notFound('database');
    return this.database(project).query(sql, params);
  }

  /** What each value of a statement is to the database, by its own letters: S for a text, N for a number, D for a time. */
  kindsOfValues(project: string, sql: string): Promise<string[]> {
    if (!this.find(project)) throw notFound('database');
    return this.database(project).kindsOfValues(sql);
  }

  /** The address that apps connect to. It stays the same across restarts unless its port was taken. */
  async address(project: string): Promise<string | null> {
    const row = this.find(project);
    if (!row) return null;
    const password = String(row.password ?? mintSecret());
    if (!this.fronts.has(project)) {
      const front = createServer((client) => void this.serve(project, client));
      const port = await listen(front, Number(row.port ?? 0));
      this.fronts.set(project, front);
      this.store.change('database', row.id, { port, password });
    }
    const { port } = this.fronts.get(project)!.address() as AddressInfo;
    return `postgresql://postgres:${password}@127.0.0.1:${port}/postgres?sslmode=disable`;
  }

  async resetPassword(project: string): Promise<string | null> {
    const row = this.find(project);
    if (row) this.store.change('database', row.id, { password: mintSecret() });
    return this.address(project);
  }

  /** Listens again for every database that an app already knows the address of. */
  async resume(): Promise<void> {
    const known = this.store.list('database', { where: { port: { above: 0 } } });
    await Promise.all(known.map(({ id }) => this.address(this.store.place(id)!.parent)));
  }

  /** Takes the rows out of every table; the tables stay for the apps that use them. */
  async empty(project: string): Promise<void> {
    if (!existsSync(join(this.folder, project))) return;
    const { rows } = await this.query(
      project,
      `SELECT string_agg(format('%I.%I', schemaname, tablename), ', ') AS names
       FROM pg_tables WHERE schemaname = 'public'`,
      [],
    );
    if (rows[0]?.names) await this.query(project, `TRUNCATE ${rows[0].names} CASCADE`, []);
  }

  async remove(project: string): Promise<void> {
    this.fronts.get(project)?.close();
    this.fronts.delete(project);
    await this.open.get(project)?.close();
    await rm(join(this.folder, project), { recursive: true, force: true });
  }

  private async serve(project: string, client: Socket): Promise<void> {
    this.clients.add(client);
    client.on('error', () => client.destroy()).on('close', () => this.clients.delete(client));
    try {
      const start = await greet(client, (password) => password === this.find(project)?.password);
      if (!start) return;
      const database = this.database(project);
      database.clients += 1;
      client.once('close', () => {
        database.clients -= 1;
      });
      const server = connect(await database.port, '127.0.0.1');
      server.on('error', () => client.destroy()).on('close', () => client.destroy());
      client.on('close', () => server.destroy());
      server.write(start);
      client.pipe(server).pipe(client);
    } catch {
      client.destroy();
    }
  }

  async close(): Promise<void> {
    for (const client of this.clients) client.destroy();
    for (const front of this.fronts.values()) front.close();
    await Promise.all([...this.open.values()].map((database) => database.close()));
  }
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((done, fail) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (port === 0 || error.code !== 'EADDRINUSE') fail(error);
      else listen(server, 0).then(done, fail);
    });
    server.listen(port, '127.0.0.1', () => done((server.address() as AddressInfo).port));
  });
}
