/*
 * Checks how requests to a service are learned and addressed: operations and examples from an
 * OpenAPI document, the variable that holds a credential, saved calls and the addresses of
 * deployments. The inputs are small literals given straight to the functions. toMatchObject
 * ignores extra properties of an object but not extra items of an array, so the lists it compares
 * are complete.
 */
import { expect, test } from 'vitest';
import { readRequests } from './api-requests';
import { deploymentUrlsFor } from './deployment-environments';
import { envKeyForAuth, operationsFromOpenApi, overviewFromOpenApi } from './openapi-catalog';

const NO_OVERVIEW = { title: null, description: null, tags: [] };

test('a service’s own description becomes what can be asked of it', () => {
  // Holds entries that must vanish beside those that count: the nameless tag, the parameter in an
  // unknown place, the get that is an array and the path without a slash. Upload~1New is the JSON
  // Pointer spelling of Upload/New, so the reference resolves only if ~1 is turned back into a
  // slash.
  const document = {
    tags: [{ name: 'sales' }, { description: 'nameless' }],
    security: [{ Login: [] }],
    paths: {
      '/reports/{id}': {
        parameters: [{ in: 'path', name: 'id', schema: { format: 'uuid' } }, { in: 'elsewhere' }],
        post: {
          operationId: 'create_report',
          security: [{ Key: [] }, { Token: [] }, {}],
          requestBody: {
            content: { 'multipart/form-data': { schema: { $ref: '#/components/schemas/Upload~1New' } } },
          },
          responses: {
            201: {
              description: 'Made',
              content: { x: { schema: { properties: { total: {}, trend: {} } } } },
            },
          },
        },
        get: [],
      },
      '/health': { get: {} },
      health: { get: {} },
    },
    components: {
      schemas: {
        'Upload/New': {
          required: ['file'],
          properties: {
            file: { format: 'binary' },
            photo: { type: 'string', contentMediaType: 'application/octet-stream' },
            pages: { type: 'array', items: { format: 'binary' } },
            about: { contentMediaType: 'application/json', contentSchema: { type: 'object' } },
            limit: { type: 'integer', default: 10 },
            more: { required: ['x'], properties: { x: {} } },
          },
        },
      },
      securitySchemes: {
        Login: { type: 'http', scheme: 'Basic' },
        Key: { type: 'apiKey', in: 'header', name: 'X-Orders-Key', 'x-brimlet-env': 'ORDERS' },
        Token: { type: 'mutualTLS' },
      },
    },
  };
  expect(overviewFromOpenApi(document)).toEqual({
    ...NO_OVERVIEW,
    tags: [{ name: 'sales', description: null }],
  });
  const [create, health, ...others] = operationsFromOpenApi(document);
  // The empty {} among the security choices allows a call without credentials, hence required:
  // false, and the mutualTLS scheme gives no entry. The field more is optional although its own
  // schema requires x: that list speaks of its members, not of itself. photo counts as a file by
  // its media type, pages by its items.
  expect(create).toMatchObject({
    id: 'create_report',
    method: 'POST',
    acceptsFile: true,
    outputFields: ['total', 'trend'],
    parameters: [{ name: 'id', location: 'path', required: true, format: 'uuid' }],
    requestBody: {
      contentType: 'multipart/form-data',
      example: null,
      fields: [
        { name: 'file', file: true, required: true },
        { name: 'photo', file: true, required: false },
        { name: 'pages', file: true },
        { name: 'about', file: false },
        { name: 'limit', example: '10', required: false },
        { name: 'more', type: 'object', required: false },
      ],
    },
    responses: [{ status: '201', description: 'Made' }],
    auth: [{ kind: 'apiKey', location: 'header', name: 'X-Orders-Key', envKey: 'ORDERS', required: false }],
  });
  // It has neither an operationId nor a security of its own: the id is made from method and path,
  // and the Login of the whole document applies.
  expect(health).toMatchObject({ id: 'get:/health', auth: [{ kind: 'basic', name: 'Authorization' }] });
  expect(others).toEqual([]);
  // Input that is no usable document must give empty results rather than an exception.
  for (const nothing of [null, 'x', [], { paths: [] }]) {
    expect([overviewFromOpenApi(nothing), operationsFromOpenApi(nothing)]).toEqual([NO_OVERVIEW, []]);
  }
});

test('what may be left out, or is made of several schemas, is known by what it is', () => {
  const nothing = { type: 'null' };
  const own = { id: { type: 'integer', readOnly: true }, note: { type: ['string', 'null'] } };
  const schema = { allOf: [{ $ref: '#/Base' }, { properties: own }] };
  // One branch takes any string, so the enum beside it is no closed choice: options stays empty,
  // and month may be the example.
  const openList = { anyOf: [{ enum: ['day', 'week'] }, { type: 'string' }] };
  const document = {
    paths: {
      '/a': {
        get: {
          parameters: [
            { in: 'query', name: 'limit', schema: { anyOf: [{ type: 'integer' }, nothing] } },
            { in: 'query', name: 'every', schema: openList, examples: { usual: { value: 'month' } } },
          ],
        },
        post: { requestBody: { content: { 'application/json': { schema } } } },
      },
    },
    Base: {
      example: { count: 1 },
      required: ['count'],
      properties: { count: { type: ['null', 'integer'] }, state: { oneOf: [nothing, { $ref: '#/State' }] } },
    },
    State: { type: 'string', enum: ['open', 'sent'], examples: ['sent'] },
  };
  const [list, create] = operationsFromOpenApi(document);
  expect(list!.parameters).toMatchObject([
    { name: 'limit', type: 'integer', required: false },
    { name: 'every', type: 'string', options: [], example: 'month' },
  ]);
  // count is 0, not the 1 of Base's example, and the read-only id is left out. state takes its
  // example, sent, before the first of its enum; note, with neither, gets an empty string.
  expect(JSON.parse(create!.requestBody!.example!)).toEqual({ count: 0, state: 'sent', note: '' });
  expect(create!.requestBody!.fields).toMatchObject([
    { name: 'count', type: 'integer', required: true },
    { name: 'state', options: ['open', 'sent'], required: false },
    { name: 'note', type: 'string', required: false },
  ]);
});

