/*
 * Checks how a filled-in operation becomes a request or a curl command, how a saved call is
 * completed, and how an answer is put into words. The first tests share one operation and one
 * input, which cover each place a parameter can have outside the body and credentials both typed
 * and stored; withBody swaps in an operation that has nothing but a body. No request is sent: the
 * tests compare plain values and strings.
 */
import { expect, test } from 'vitest';
import type { ApiField, ApiOperation } from '@/common/apps/api-calls';
import { callHeadline, callTone, formatBody } from './api-call.pure';
import { callFor, curlFor, type OperationInput, savedCallFor } from './api-request.pure';

const field = (location: ApiField['location'], name: string, file = false): ApiField => ({
  name,
  location,
  required: false,
  description: null,
  type: 'string',
  format: null,
  example: null,
  options: [],
  file,
});
const auth = { description: null, envKey: null, required: true };
const operation: ApiOperation = {
  id: 'x',
  method: 'POST',
  path: '/reports/{id}',
  summary: '',
  description: null,
  tags: [],
  acceptsFile: false,
  responses: [],
  outputFields: [],
  requestBody: null,
  parameters: [
    field('path', 'id'),
    field('query', 'q'),
    field('header', 'x-api-key'),
    field('cookie', 'a'),
    field('cookie', 'b'),
  ],
  auth: [
    { ...auth, scheme: 'Key', kind: 'apiKey', location: 'header', name: 'X-Api-Key' },
    { ...auth, scheme: 'Login', kind: 'bearer', location: 'header', name: 'Authorization' },
    { ...auth, scheme: 'Session', kind: 'apiKey', location: 'cookie', name: 'sid' },
  ],
};
/**
 * The slash in id would start a new path segment if it weren't encoded. 'old' sits in a header
 * that differs from the Key credential's only in case, so the typed secret has to replace it.
 * Login isn't typed but has a variable, which makes it a stored credential.
 */
const input: OperationInput = {
  operation,
  values: { id: 'a/$&', q: "two w'ords", 'x-api-key': 'old', a: '1', b: '2' },
  typed: { Key: 'secret', Session: 's' },
  envKeys: { Login: { envKey: 'API_TOKEN' } },
  json: '',
};

test('a filled-in operation goes out once with everything, and without what only the daemon knows', () => {
  // Login appears only in envCredentials, with no Authorization header, because its value isn't
  // known here. The session credential joins the two cookie parameters in a single Cookie header.
  expect(callFor(input)).toEqual({
    method: 'POST',
    path: '/reports/a%2F%24%26?q=two+w%27ords',
    headers: { 'X-Api-Key': 'secret', Cookie: 'a=1; b=2; sid=s' },
    envCredentials: [
      { scheme: 'Login', kind: 'bearer', location: 'header', name: 'Authorization', envKey: null },
    ],
  });
  // A typed space is still something typed, so the stored Login isn't asked for. The empty id
  // leaves '/reports/'.
  const emptied = callFor({ ...input, values: {}, typed: { ...input.typed, Login: ' ' } });
  expect([emptied.path, emptied.envCredentials]).toEqual(['/reports/', []]);
  // Text that already starts with the word bearer doesn't get it a second time.
  expect(callFor({ ...input, typed: { Login: 'bearer abc' } }).headers?.Authorization).toBe('bearer abc');
});

/**
 * Without parameters and credentials, what comes out depends on the body alone: one file field and
 * one text field.
 */
const withBody = (contentType: string, values: Record<string, string>, json = ''): OperationInput => ({
  ...input,
  values,
  json,
  operation: {
    ...operation,
    path: '/up',
    parameters: [],
    auth: [],
    requestBody: {
      required: true,
      description: null,
      example: null,
      contentType,
      fields: [field('body', 'file', true), field('body', 'note')],
    },
  },
});

