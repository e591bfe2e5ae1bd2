import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningCloud, startCloud } from '.';
import type { SendToCloud } from './sender';
import { signUpComputer } from './test-account';

const folder = mkdtempSync(join(tmpdir(), 'brimlet-database-'));
let cloud: RunningCloud;
let ask: SendToCloud;
let db: string;

beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder: folder, testing: true, env: {} });
  const { computer, project } = await signUpComputer(cloud.url, 'ann@example.com');
  ask = computer;
  db = `/quarn/projects/${project}/db`;
});
afterAll(async () => {
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
});

const sql = (query: string) => ask(`POST ${db}/query`, { query });

test('values of every kind come as they are stored, and go back unchanged', async () => {
  const values = {
    'big one': ['bigint', '9007199254740993'],
    price: ['numeric(30,4)', '12345678901234567890.1234'],
    rate: ['float8', 'NaN'],
    done: ['boolean', true],
    at: ['timestamptz', '2026-03-01T08:30:00.123456Z'],
    local: ['timestamp', '2026-03-01T08:30:00.123456'],
    day: ['date', '2026-03-01'],
    data: ['jsonb', '{"n": 12345678901234567890, "none": null}'],
    none: ['jsonb', 'null'],
    tags: ['text[]', '{a,"b, c"}'],
    mood: ['mood', 'so-so'],
    bytes: ['bytea', '\\xdeadbeef'],
    code: ['char(3)', 'abc'],
    note: ['text', 'two\nlines'],
  };
  const columns = Object.entries(values).map(([name, [type]]) => `"${name}" ${type}`);
  await sql(
    `CREATE TYPE mood AS ENUM ('so-so'); CREATE TABLE "all-kinds" (id int PRIMARY KEY, ${columns.join()})`,
  );
  const data = Object.fromEntries(Object.entries(values).map(([name, [, value]]) => [name, value]));
  const table = `${db}/tables/all-kinds`;
  await ask(`POST ${table}/record`, { data: { id: '1', ...data } });
  const read = async () => (await ask(`GET ${table}/records`)).rows;
  expect(await read()).toEqual([{ id: 1, ...data }]);
  await ask(`PATCH ${table}/record/1`, { data });
  expect(await read()).toEqual([{ id: 1, ...data }]);
  expect((await sql('SELECT data, none FROM "all-kinds"')).rows).toEqual([
    { data: data.data, none: data.none },
  ]);
  await expect(ask(`PATCH ${table}/record/1`, { data: { code: 'abcd' } })).rejects.toThrow('too long');
});

test('what tables take up is counted, and an empty database counts nothing', async () => {
  const { project, computer, page } = await signUpComputer(cloud.url, 'bob@example.com');
  const bytes = async () => {
    const { items } = await page(`GET /projects/${project}/infra-usage`);
    return items.find(({ key }: { key: string }) => key === 'database').value;
  };
  await computer(`POST /quarn/projects/${project}/db/query`, { query: 'SELECT 1' });
  expect(await bytes()).toBe(0);
  await computer(`POST /quarn/projects/${project}/db/query`, {
    query: 'CREATE TABLE cups AS SELECT generate_series(1, 5000) AS id',
  });
  expect(await bytes()).toBeGreaterThan(100_000);
});

test('a changed row keeps its place, and only what a statement did itself is counted', async () => {
  await sql('CREATE TABLE cups AS SELECT n AS id, 1 AS size FROM generate_series(1, 5) n');
  await ask(`PATCH ${db}/tables/cups/record/1`, { data: { size: '2' } });
  const ids = async (query: string, table = 'cups') =>
    (await ask(`GET ${db}/tables/${table}/records?${query}`)).rows.map(({ id }: { id: number }) => id);
  expect(await ids('limit=2')).toEqual([1, 2]);
  expect(await ids('limit=2&offset=2&sort=size')).toEqual([4, 5]);
  await sql("CREATE TABLE names AS SELECT * FROM (VALUES (1, 'Zoe'), (2, 'bea'), (3, 'Änne')) t(id, name)");
  expect(await ids('sort=name', 'names')).toEqual([3, 2, 1]);
  await sql(
    "CREATE TABLE made AS SELECT n AS id, now() - n * interval '1 h' AS created_at FROM generate_series(1, 3) n",
  );
  expect(await ids('', 'made')).toEqual([3, 2, 1]);
  const last = 'DELETE FROM cups WHERE id > 3; SELECT * FROM cups WHERE id > 3';
  expect((await sql(last)).rows).toEqual([]);
  await expect(sql('SELECT sise FROM cups')).rejects.toThrow('Perhaps you meant');
});
