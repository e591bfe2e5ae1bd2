/*
 * Checks how values of a running workflow get into JSON bodies, addresses and SQL statements, and
 * how comparisons read their two sides. The tests share one data object and spread it with another
 * input where they need one, so none changes what the next sees. Several values carry quotes,
 * slashes or braces, to show that each stays one value where it is put.
 */
import { expect, test } from 'vitest';
import { bindSql, holds, resolveBody, resolveUrl } from './workflow-values';

/**
 * Pasted in as it is, this name would close its string and add a role to the JSON. The output of
 * Echo looks like a reference, so a second round of resolving would put KEY in its place.
 */
const data = {
  input: { body: { id: 7, name: 'Ada", "role": "admin', order: { sum: 3 } } },
  env: { HOST: 'localhost:3000', KEY: 'secret' },
  outputs: { 'The "one"': [1], Echo: '{{$env.KEY}}' },
};

/** An id that no number here holds is read as its digits. */
const LONG = ['-12345678901234567890', 1.5, 'a 12345678901234567890'];

// A bare reference keeps its type, so id comes back as the number 7; inside a longer text it
// becomes words. The last text starts like JSON but doesn't parse, so it is filled in as plain
// text.
test.each([
  ['{"id": {{$input.body.id}}, "by": {{$input.body.name}}}', { id: 7, by: data.input.body.name }],
  ['{"by": "Dear {{$input.body.name}}"}', { by: `Dear ${data.input.body.name}` }],
  [
    '[{{$input.body.order}}, {{$node[\'The "one"\'].output}}, {{$input.body.none}}]',
    [{ sum: 3 }, [1], undefined],
  ],
  ['{"ids": [-12345678901234567890, 1.5, "a 12345678901234567890"]}', { ids: LONG }],
  ['{{$node.Echo.output}}', '{{$env.KEY}}'],
  ['{"said": {{$node.Echo.output}}}', { said: '{{$env.KEY}}' }],
  ['{not JSON} {{$input.body.id}}', '{not JSON} 7'],
])('what comes from outside is one value in %s', (text, expected) => {
  expect(resolveBody(text, data)).toEqual(expected);
});

test('a value from outside leads an address nowhere else', () => {
  const resolved = (url: string, value: string) =>
    resolveUrl(url.replace('*', '{{$input.value}}'), { ...data, input: { value } });
  expect(resolved('http://{{$env.HOST}}/users/*?x=1', '../a?b')).toBe(
    'http://localhost:3000/users/..%2Fa%3Fb?x=1',
  );
  expect(resolved('*', 'http://b.example/next?page=2')).toBe('http://b.example/next?page=2');
  expect(resolved('http://*/x', 'b.example:80')).toBe('http://b.example:80/x');
  expect(resolved('http://a.example*', '/x?y=1')).toBe('http://a.example/x?y=1');
  // resolveUrl itself refuses the first two. The others come back encoded, as in 80%40b.example,
  // which is no port, so it takes new URL to throw.
  for (const [url, value] of [
    ['http://a.example/users/*', '..'],
    ['http://a.example*', '.b.example'],
    ['http://a.example:*/x', '80@b.example'],
    ['http://*.a.example/x', 'b.example/'],
  ] as const)
    expect(() => new URL(resolved(url, value))).toThrow();
});

test('the values of a statement are sent beside it', () => {
  const sql = "SELECT * FROM a WHERE x = $1 AND y = $2 AND z = '{{$input.body.name}}'";
  // Two entries are used because $2 is the highest number written, so the 3 is left out and the
  // reference becomes $3.
  expect(bindSql(sql, ['one', 2, 3], data)).toEqual({
    sql: 'SELECT * FROM a WHERE x = $1 AND y = $2 AND z = $3',
    params: ['one', 2, data.input.body.name],
  });
  expect(() => bindSql(sql, { x: 'one' }, data)).toThrow('$2 has no value');
  const search =
    "-- Ada's\nSELECT 'it''s' WHERE x LIKE '%{{$input.body.id}}''s%' AND y = {{$node['The \"one\"'].output}}";
  expect(bindSql(search, null, data)).toEqual({
    sql: "-- Ada's\nSELECT 'it''s' WHERE x LIKE $1 AND y = $2",
    params: ["%7's%", [1]],
  });
  // Inside quotes $5 is plain text and asks for no entry of a list.
  const kept = `/* Ada's */ INSERT INTO "Ada's" VALUES ('{"by": "{{$input.body.name}}"}', '{{$input.body.id}}', '$5')`;
  expect(bindSql(kept, null, data)).toEqual({
    sql: `/* Ada's */ INSERT INTO "Ada's" VALUES ($1, $2, '$5')`,
    params: [JSON.stringify({ by: data.input.body.name }), 7],
  });
  // A type word can stand before a quoted text but not before a placeholder, hence the cast.
  expect(bindSql("SELECT now() + INTERVAL '{{$input.body.id}} days'", null, data)).toEqual({
    sql: 'SELECT now() + CAST($1 AS INTERVAL)',
    params: ['7 days'],
  });
});