test('schemas that hold one another give a small example', () => {
  // Each member leads back to S with its 30 members, so three levels written out in full would
  // hold 27,000 entries. The bound holds only if the expansion stops before that.
  const members = Array.from({ length: 30 }, (_, i) => [`m${i}`, { $ref: '#/S' }]);
  const post = { requestBody: { content: { 'application/json': { schema: { $ref: '#/S' } } } } };
  const document = { paths: { '/a': { post } }, S: { properties: Object.fromEntries(members) } };
  expect(operationsFromOpenApi(document)[0]!.requestBody!.example!.length).toBeLessThan(100_000);
  // S is nothing but a reference to itself: there is no schema to find, and following it must
  // still end.
  const loop = { paths: { '/a': { post } }, S: { $ref: '#/S' } };
  expect(operationsFromOpenApi(loop)[0]!.requestBody!.example).toBeNull();
});

/**
 * envKey null means that no variable is declared, so one has to be found by name and scheme. Where
 * it is set, in the READER_KEY row, ORDERS_KEY doesn't take its place.
 */
const KEY = { kind: 'apiKey', name: 'X-Orders-Key', scheme: 'OrdersReaderKey', envKey: null } as const;
const LOGIN = { kind: 'bearer', name: 'Authorization', scheme: 'Login', envKey: null } as const;
// A lone ORDERS_PRIVATE_KEY is accepted, but ORDERS_ADMIN_KEY beside ORDERS_PUBLIC_KEY gives null,
// as nothing decides between them.
test.each([
  [KEY, ['ORDERS_KEY', 'OTHER'], 'ORDERS_KEY'],
  [KEY, ['ORDERS_READER_KEY'], 'ORDERS_READER_KEY'],
  [KEY, ['ORDERS_PRIVATE_KEY', 'DATABASE_URL'], 'ORDERS_PRIVATE_KEY'],
  [KEY, ['ORDERS_ADMIN_KEY', 'ORDERS_PUBLIC_KEY'], null],
  [{ ...KEY, envKey: 'READER_KEY' }, ['ORDERS_KEY'], null],
  [LOGIN, ['LOGIN', 'API_TOKEN'], 'API_TOKEN'],
  [LOGIN, ['LOGIN'], 'LOGIN'],
  [LOGIN, ['AUTH_HEADER_TOKEN'], null],
])('the variable that holds a credential: %j among %j is %s', (auth, defined, key) => {
  expect(envKeyForAuth(auth, defined, ['API_TOKEN'])).toBe(key);
});

test('saved calls stay below the service’s address, and what is left out is said', () => {
  const read = (value: unknown) => readRequests(typeof value === 'string' ? value : JSON.stringify(value));
  // Only Accept may stay: a header name can't contain a space, and the line break in X-A would
  // start a second header.
  const headers = { Host: 'x', 'Bad Name': 'x', 'X-A': 'a\r\nX-B: b', Accept: 'text/csv' };
  // Two of seven survive. The second a repeats an id, and the last four have no usable path; TRACE
  // falls back to GET.
  const entries = [
    { url: 'orders?limit=2', method: ' patch ', headers, body: ' {} ' },
    { id: 'a', path: '/health', method: 'TRACE', note: 'Is it\n up?' },
    { id: 'a', path: '/twice' },
    ...['https://evil.test/x', '//evil.test/x', '', 5].map((path) => ({ path })),
  ];
  const { requests, notes } = read({ requests: entries });
  expect(requests).toEqual([
    {
      id: 'PATCH /orders?limit=2',
      name: 'PATCH /orders?limit=2',
      method: 'PATCH',
      path: '/orders?limit=2',
      headers: { Accept: 'text/csv' },
      body: ' {} ',
      note: null,
    },
    {
      id: 'a',
      name: 'GET /health',
      method: 'GET',
      path: '/health',
      headers: {},
      body: null,
      note: 'Is it up?',
    },
  ]);
  expect(notes).toEqual([]);
  const many = read(Array.from({ length: 28 }, (_, i) => ({ path: `/${i}` })));
  expect([many.requests.length, many.notes[0]]).toEqual([25, expect.stringContaining('first 25 of 28')]);
  expect(read('')).toEqual({ declared: false, requests: [], notes: [] });
  expect(read('{ no').notes[0]).toContain('not valid JSON');
  expect(read([]).notes[0]).toContain('no saved requests in it yet');
  expect(read([{ path: 'ftp:x' }]).notes[0]).toContain('none of them name a path');
});

test('an app counts as live only where something of its own was deployed', () => {
  const previewDeploymentUrl = 'https://a.test';
  const productionUrl = 'https://shop.test';
  // productionUrl alone proves no deployment. A production deployment equal to the preview but for
  // case and final slash doesn't count either; a different one does, and then the result is
  // productionUrl, not the address of that deployment.
  expect(deploymentUrlsFor({ productionUrl })).toEqual({ preview: null, production: null });
  expect(
    deploymentUrlsFor({ previewDeploymentUrl, productionUrl, productionDeploymentUrl: 'https://A.test/' }),
  ).toEqual({ preview: previewDeploymentUrl, production: null });
  expect(deploymentUrlsFor({ productionUrl, productionDeploymentUrl: 'https://b.test' }).production).toBe(
    productionUrl,
  );
});
