import { randomUUID } from 'node:crypto';
import Database from 'libsql';
import { searchText } from '@/common/text/search-text.pure';
import type { RowOf } from './rows';
import { digest, mintSecret } from './tokens';

/**
 * Every record of the backend is one JSON text in one table, and the records form a tree: an organization
 * holds projects, a project its conversations, a conversation its messages. Who may see a record follows from
 * the root above it, and deleting a record deletes what is below. A new kind of record needs no new table.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS records (
    n INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    kind TEXT NOT NULL,
    parent TEXT NOT NULL,
    project TEXT,
    body TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS records_by_parent ON records (parent, kind, n);
  CREATE INDEX IF NOT EXISTS records_by_project ON records (project, kind, n);
  CREATE INDEX IF NOT EXISTS records_by_kind ON records (kind, n);
  CREATE INDEX IF NOT EXISTS records_by_email ON records (kind, json_extract(body, '$.email'));
  CREATE INDEX IF NOT EXISTS records_by_conversation
    ON records (kind, json_extract(body, '$.conversation_id'), json_extract(body, '$.created_at'));
  CREATE INDEX IF NOT EXISTS records_by_seq ON records (parent, kind, json_extract(body, '$.seq'));
  CREATE INDEX IF NOT EXISTS records_by_end ON records (parent, kind, json_extract(body, '$.ended_at'));
  CREATE INDEX IF NOT EXISTS records_by_status
    ON records (parent, kind, json_extract(body, '$.status'), json_extract(body, '$.accepted_at'));
  CREATE INDEX IF NOT EXISTS records_by_change ON records (parent, kind, json_extract(body, '$.updated_at'));
  CREATE INDEX IF NOT EXISTS records_by_path ON records (kind, json_extract(body, '$.path'));
  CREATE TABLE IF NOT EXISTS secrets (
    hash TEXT PRIMARY KEY,
    use TEXT NOT NULL,
    owner TEXT NOT NULL,
    body TEXT NOT NULL,
    expires INTEGER
  );
  CREATE INDEX IF NOT EXISTS secrets_by_owner ON secrets (owner);
  CREATE TABLE IF NOT EXISTS counters (name TEXT PRIMARY KEY, value INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS settings (name TEXT PRIMARY KEY, value TEXT NOT NULL);
`;

type Value = string | number | boolean | null;

/** One condition on a field: equal to a value, or one of the comparisons below. `found` is what a person searches it for. */
export type Condition =
  | Value
  | { in: Value[] }
  | { not: Value }
  | { like: string }
  | { found: string }
  | { has: string }
  | { above: Value }
  | { below: Value };

export interface RowQuery {
  /** Direct children of this record, or of any of these. */
  under?: string | string[];
  /** Anything below this project, at any depth. */
  project?: string;
  where?: Record<string, Condition | undefined>;
  /** `oldest` and `newest` go by creation; otherwise a field and its direction. */
  order?: 'oldest' | 'newest' | `${string} asc` | `${string} desc`;
  limit?: number;
  offset?: number;
}

export interface Secret<T> {
  owner: string;
  body: T;
}

const FIELD = /^[A-Za-z_][A-Za-z0-9_.]*$/;

function column(field: string): string {
  if (!FIELD.test(field)) throw new Error(`"${field}" is no field name.`);
  return field === 'n' || field === 'id' ? field : `json_extract(body, '$.${field}')`;
}

const plain = (value: Value) => (typeof value === 'boolean' ? Number(value) : value);

const isSearch = (is: Condition | undefined): is is { found: string } =>
  typeof is === 'object' && is !== null && 'found' in is;

function condition(field: string, is: Exclude<Condition, { found: string }>, values: unknown[]): string {
  const name = column(field);
  if (is === null) return `${name} IS NULL`;
  if (typeof is !== 'object') {
    values.push(plain(is));
    return `${name} = ?`;
  }
  if ('in' in is) {
    values.push(...is.in.map(plain));
    return `${name} IN (${is.in.map(() => '?').join(', ')})`;
  }
  if ('not' in is) {
    values.push(plain(is.not));
    return `${name} IS NOT ?`;
  }
  if ('like' in is) {
    values.push(`%${is.like.replace(/[\\%_]/g, '\\$&')}%`);
    return `${name} LIKE ? ESCAPE '\\'`;
  }
  if ('has' in is) {
    values.push(is.has);
    return `EXISTS (SELECT 1 FROM json_each(body, '$.${field}') WHERE json_each.value = ?)`;
  }
  const [sign, value] = 'above' in is ? ['>', is.above] : ['<', is.below];
  values.push(plain(value));
  return `${name} ${sign} ?`;
}

export class Store {
  private readonly database: Database.Database;
  private readonly statements = new Map<string, Database.Statement>();
  private lastMoment = 0;

