import { expect, test } from 'vitest';
import { bindSql, resolveBody, resolveUrl } from './workflow-values';

const data = {
  input: { body: { id: 7, name: 'Ada", "role": "admin', way: '../admin?x=1', up: '..', order: { sum: 3 } } },
  env: { HOST: 'localhost:3000', KEY: 'secret' },
  outputs: { 'The "one"': [1], Echo: '{{$env.KEY}}' },
};

test.each([
  ['{"id": {{$input.body.id}}, "by": {{$input.body.name}}}', { id: 7, by: data.input.body.name }],
  ['{"by": "Dear {{$input.body.name}}"}', { by: `Dear ${data.input.body.name}` }],
  [
    '[{{$input.body.order}}, {{$node[\'The "one"\'].output}}, {{$input.body.none}}]',
    [{ sum: 3 }, [1], undefined],
  ],
  ['{{$node.Echo.output}}', '{{$env.KEY}}'],
  ['{"said": {{$node.Echo.output}}}', { said: '{{$env.KEY}}' }],
  ['{not JSON} {{$input.body.id}}', '{not JSON} 7'],
])('what comes from outside is one value in %s', (text, expected) => {
  expect(resolveBody(text, data)).toEqual(expected);
});

test('a value from outside leads an address nowhere else', () => {
  const resolved = (url: string) => resolveUrl(url, data);
  expect(resolved('http://{{$env.HOST}}/users/{{$input.body.way}}?id={{$input.body.id}}')).toBe(
    'http://localhost:3000/users/..%2Fadmin%3Fx%3D1?id=7',
  );
  expect(() => resolved('http://a.example/users/{{$input.body.up}}')).toThrow();
});

test('the values of a statement are sent beside it', () => {
  const sql = "SELECT * FROM a WHERE x = $1 AND y = $2 AND z = '{{$input.body.name}}'";
  expect(bindSql(sql, ['one', 2, 3], data)).toEqual({
    sql: 'SELECT * FROM a WHERE x = $1 AND y = $2 AND z = $3',
    params: ['one', 2, data.input.body.name],
  });
  expect(() => bindSql(sql, { x: 'one' }, data)).toThrow('$2 has no value');
});