test.each([
  [1249.9, 'greaterThan', '1.000,00', true],
  ['1.249,90', 'greaterThan', '1249.5', true],
  ['1.125', 'lessThan', '2', true],
  [3, 'lessThan', 3.125, true],
  [3, 'lessThan', '{{$input.body.id}}', true],
  [undefined, 'greaterThan', '', false],
])('%s %s %s is %s', (sum, operator, value, expected) => {
  expect(holds({ field: 'sum', operator, value }, { sum }, data)).toBe(expected);
});

// A bare name is looked for in what reached the node, then in the workflow's input, then in the
// body and last in the query of both.
test('a field may be named as the app shows it, or by its name alone', () => {
  for (const field of ['id', 'body.id', '$input.body.id', '{{$input.body.id}}'])
    expect(holds({ field, operator: 'equals', value: '7' }, data.input, data)).toBe(true);
  // A call without a body has its fields in the address.
  const call = { body: {}, query: { room: 'Bath' } };
  expect(holds({ field: 'room', operator: 'equals', value: 'Bath' }, call, { ...data, input: call })).toBe(
    true,
  );
  // What the step before put out counts first, also when that is nothing.
  for (const id of [null, undefined])
    expect(holds({ field: 'id', operator: 'isEmpty' }, { id }, data)).toBe(true);
});

test('a column is found in the rows of a database', () => {
  const input = { body: { email: 'ada@example.org', sum: 500 }, query: {} };
  const held = (incoming: unknown, field: string, operator: string, value?: string) =>
    holds({ field, operator, value }, incoming, { ...data, input });
  expect(held([{ late: '3' }], 'late', 'greaterThan', '0')).toBe(true);
  expect(held([{ late: '0' }], 'late', 'greaterThan', '0')).toBe(false);
  const rows = [
    { email: 'a', days: 2 },
    { email: 'b', days: 9 },
  ];
  expect(held(rows, 'email', 'isNotEmpty')).toBe(true);
  expect(held(rows, 'length', 'equals', '2')).toBe(true);
  expect(() => held(rows, 'days', 'greaterThan', '5')).toThrow('is true for some of the 2 rows');
  // What started the workflow is there, whatever was found since; but nobody was found by this address.
  for (const found of [rows, []]) expect(held(found, 'sum', 'greaterThan', '100')).toBe(true);
  // The search found nobody, so only the exact path into the input counts: email is missing at its
  // top, while body.email is there.
  expect(held([], 'email', 'isEmpty')).toBe(true);
  expect(held([], 'body.email', 'isNotEmpty')).toBe(true);
  const outputs = { Count: [{ late: 3 }] };
  expect(resolveBody('{{$node.Count.output.late}} are late', { ...data, outputs })).toBe('3 are late');
});

test('a limit that is no number, or one of two, ends the run instead of leading it the wrong way', () => {
  const held = (value: string, input: unknown) => () =>
    holds({ field: 'sum', operator: 'lessThan', value }, { sum: 5 }, { ...data, input });
  // A typed limit is refused when it can be read in two ways, though Number would take 1.000 for
  // 1. One from a reference is judged by what it resolves to.
  for (const value of ['1.000', '3.2.2027', 'hundert'])
    expect(held(value, {})).toThrow(`"${value}" is no number.`);
  expect(held('{{$input.day}}', { day: '2027-02-03' })).toThrow('"2027-02-03" is no number.');
});