test('a copied command can be shown to others, and a shell reads it as it was meant', () => {
  // The slash at the end of the base is dropped, or the address would have two in a row.
  const shared = curlFor(input, 'http://here/', 'share');
  expect(shared).toContain(`curl --request POST 'http://here/reports/a%2F%24%26?q=two+w%27ords' \\\n`);
  expect(shared).toContain("--header 'X-Api-Key: <X-Api-Key>'");
  expect(shared).not.toContain('secret');
  // Typed credentials are written out in a copy, but the stored Login stays a placeholder.
  const copied = curlFor(input, 'http://here', 'copy');
  expect(copied).toContain("'X-Api-Key: secret'");
  expect(copied).toContain("'Authorization: Bearer <token>'");

  // With --form, curl would take a value that starts with @ as the name of a file, hence
  // --form-string for the note. Its quote closes the shell string, is escaped and opens it again.
  const form = withBody('multipart/form-data', { file: '/tmp/a.csv', note: "@it's" });
  expect(curlFor(form, '', 'copy').split(' \\\n').slice(1)).toEqual([
    "  --form 'file=@/tmp/a.csv'",
    "  --form-string 'note=@it'\\''s'",
  ]);
  // A request keeps empty form fields, while curlFor leaves them out.
  expect(callFor(withBody('multipart/form-data', {})).form).toEqual([
    { name: 'file', filePath: '' },
    { name: 'note', value: '' },
  ]);
  // A body of one space is not empty, so it is sent as typed; the command trims first and gets no
  // data.
  expect(callFor(withBody('application/json', {}, ' ')).body).toBe(' ');
  expect(curlFor(withBody('application/json', {}, ' '), '', 'copy')).not.toContain('--data');
  expect(callFor(withBody('application/x-www-form-urlencoded', { note: 'a b' })).body).toBe('file=&note=a+b');
});

test('a kept call says that its body is JSON, unless its team said something else', () => {
  const kept = { id: '', name: '', note: null, method: 'POST', path: '/a', headers: {}, body: '{}' } as const;
  expect(savedCallFor(kept).headers).toEqual({ 'Content-Type': 'application/json' });
  expect(savedCallFor({ ...kept, body: 'a=b' }).headers).toEqual({});
  const headers = { 'content-type': 'text/x' };
  // The lower-case name is recognized, so no second content type is added although '{}' is JSON.
  expect(savedCallFor({ ...kept, headers }).headers).toEqual(headers);
});

test('a kept call has the credentials of the operation it calls', () => {
  const kept = { id: '', name: '', note: null, method: 'POST', headers: {}, body: null } as const;
  const service = { operations: [operation], credentials: input.envKeys };
  const filled = (path: string) => savedCallFor({ ...kept, path }, service).envCredentials;
  // The query is cut off before paths are compared, and {id} takes the 7. Key and Session are
  // missing because only Login has a variable.
  expect(filled('/reports/7?full=1')).toMatchObject([{ scheme: 'Login' }]);
  // The number of segments has to be equal: one too few or one too many matches no operation.
  expect([filled('/reports'), filled('/reports/7/rows')]).toEqual([[], []]);
});

test('an answer in words', () => {
  const answer = (status: number | null, statusText: string | null = null) => ({
    ok: true,
    status,
    statusText,
  });
  // ok is true even for 404 and 503: it tells that an answer came, and the status decides the
  // words.
  expect([200, 302, 401, 404, 503].map((status) => callHeadline(answer(status)))).toEqual([
    'It worked · 200',
    'It said no · 302',
    'It refused the request · 401',
    'Nothing there · 404',
    'The service broke · 503',
  ]);
  expect(callHeadline({ ...answer(null), ok: false })).toBe('The service did not answer.');
  expect([callTone(answer(302)), callTone(null)]).toEqual(['attention', 'idle']);
  expect([formatBody('[not json', 'text/html'), formatBody('{"a":1}')]).toEqual([
    '[not json',
    '{\n  "a": 1\n}',
  ]);
  // Ids of other services are often longer than what a number can hold.
  const exact = '{\n  "id": 1234567890123456789,\n  "price": -1.50,\n  "note": "\\"7\\" of 8"\n}';
  // Parsing and printing again would round the long id and turn -1.50 into -1.5, so the digits
  // must come through as they were written.
  expect(formatBody(exact.replaceAll('\n', ''))).toBe(exact);
});
