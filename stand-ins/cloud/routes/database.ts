/*
 * Turns each call on a project's database panel into SQL for that project's Postgres database and
 * hands back plain objects as the answer. Table and column names are written into the SQL text as
 * quoted identifiers, while the values of rows travel as numbered parameters. Handlers that touch
 * an existing table read its columns first, which yields both the 404 for an unknown table and the
 * types that sorting and casting depend on. The connection routes work on the store instead: they
 * write the database's address into the project's apps and start the live ones again.
 */
import { AnyRow, anyRecord, flag, listIn, oneOf, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, Failure, notFound } from '@/stand-ins/cloud/failure';
import { type Body, initially, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import { setVariable } from '@/stand-ins/cloud/variables';

/** The database panel: a project's tables and their rows. */

/** Where the accounts of the apps' own users live. */
const PROTECTED = ['user', 'account', 'session', 'verification'];

/**
 * columnSql() writes the chosen entry into CREATE TABLE without quotes, so this closed list is
 * what keeps other SQL out of that place. A new entry has to be a type name that Postgres
 * understands as it stands.
 */
const TYPES = [
  'text',
  'varchar',
  'integer',
  'bigint',
  'numeric',
  'boolean',
  'uuid',
  'date',
  'timestamp',
  'timestamptz',
  'jsonb',
];

/** A name as SQL takes it. Anything that could be more than a name is refused. */
function quoted(name: unknown): string {
  // The pattern covers the whole string, so "order_items" passes while "1st", "a b" and an empty
  // name are answered with a 400.
  if (typeof name !== 'string' || !/^[A-Za-z_][A-Za-z0-9_]*$/.test(name))
    throw badRequest('Names start with a letter and hold letters, digits and underscores.');
  // The quotes keep upper and lower case apart and let a reserved word such as "order" serve as a
  // name.
  return `"${name}"`;
}

/** The name of something that is there already, however it is written. */
const known = (name: string) => `"${name.replaceAll('"', '""')}"`;

const query = (call: CloudCall, sql: string, params?: unknown[]) =>
  call.cloud.databases.query(call.project, sql, params);

/**
 * One row as columns() selects it. The data_type is the full spelling from format_type, such as
 * "character varying(255)" or "integer[]", and the patterns in records() and values() rely on that
 * spelling.
 */
interface Column {
  column_name: string;
  data_type: string;
  is_nullable: 'YES' | 'NO';
  column_default: string | null;
}

/**
 * Reads the table named in the path, in the order its columns were defined. No columns counts as
 * no table, so dropTable() and removeRecord() call this for its 404 alone and ignore the result.
 */
async function columns(call: CloudCall): Promise<Column[]> {
  const { rows } = await query(
    call,
    `SELECT column_name, is_nullable, column_default,
       (SELECT format_type(atttypid, atttypmod) FROM pg_attribute
        WHERE attrelid = format('%I.%I', table_schema, table_name)::regclass AND attname = column_name) AS data_type
     FROM information_schema.columns
     WHERE table_schema = 'public' AND table_name = $1 ORDER BY ordinal_position`,
    [call.param('table')],
  );
  if (rows.length === 0) throw notFound('table');
  return rows as unknown as Column[];
}

/**
 * Lists the tables with their sizes and row counts. With a name in `only` the list holds that
 * table or nothing, which lets createTable() answer in the same shape as the list.
 */
async function tables(call: CloudCall, only?: string) {
  // A null parameter switches the name filter off. The ::text cast gives Postgres a type for it
  // even then.
  const { rows } = await query(
    call,
    `SELECT table_schema, table_name,
       (SELECT count(*)::int FROM information_schema.columns c
        WHERE c.table_schema = t.table_schema AND c.table_name = t.table_name) AS column_count,
       pg_size_pretty(pg_total_relation_size(format('%I.%I', table_schema, table_name)::regclass)) AS table_size
     FROM information_schema.tables t
     WHERE table_schema = 'public' AND table_type = 'BASE TABLE' AND ($1::text IS NULL OR table_name = $1)
     ORDER BY table_name`,
    [only ?? null],
  );
  // Row counts are exact, so each table costs a query of its own. They run side by side, and one
  // that fails makes the whole list fail.
  return Promise.all(
    rows.map(async (row) => {
      const table = known(String(row.table_name));
      const counted = await query(call, `SELECT count(*)::int AS n FROM ${table}`, []);
      return { ...row, row_count: counted.rows[0]?.n };
    }),
  );
}

/**
 * What may be said about a new column. Name and type must be sent; a column is nullable and
 * without a default unless the body says otherwise.
 */
const COLUMN = {
  name: required(text()),
  type: required(oneOf(...TYPES)),
  nullable: initially(flag(), true),
  primary_key: flag(),
  default_kind: initially(oneOf('now', 'none'), 'none'),
};

/**
 * Builds one column definition and passes the key flag on, since the key itself is declared for
 * the whole table. For example, name "id", type "uuid" and primary_key true give: "id" uuid NOT
 * NULL DEFAULT gen_random_uuid().
 */
function columnSql(sent: Body): { sql: string; key: boolean; name: string } {
  const { name, type, nullable, primary_key: key, default_kind } = readNew(COLUMN, sent);
  // The prefix match covers date, timestamp and timestamptz. For other types a wish for "now" is
  // passed over without an error.
  const now = default_kind === 'now' && /^(date|timestamp)/.test(type) ? ' DEFAULT now()' : '';
  // Only a uuid key gets a value made by the database. An integer key has no default, so each new
  // row must bring its own.
  const minted = key && type === 'uuid' ? ' DEFAULT gen_random_uuid()' : now;
  const sqlType = type === 'varchar' ? 'varchar(255)' : type;
  return {
    key,
    name: quoted(name),
    sql: `${quoted(name)} ${sqlType}${nullable && !key ? '' : ' NOT NULL'}${minted}`,
  };
}

/**
 * Checks every name and type before anything is sent, so a refused column leaves no half-made
 * table behind.
 */
async function createTable(call: CloudCall) {
  const fields = readNew({ name: required(text()), columns: required(listIn(AnyRow)) }, call.body);
  const name = quoted(fields.name);
  const made = fields.columns.map(columnSql);
  if (made.length === 0) throw badRequest('A table needs at least one column.');
  // Postgres allows one primary key per table, so several key columns are joined into one clause:
  // "id" and "lang" become PRIMARY KEY ("id", "lang").
  const keys = made.filter(({ key }) => key).map((column) => column.name);
  const parts = [
    ...made.map(({ sql }) => sql),
    ...(keys.length > 0 ? [`PRIMARY KEY (${keys.join(', ')})`] : []),
  ];
  // Two statements fit in one string because no parameters are bound; with parameters Postgres
  // accepts a single one. Row level security without a policy hides the rows from roles that
  // neither own the table nor bypass it.
  await query(
    call,
    `CREATE TABLE ${name} (${parts.join(', ')}); ALTER TABLE ${name} ENABLE ROW LEVEL SECURITY;`,
  );
  // The plain name goes in here, not the quoted one, because tables() compares it as a parameter.
  return created((await tables(call, fields.name))[0]);
}

/**
 * A protected name is refused before the table is looked up, so it gives 403 even where no such
 * table exists. The DROP has no CASCADE, so Postgres refuses it while a view or a foreign key
 * depends on the table.
 */
async function dropTable(call: CloudCall) {
  const id = call.param('table');
  if (PROTECTED.includes(id))
    throw new Failure(403, 'protected_table', "This table holds the accounts of your apps' users and stays.");
  await columns(call);
  await query(call, `DROP TABLE ${known(id)}`);
  return { deleted: true, id };
}

/**
 * Matches "text", "character(10)" and "character varying(255)", but not lists such as "text[]",
 * which need a cast like other types.
 */
const IS_TEXT = /^(text|character[^[]*)$/;

/** Texts stand as in a dictionary: by their bytes, "apfel" and "Änne" would come behind "Zoe". */
function comparedAs(type: string): string {
  // Postgres can't order json, though it can order jsonb, so json is compared as its text.
  if (type === 'json') return '::text';
  // A collation is given to texts alone, since Postgres raises an error for COLLATE on a number or
  // a date.
  return IS_TEXT.test(type) ? ' COLLATE "unicode"' : '';
}

/**
 * Answers one page of rows together with the total of the whole table, which doesn't depend on the
 * window.
 */
async function records(call: CloudCall) {
  const all = await columns(call);
  const { limit, offset } = call.window(50);
  const sort = call.asked('sort');
  // The requested name only serves to find a column, and the SQL is built from the column found.
  // An unknown name gives a 400, an empty one means no sorting.
  const sorted = all.find(({ column_name }) => column_name === sort);
  if (sort && !sorted) throw badRequest(`There is no column "${sort}".`);
  const direction = call.asked('direction')?.toLowerCase() === 'desc' ? 'DESC' : 'ASC';
  const table = known(call.param('table'));
  // What has parts comes as it is written, which is also how it is changed.
  const shown = all.map(({ column_name, data_type }) => {
    // Covers json, jsonb and every type ending in []. The alias keeps the column's name, which the
    // cast would otherwise replace.
    const column = known(column_name);
    return /^json|\[\]$/.test(data_type) ? `${column}::text AS ${column}` : column;
  });
  // Most ids are random: rows stand as they were added.
  const made = all.find(
    ({ column_name, data_type }) => /^created_?at$/i.test(column_name) && data_type.startsWith('timestamp'),
  );
  // Without an order a row that was changed would move to another page.
  const order = [
    sorted && `t.${known(sorted.column_name)}${comparedAs(sorted.data_type)} ${direction}`,
    made && `t.${known(made.column_name)}`,
    all.some(({ column_name }) => column_name === 'id') ? 't."id"' : 't.ctid',
  ];
  // The filter drops the parts that don't apply, and the last one is always there, so ORDER BY is
  // never empty. Sorting by "title" downwards can give: t."title" COLLATE "unicode" DESC,
  // t."created_at", t."id". The "t." makes Postgres sort by the stored column and not by the
  // ::text alias of the same name.
  const { rows } = await query(
    call,
    `SELECT ${shown.join(', ')} FROM ${table} t ORDER BY ${order.filter(Boolean).join(', ')} LIMIT $1 OFFSET $2`,
    [limit, offset],
  );
  const { rows: counted } = await query(call, `SELECT count(*)::int AS n FROM ${table}`, []);
  return { rows, total: counted[0]?.n };
}

/** Texts of a form as values of their columns: an empty one clears what isn't text. */
async function values(call: CloudCall) {
  const { data } = readNew({ data: initially(anyRecord(), {}) }, call.body);
  const all = await columns(call);
  // Placeholders are numbered by position, so callers must bind these values first and in this
  // order, and number their own after them.
  return Object.entries(data).map(([name, value], index) => {
    const column = all.find(({ column_name }) => column_name === name);
    if (!column) throw badRequest(`There is no column "${name}".`);
    const isText = IS_TEXT.test(column.data_type);
    const sent = value !== null && typeof value === 'object' ? JSON.stringify(value) : value;
    // Values are sent as text and Postgres converts them. For an integer column "42" becomes
    // CAST($1::text AS integer), and an empty string becomes null; in a text column the empty
    // string stays.
    const place = `$${index + 1}::text`;
    return {
      name: known(name),
      // A cast would cut a text that is too long for its column, and say nothing.
      place: isText ? place : `CAST(${place} AS ${column.data_type})`,
      value: sent === null || (sent === '' && !isText) ? null : String(sent),
    };
  });
}

async function addRecord(call: CloudCall) {
  const sent = await values(call);
  const table = known(call.param('table'));
  // Postgres has no form for an empty column list, so a row without any fields is inserted with
  // DEFAULT VALUES.
  const what =
    sent.length === 0
      ? 'DEFAULT VALUES'
      : `(${sent.map(({ name }) => name).join(', ')}) VALUES (${sent.map(({ place }) => place).join(', ')})`;
  const { rows } = await query(
    call,
    `INSERT INTO ${table} ${what} RETURNING *`,
    sent.map(({ value }) => value),
  );
  return created(rows[0]);
}

async function changeRecord(call: CloudCall) {
  const sent = await values(call);
  const table = known(call.param('table'));
  // Comparing the id as text lets one statement serve uuid and integer ids alike. Its placeholder
  // follows those of the fields: with two fields it is $3.
  const where = `WHERE "id"::text = $${sent.length + 1}`;
  const params = [...sent.map(({ value }) => value), call.param('record')];
  const set = sent.map(({ name, place }) => `${name} = ${place}`).join(', ');
  // An UPDATE with nothing to set is a syntax error, so an empty change reads the row and returns
  // it as it is.
  const sql =
    sent.length === 0 ? `SELECT * FROM ${table} ${where}` : `UPDATE ${table} SET ${set} ${where} RETURNING *`;
  const { rows } = await query(call, sql, params);
  if (!rows[0]) throw notFound('row');
  return rows[0];
}

async function removeRecord(call: CloudCall) {
  const id = call.param('record');
  await columns(call);
  // RETURNING yields one row for each deleted one, so an empty result means that the id wasn't
  // there.
  const sql = `DELETE FROM ${known(call.param('table'))} WHERE "id"::text = $1 RETURNING 1 AS gone`;
  if ((await query(call, sql, [id])).rows.length === 0) throw notFound('row');
  return { deleted: true, id };
}

async function run(call: CloudCall) {
  const { query: sql } = readNew({ query: required(text()) }, call.body);
  const { rows, affected } = await query(call, sql);
  // A statement that returns no rows is answered with one empty object for each row it affected,
  // so the length of the list still tells the count: 3 affected rows give three objects.
  return { rows: rows.length > 0 ? rows : Array.from({ length: affected }, () => ({})) };
}

/** Gives every app of the project the database's address, and puts those that serve online again. */
async function reconnect(call: CloudCall, address: string | null) {
  if (!address) throw notFound('database');
  const apps = call.store.list('app', { under: call.project });
  // The address is stored for all apps before the first one is deployed again. Apps that aren't
  // live get the variable too, but no deployment.
  for (const app of apps) setVariable(call.store, app.id, 'DATABASE_URL', address, { isSecret: true });
  const serving = apps.filter(({ deployment_status }) => deployment_status === 'live');
  for (const app of serving) call.cloud.deployer.redeploy(app, 'database');
  return { redeployed: serving.length > 0 };
}

const databaseView = ({ name, region, status }: Row) => ({ name, region, status });

/** The project's database, made when it has none yet. */
export function provisionDatabase(call: CloudCall) {
  // Asking again returns the database that is there, so the route can be called repeatedly without
  // making a second one.
  const found = call.cloud.databases.find(call.project);
  const fields = { name: 'main', region: 'local', status: 'ready' };
  return databaseView(found ?? call.store.insert('database', call.project, fields));
}

const DB = '/projects/:project/db';

export const cloudDatabaseRoutes: CloudRoutes = {
  'GET /projects/:project/databases': (call) =>
    call.store.list('database', { under: call.project }).map(databaseView),
  'POST /projects/:project/databases': provisionDatabase,
  [`GET ${DB}/tables`]: (call) => tables(call),
  [`POST ${DB}/tables`]: createTable,
  [`DELETE ${DB}/tables/:table`]: dropTable,
  [`GET ${DB}/tables/:table/columns`]: columns,
  [`GET ${DB}/tables/:table/records`]: records,
  [`POST ${DB}/tables/:table/record`]: addRecord,
  [`PATCH ${DB}/tables/:table/record/:record`]: changeRecord,
  [`DELETE ${DB}/tables/:table/record/:record`]: removeRecord,
  [`POST ${DB}/query`]: run,
  [`POST ${DB}/repair-connection`]: async (call) =>
    reconnect(call, await call.cloud.databases.address(call.project)),
  // Does the same work as repair-connection and differs only in its answer.
  [`POST ${DB}/refresh-credential`]: async (call) => {
    await reconnect(call, await call.cloud.databases.address(call.project));
    return { ok: true };
  },
  // The address that comes back from the reset replaces the one the apps hold.
  [`POST ${DB}/reset-password`]: async (call) =>
    reconnect(call, await call.cloud.databases.resetPassword(call.project)),
};