  constructor(file: string) {
    this.database = new Database(file);
    this.database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA busy_timeout = 5000;');
    this.database.exec(TABLES);
  }

  private sql(text: string): Database.Statement {
    const known = this.statements.get(text);
    if (known) return known;
    const statement = this.database.prepare(text);
    this.statements.set(text, statement);
    return statement;
  }

  /** The present time, a little later at each call, so that a time can serve as a cursor. */
  now(): string {
    this.lastMoment = Math.max(Date.now(), this.lastMoment + 1);
    return new Date(this.lastMoment).toISOString();
  }

  /** Runs the work so that either all of what it writes stays or nothing does. */
  atomically<T>(work: () => T): T {
    if (this.database.inTransaction) return work();
    this.database.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.database.exec('COMMIT');
      return result;
    } catch (error) {
      // On a full disk the database has gone back by itself.
      if (this.database.inTransaction) this.database.exec('ROLLBACK');
      throw error;
    }
  }

  insert<K extends string>(kind: K, parent: string, fields: Partial<RowOf<K>>): RowOf<K> {
    const now = this.now();
    const row = { id: randomUUID(), created_at: now, updated_at: now, ...fields };
    const project = kind === 'project' ? row.id : this.place(parent)?.project;
    this.sql('INSERT INTO records (id, kind, parent, project, body) VALUES (?, ?, ?, ?, ?)').run(
      row.id,
      kind,
      parent,
      project ?? null,
      JSON.stringify(row),
    );
    return row as unknown as RowOf<K>;
  }

  get<K extends string>(kind: K, id: string): RowOf<K> | undefined {
    const found = this.sql('SELECT body FROM records WHERE id = ? AND kind = ?').get(id, kind);
    return found ? JSON.parse((found as { body: string }).body) : undefined;
  }

  /** Where a record stands in the tree. */
  place(id: string): { kind: string; parent: string; project: string | null } | undefined {
    const found = this.sql('SELECT kind, parent, project FROM records WHERE id = ?').get(id);
    return found as { kind: string; parent: string; project: string | null } | undefined;
  }

  list<K extends string>(kind: K, query: RowQuery = {}): RowOf<K>[] {
    const { order = 'oldest', limit = -1, offset = 0 } = query;
    const { text, values } = this.filter(kind, query);
    const [field, direction] = order.split(' ');
    const sorting =
      direction && field
        ? `${column(field)} ${direction === 'desc' ? 'DESC' : 'ASC'}, n ${direction === 'desc' ? 'DESC' : 'ASC'}`
        : `n ${order === 'newest' ? 'DESC' : 'ASC'}`;
    const rows = this.sql(`SELECT body FROM records ${text} ORDER BY ${sorting} LIMIT ? OFFSET ?`).all(
      ...values,
      limit,
      offset,
    );
    return (rows as { body: string }[]).map((row) => JSON.parse(row.body));
  }

  first<K extends string>(kind: K, query: RowQuery = {}): RowOf<K> | undefined {
    return this.list(kind, { ...query, limit: 1 })[0];
  }

  count(kind: string, query: RowQuery = {}): number {
    const { text, values } = this.filter(kind, query);
    return (this.sql(`SELECT count(*) AS n FROM records ${text}`).get(...values) as { n: number }).n;
  }

  private filter(kind: string, { under, project, where = {} }: RowQuery) {
    const values: unknown[] = [kind];
    const parts = ['kind = ?'];
    if (typeof under === 'string') parts.push('parent = ?') && values.push(under);
    else if (under) parts.push(`parent IN (${under.map(() => '?').join(', ')})`) && values.push(...under);
    if (project !== undefined) parts.push('project = ?') && values.push(project);
    const searches: [string, string][] = [];
    for (const [field, is] of Object.entries(where)) {
      if (isSearch(is)) searches.push([field, is.found]);
      else if (is !== undefined) parts.push(condition(field, is, values));
    }
    const text = `WHERE ${parts.join(' AND ')}`;
    return searches.reduce((rows, [field, words]) => this.search(rows, field, words), { text, values });
  }

  /** Of these rows those whose field holds the words. The database knows no letters but A to Z, so they are compared here. */
  private search(rows: { text: string; values: unknown[] }, field: string, words: string) {
    const wanted = searchText(words);
    const all = this.sql(`SELECT n, ${column(field)} AS value FROM records ${rows.text}`).all(...rows.values);
    const found = (all as { n: number; value: unknown }[]).filter(({ value }) =>
      searchText(String(value ?? '')).includes(wanted),
    );
    return {
      text: 'WHERE n IN (SELECT value FROM json_each(?))',
      values: [JSON.stringify(found.map(({ n }) => n))],
    };
  }

  /** Changes the named fields of a record that is known to exist. */
  change<K extends string>(kind: K, id: string, changes: Partial<RowOf<K>>): RowOf<K> {
    const row = { ...this.get(kind, id), updated_at: this.now(), ...changes };
    this.sql('UPDATE records SET body = ? WHERE id = ? AND kind = ?').run(JSON.stringify(row), id, kind);
    return row as RowOf<K>;
  }

  /** Deletes the record and everything below it, with the secrets that belong to any of them. */
  remove(id: string): void {
    const below = `WITH RECURSIVE tree (id) AS (
      SELECT ? UNION SELECT records.id FROM records JOIN tree ON records.parent = tree.id)`;
    this.sql(`${below} DELETE FROM secrets WHERE owner IN (SELECT id FROM tree)`).run(id);
    this.sql(`${below} DELETE FROM records WHERE id IN (SELECT id FROM tree)`).run(id);
  }

  /** Deletes all but the newest records of a kind directly below one. */
  prune(kind: string, under: string, keep: number): void {
    this.sql(`DELETE FROM records WHERE kind = ? AND parent = ? AND n <= (
      SELECT n FROM records WHERE kind = ? AND parent = ? ORDER BY n DESC LIMIT 1 OFFSET ?)`).run(
      kind,
      under,
      kind,
      under,
      keep,
    );
  }

  /** The record at the top of the tree that holds this one. */
  root(id: string): { id: string; kind: string } | undefined {
    const found = this.sql(`WITH RECURSIVE up (id, kind, parent) AS (
      SELECT id, kind, parent FROM records WHERE id = ?
      UNION SELECT records.id, records.kind, records.parent FROM records JOIN up ON records.id = up.parent)
      SELECT id, kind FROM up WHERE parent = ''`).get(id);
    return found as { id: string; kind: string } | undefined;
  }

  /** A text that changes whenever the record, or one below it through these kinds, does. */
  stamp(id: string, kinds: string[]): string {
    const found = this.sql(`WITH RECURSIVE tree (id) AS (
      SELECT ? UNION SELECT records.id FROM records JOIN tree ON records.parent = tree.id
      WHERE records.kind IN (SELECT value FROM json_each(?)))
      SELECT count(*) AS n, max(json_extract(body, '$.updated_at')) AS latest
      FROM records WHERE id IN (SELECT id FROM tree)`).get(id, JSON.stringify(kinds));
    const { n, latest } = found as { n: number; latest: string };
    return `${n}-${Date.parse(latest).toString(36)}`;
  }

  /** The next number of a series that never gives one out twice. */
  next(series: string): number {
    const row = this.sql(`INSERT INTO counters (name, value) VALUES (?, 1)
      ON CONFLICT (name) DO UPDATE SET value = value + 1 RETURNING value`).get(series);
    return (row as { value: number }).value;
  }

  /** Mints a secret that stands for the owner; only its digest is kept. */
  issue(use: string, owner: string, body: object = {}, lifeMs?: number): string {
    const secret = mintSecret(`${use}_`);
    this.sql('INSERT INTO secrets (hash, use, owner, body, expires) VALUES (?, ?, ?, ?, ?)').run(
      digest(secret),
      use,
      owner,
      JSON.stringify(body),
      lifeMs === undefined ? null : Date.now() + lifeMs,
    );
    return secret;
  }

  recognise<T = unknown>(use: string, secret: string): Secret<T> | undefined {
    const found = this.sql(
      'SELECT owner, body FROM secrets WHERE hash = ? AND use = ? AND (expires IS NULL OR expires > ?)',
    ).get(digest(secret), use, Date.now()) as { owner: string; body: string } | undefined;
    return found && { owner: found.owner, body: JSON.parse(found.body) };
  }

  revoke(use: string, secret: string): void {
    this.sql('DELETE FROM secrets WHERE hash = ? AND use = ?').run(digest(secret), use);
  }

  /** A value that is made once and stays for the life of the database. */
  setting(name: string, make: () => string): string {
    this.sql('INSERT OR IGNORE INTO settings (name, value) VALUES (?, ?)').run(name, make());
    return (this.sql('SELECT value FROM settings WHERE name = ?').get(name) as { value: string }).value;
  }

  get isOpen(): boolean {
    return this.database.open;
  }

  /**
   * Lets work go on after its request was answered. What fails is logged, unless the server is being stopped
   * under it.
   */
  inBackground(work: Promise<unknown>): void {
    work.catch((error) => {
      if (this.isOpen) console.error('[cloud] Work in the background failed:', error);
    });
  }

  /** An empty database, as on the first start. */
  clear(): void {
    this.database.exec('DELETE FROM records; DELETE FROM secrets; DELETE FROM counters;');
  }

  close(): void {
    this.statements.clear();
    this.database.close();
  }
}
