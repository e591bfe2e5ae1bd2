/*
 * Tries the verification code on small projects written to a temporary folder, so that detecting,
 * running and reading source all meet real files and processes. The first tests detect commands,
 * run them and merge the verdicts. The middle ones hold static checks against source that reads a
 * variable or serves a route, and against source that only looks as if it did. The last ones run a
 * manifest's checks against a local server and read a verdict back out of printed text. One shared
 * folder is renewed before each test, so what `lay` writes in one is gone in the next.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { freePort } from '@/system/loopback';
import { processesOf } from '@/test/processes';
import { detectChecks, mergeVerify, runVerify, summarizeVerify } from './verify';
import { type ManifestVerifySpec, runManifestVerify } from './verify-manifest';
import { pythonRunner } from './verify-python';
import { globToRegExp, runStaticCheck, type StaticCheck } from './verify-static';
import { readVerifyToolResult } from './verify-tool-result';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'verify-'));
  // The start-up files of whoever runs this are none of its business.
  vi.stubEnv('HOME', folder);
});
// Runs after a failed test too, so neither the changed HOME nor the folder outlives it. With
// `force`, a folder that is already gone is no error.
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

type Files = Record<string, string | object>;
/**
 * Writes text as it stands and turns objects into JSON, so a package.json can be given as an
 * object. Files from an earlier call stay unless the same path is written again, which lets a test
 * swap one file and keep the rest. With `below` as 'web', 'package.json' lands in
 * web/package.json.
 */
function lay(files: Files, below = ''): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, below, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  }
}
const scripts = (all: Record<string, string>) => ({ 'package.json': { scripts: all } });
const RUFF = { 'pyproject.toml': '[tool.ruff.lint]' };

// Each row gives a name, the files and the commands expected in order. Without node_modules nobody
// can tell whether a compiler is there, so the second row still gets `npx tsc --noEmit`; in the
// third, node_modules exists without typescript, so only the build is left. In the owner's list,
// 'make' is both name and command, while `{ name: 'half' }` has no command and is dropped. Ruff
// isn't added there, because a declared list replaces whatever would be found.
test.each<[string, Files, string[]]>([
  [
    'every script, the slowest last',
    scripts({ test: 'vitest run', build: 'tsc', lint: 'biome check', typecheck: 'tsc' }),
    ['npm run typecheck', 'npm run lint', 'npm run build', 'npm test --silent'],
  ],
  [
    'a compiler without a script, and no tests where a new package only says so',
    { ...scripts({ test: 'echo "Error: no test specified" && exit 1' }), 'tsconfig.json': '{}' },
    ['npx tsc --noEmit'],
  ],
  [
    'no compiler among installed packages that lack it',
    { ...scripts({ build: 'astro build' }), 'tsconfig.json': '{}', 'node_modules/astro/index.js': '' },
    ['npm run build'],
  ],
  ['both languages of a folder', { ...scripts({ lint: 'x' }), ...RUFF }, ['npm run lint', 'ruff check .']],
  [
    "the owner's own list and nothing else",
    { 'package.json': { scripts: { lint: 'x' }, brimlet: { verify: ['make', { name: 'half' }] } }, ...RUFF },
    ['make'],
  ],
  [
    'the tools a Python project shows, among its own packages',
    {
      'pyproject.toml': '[tool.ruff]\n[tool.mypy]',
      'test_billing.py': '',
      '.venv/bin/python': '',
    },
    ['.venv/bin/ruff check .', '.venv/bin/mypy .', '.venv/bin/pytest -q'],
  ],
  ['nothing for tools that nobody set up', { 'requirements.txt': 'flask' }, []],
])('finds %s', (_name, files, commands) => {
  lay(files);
  // Compares whole lists, so an extra command or another order fails as well.
  expect(detectChecks(folder).map(({ command }) => command)).toEqual(commands);
});

const READS_KEY: StaticCheck = { rule: 'env-read', keys: ['KEY'] };
const SERVES_PING: StaticCheck = { rule: 'route-exists', path: '/ping' };

// The folder has both a uv.lock and a .venv, and the lock file decides: the prefix is `uv run `,
// not a path into .venv. Both languages offer a check called lint, so the Python one becomes
// `python: lint`. The filter works on that final name, which is why asking for it leaves out the
// npm one.
test('runs the lock file’s own tool, and tells checks of two languages apart', () => {
  lay({ 'uv.lock': '', '.venv/bin/python': '', ...scripts({ lint: 'x' }), ...RUFF });
  expect(pythonRunner(folder)).toBe('uv run ');
  expect(detectChecks(folder, ['python: lint'])).toEqual([
    { name: 'python: lint', command: 'uv run ruff check .' },
  ]);
});

test('names the app that fails, keeps the end of what it said, and tells unproven from nothing to prove', async () => {
  // Prints "100000" 4,000 times, which is 24,000 characters and about twice the limit of 12,288.
  // The uncaught throw then makes Node.js print its own lines last, so finding 'Node.js' in the
  // output shows that the end was kept and not the beginning.
  lay(scripts({ build: 'node -e "console.log(1e5.toString().repeat(4000)); throw 1"' }), 'web');
  // Vitest sets NODE_ENV for its own run. An output that ends in `undefined` shows that the value
  // isn't handed on to the project's command.
  lay(scripts({ lint: 'node -p process.env.NODE_ENV' }), 'api');
  // This build would fail if it ran. The expected list has just two rows, so it also proves that
  // node_modules isn't taken for an app.
  lay(scripts({ build: 'exit 1' }), 'node_modules/left');
  const result = await runVerify(folder);
  // The root has no checks of its own, so the apps right below it are run in sorted order, api
  // before web, and each row carries its folder's name.
  expect(result).toMatchObject({
    ok: false,
    ran: true,
    cwd: folder,
    checks: [
      { name: 'api: lint', ok: true, exitCode: 0, output: expect.stringMatching(/undefined$/) },
      { name: 'web: build', ok: false, exitCode: 1, output: expect.stringContaining('Node.js') },
    ],
  });
  expect(result.checks[1]!.output.length).toBeLessThanOrEqual(12_288);
  expect(summarizeVerify(result)).toBe('1/2 checks passed (web: build failed)');

  // What remains is api with an empty package.json: a project without a check, hence unverifiable.
  // Once api is gone too, no project is left and the same call reports that there is nothing to
  // prove. Both are `ok` with `ran` false, so only `unverifiable` and the note tell them apart. A
  // folder that doesn't exist isn't `ok`.
  rmSync(join(folder, 'web'), { recursive: true });
  lay({ 'package.json': {} }, 'api');
  const unproven = await runVerify(folder);
  expect(unproven).toMatchObject({ ok: true, ran: false, unverifiable: true });
  rmSync(join(folder, 'api'), { recursive: true });
  const nothing = await runVerify(folder);
  expect(nothing).toMatchObject({ ok: true, ran: false, unverifiable: false });
  expect(await runVerify(join(folder, 'gone'))).toMatchObject({ ok: false, ran: false });

  // Both sides are `ok` on their own, yet merged they aren't, because a merged verdict needs at
  // least one check that ran.
  expect(mergeVerify(unproven, nothing)).toMatchObject({ ok: false, ran: false, unverifiable: true });
  // Notes of both sides are joined with a space, project first. As soon as one side ran,
  // `unverifiable` is left out altogether rather than set to false.
  const merged = mergeVerify(nothing, { ...result, note: 'One was left out.' });
  expect(merged).toMatchObject({ ok: false, ran: true, note: `${nothing.note} One was left out.` });
  expect(merged).not.toHaveProperty('unverifiable');
});

// `setsid` moves the first sleep into a session of its own, out of reach of a signal to the
// shell's process group. It has to be found by the mark that `runCheck` puts into the environment.
test('a stop ends a check with all it started, and starts no other', async () => {
  lay(scripts({ lint: 'setsid sleep 301 & sleep 301', build: 'touch built' }));
  const stop = new AbortController();
  const result = runVerify(folder, undefined, stop.signal);
  // The stop must come after the sleep has started, or there would be no process whose end could
  // be shown.
  await vi.waitFor(() => expect(processesOf(folder).join()).toContain('sleep 301'));
  stop.abort();
  // A stopped command has no exit code, which becomes -1; 124 is kept for a timeout. The single
  // row shows that build never started, since the signal is looked at before each check.
  expect(await result).toMatchObject({ ok: false, checks: [{ name: 'lint', ok: false, exitCode: -1 }] });
  // Can be asked at once, because `runCheck` waits for the leftovers to end before it returns its
  // row.
  expect(processesOf(folder)).toEqual([]);
});

/**
 * A mixed project in which real uses stand beside lookalikes. MAIL_KEY appears only in a comment,
 * and QUEUE only in a docstring, the README and node_modules. '/orders' and the other site's
 * '/status' are requests, and the route for '/status' is commented out. Folders give routes as
 * well: `(shop)` groups files without being part of the address, so that route is '/cart'.
 */
const CODE: Files = {
  'package.json': { dependencies: { hono: '4' }, devDependencies: { vitest: '4' } },
  'src/index.ts': `const { PORT, SECRET: secret } = process.env;
    connect(process.env.DATABASE_URL); // and process.env.MAIL_KEY
    app.get('/health', (c) => c.text('ok'));
    app.post("/hook", receive);
    await client.get('/orders', {}); fetch('https://other.example/status'); // app.get('/status', x)`,
  'src/users.controller.ts': `@Get('users')`,
  'src/app/(shop)/cart/route.ts': 'export async function GET() {}',
  'api/stock/index.js': `export default (req, res) => { if (req.method === 'GET') res.json({}); }`,
  'api/tax.ts': `export default async (request: Request) => Response.json(await tax(request));`,
  'main.py': `"""Reads os.environ["QUEUE"]."""\nkey = os.environ.get("API_KEY")
@app.route('/menu')
def menu(): ...
@app.route('/pay', methods=['POST'])
def pay(): ...`,
  'README.md': 'Set process.env.QUEUE.',
  'node_modules/x/index.js': 'process.env.QUEUE',
  'agent/instructions.md': 'Be {{TONE}}.',
};
const route = (path: string, method?: string): StaticCheck => ({ rule: 'route-exists', path, method });
/**
 * By default the pattern must not occur; a row that wants it found passes true as the third
 * argument.
 */
const grep = (pattern: string, include?: string, mustMatch = false): StaticCheck => ({
  rule: 'grep',
  pattern,
  include,
  mustMatch,
});

test('believes of an app’s code only what it sees', () => {
  lay(CODE);
  // The method may be written in lower case. '/api/tax' never looks at the method, so it answers
  // POST too, and a Python route without `methods` answers GET.
  const passes: StaticCheck[] = [
    { rule: 'file-exists', path: 'main.py' },
    { rule: 'package-dep', name: 'vitest' },
    { rule: 'env-read', keys: ['PORT', 'SECRET', 'DATABASE_URL', 'API_KEY'] },
    route('/health', 'get'),
    route('/hook', 'POST'),
    route('/users', 'GET'),
    route('/cart'),
    route('/api/stock', 'GET'),
    route('/api/tax', 'POST'),
    route('/menu', 'GET'),
    route('/pay', 'POST'),
    grep('postgres://', '**/*.{ts,js}'),
    grep('TONE', undefined, true),
  ];
  // The check stands beside its result on both sides of the comparison, so a failure shows which
  // row it was.
  for (const check of passes)
    expect([check, runStaticCheck(folder, check)]).toMatchObject([check, { ok: true }]);

  // 'toString' is on every object but is no dependency, and DATABASE isn't read merely because
  // DATABASE_URL is. A search that can't be done also fails, even where the pattern must not
  // occur: a missing file, a glob without matches and an unusable pattern must not count as "not
  // found". The empty pattern is refused since it would match everything.
  const failures: [StaticCheck, string][] = [
    [{ rule: 'file-exists', path: 'nope.json' }, 'nope.json'],
    [{ rule: 'file-exists', path: '../' }, 'missing'],
    [{ rule: 'package-dep', name: 'toString' }, 'toString'],
    [{ rule: 'env-read', keys: ['PORT', 'MAIL_KEY', 'QUEUE', 'DATABASE'] }, 'MAIL_KEY, QUEUE, DATABASE'],
    [route('/hook', 'GET'), 'GET /hook'],
    [route('/pay', 'GET'), 'GET /pay'],
    [route('/menu', 'POST'), 'POST /menu'],
    [route('/api/stock', 'POST'), 'POST /api/stock'],
    [route('/orders'), '/orders'],
    [route('/status'), '/status'],
    [grep('process\\.env', 'src/*.ts'), 'must NOT appear, but does in src/index.ts'],
    [grep('\\{\\{', 'agent/instructions.md'), 'must NOT appear'],
    [grep('x', 'agent/nothing.md'), 'cannot check'],
    [grep('x', '**/*.go'), 'no file to search'],
    [grep('(['), 'invalid pattern'],
    [grep(''), 'invalid pattern'],
    [{ rule: 'invented' } as never, 'unsupported static check'],
  ];
  for (const [check, says] of failures)
    expect([check, runStaticCheck(folder, check)]).toMatchObject([
      check,
      { ok: false, output: expect.stringContaining(says) },
    ]);
  expect(['src/a.ts', 'src/deep/a.ts'].map((path) => globToRegExp('src/*.ts').test(path))).toEqual([
    true,
    false,
  ]);
});

// Each row mentions the variable or the path without reading or serving it. What separates them
// from real uses is often the receiver: `api.get` with options is a request, while the same call
// on something known to be a server is a route.
test.each<[what: string, file: string, code: string, check: StaticCheck]>([
  ['a name in an error text', 'a.ts', `throw new Error('Set process.env.KEY first')`, READS_KEY],
  ['a value that a test sets', 'a.test.ts', `process.env.KEY = 'x'; delete process.env.KEY;`, READS_KEY],
  ['an object of its own', 'a.ts', `const env = { KEY: 1 }; use(env.KEY, env['KEY']);`, READS_KEY],
  ['a process of its own', 'a.ts', `const process = { env: { KEY: 1 } }; use(process.env.KEY);`, READS_KEY],
  ['code inside a string', 'a.ts', `const example = "app.get('/ping', answer)";`, SERVES_PING],
  ['a request', 'a.ts', `await api.get('/ping', { timeout: 5, headers: { a: 1 } });`, SERVES_PING],
  [
    'a client under any name',
    'a.ts',
    `const app = axios.create(); export const ask = (order) => app.post('/ping', order);`,
    SERVES_PING,
  ],
  ['a request with an answer to it', 'a.js', `$.get('/ping', (answer) => show(answer));`, SERVES_PING],
  [
    'a request by what also makes servers',
    'a.js',
    `http.createServer(answer).listen(80); http.get('/ping', (response) => show(response));`,
    SERVES_PING,
  ],
  ['a request in Python', 'a.py', `session.get("/ping", timeout=3)`, SERVES_PING],
  [
    'a page that knows where it is',
    'a.jsx',
    `export default function Menu({ pathname }, ref) { return pathname === '/ping' && <b ref={ref} />; }`,
    SERVES_PING,
  ],
  [
    'a client that asks its owner to sign in',
    'a.js',
    `export default { fetch: ask }; if (location.pathname !== '/ping') location.assign('/ping');`,
    SERVES_PING,
  ],
  ['a faked answer', 'a.test.ts', `fetchMock.get('/ping', () => 200);`, SERVES_PING],
  ['a sentence on a page', 'a.tsx', `const p = <p>Set process.env.KEY to go on.</p>;`, READS_KEY],
  ['settings of its own', 'a.ts', `import env from './settings'; use(env.KEY);`, READS_KEY],
])('%s is neither a setting that is read nor a route', (_, file, code, check) => {
  const folder = mkdtempSync(join(tmpdir(), 'verify-'));
  writeFileSync(join(folder, file), code);
  // The lookalike is judged alone first. Then a real use is put beside it and the same check must
  // pass, which shows that it failed because of the code and not because it can't succeed in such
  // a folder.
  expect(runStaticCheck(folder, check).ok).toBe(false);
  // Keyed by rule, so a row with another rule needs an entry here. Both are awkward on purpose:
  // the variable is read inside a template string, and the route has an options object between
  // path and handler.
  const real = {
    'env-read': `log(\`Key: \${process.env.KEY}\`);`,
    'route-exists': `app.get('/ping', { schema: { a: 1 } }, answer);`,
  };
  writeFileSync(join(folder, 'real.ts'), real[check.rule as keyof typeof real]);
  expect(runStaticCheck(folder, check).ok).toBe(true);
});

// The counterpart to the table above: code that does serve the path or read the variable, in less
// usual forms. `api` counts as a server here because it listens or its `fetch` is handed to one. A
// guard that turns away whatever isn't '/ping' serves '/ping'. The backtick inside a regular
// expression must not open a template string, or the read after it would be lost.
test.each<[file: string, code: string, check: StaticCheck]>([
  ['a.ts', `fastify.get<Reply>('/ping', answer);`, SERVES_PING],
  ['a.ts', `export default (router: Router) => router.route('/ping').get(answer);`, SERVES_PING],
  ['a.ts', `export default new Hono().get('/pong', a).get('/ping', (c) => c.text('ok'));`, SERVES_PING],
  ['a.js', `const api = new Web(); api.get('/ping', answer); api.listen(80);`, SERVES_PING],
  ['a.ts', `const api = new Web(); api.get('/ping', answer); Bun.serve({ fetch: api.fetch });`, SERVES_PING],
  ['a.py', `@router.get("/ping")\nasync def ping(): ...`, SERVES_PING],
  ['a.js', `http.createServer((req, res) => { if (req.url === '/ping') res.end('ok'); });`, SERVES_PING],
  [
    'a.ts',
    `Bun.serve({ fetch(r) { const { pathname } = new URL(r.url); switch (pathname) { case '/ping': return a; } } });`,
    SERVES_PING,
  ],
  [
    'a.ts',
    `export default { async fetch(r) { if (new URL(r.url).pathname === '/ping') return a; } } satisfies Handler;`,
    SERVES_PING,
  ],
  [
    'a.js',
    `function answer(req, res) { if (req.url === '/ping') res.status(200).end(); } export default answer;`,
    SERVES_PING,
  ],
  [
    'a.js',
    `module.exports = (req, res) => {
      if (req.method === 'OPTIONS') return res.end();
      if (req.url !== '/ping') return res.status(404).end();
    };`,
    SERVES_PING,
  ],
  ['a.py', `class A(Base):\n    def do_GET(self):\n        if self.path == "/ping": ...`, SERVES_PING],
  ['a.py', `app.router.add_get("/ping", ping)`, SERVES_PING],
  ['a.ts', 'const odd = /`/; use(process.env.KEY); const t = `a`;', READS_KEY],
  ['a.ts', `export default { fetch: (request, env) => answer(env.KEY) };`, READS_KEY],
  ['a.ts', `import { env } from 'node:process'; use(env['KEY'] ?? (process.env as any).KEY);`, READS_KEY],
  ['a.ts', `app.get('/', (c) => c.text(c.env.KEY));`, READS_KEY],
  ['a.py', `print(f"{os.getenv('KEY')}")`, READS_KEY],
  [
    'a.ts',
    `const Env = z.object({ KEY: z.string() }); export const env = Env.parse(process.env);`,
    READS_KEY,
  ],
  ['a.ts', `createEnv({ server: { KEY: z.string() }, runtimeEnv: process.env });`, READS_KEY],
  ['a.ts', `import { env } from 'hono/adapter'; const { KEY } = env(c);`, READS_KEY],
  ['a.ts', `const need = (name: string) => process.env[name] ?? stop(); connect(need('KEY'));`, READS_KEY],
  ['a.py', `class Settings(BaseSettings):\n    key: str`, READS_KEY],
])('%s: %s holds', (file, code, check) => {
  const folder = mkdtempSync(join(tmpdir(), 'verify-'));
  writeFileSync(join(folder, file), code);
  expect(runStaticCheck(folder, check)).toMatchObject({ ok: true });
});

// The name `site` tells nothing, so the server has to be recognised by the package that its value
// comes from, through a direct call, a default import or an awaited one.
test.each<[code: string]>([
  [`const site = require('express')(); site.get('/ping', answer); module.exports = site;`],
  [`const site = require('fastify')({ logger: true }); site.get('/ping', answer);`],
  [`import make from 'fastify'; export const site = make(); site.get('/ping', answer);`],
  [`const { default: make } = await import('express'); const site = make(); site.get('/ping', answer);`],
  [
    `const site = require('express')(); const http = require('http').Server(site); site.get('/ping', answer);`,
  ],
])('%s has a server, whatever it is called', (code) => {
  lay({ 'a.js': code });
  expect(runStaticCheck(folder, SERVES_PING)).toMatchObject({ ok: true });
});

test('what answers requests where nobody can tell has neither passed nor failed', async () => {
  // Goes through the manifest and not straight to `runStaticCheck`, because `ran` and `note`
  // belong to the whole verdict.
  const check = () => {
    const spec = { id: 'ping', name: '/ping is served', kind: 'static' as const, check: SERVES_PING };
    return runManifestVerify(folder, [spec]);
  };
  // Each of these may well serve '/ping', but the code doesn't settle it. The outcome is `ok`
  // without having run, with a note naming the file to look at.
  for (const code of [
    `const site = require('./framework').create(); site.get('/ping', (ask, say) => say('ok'));`,
    `const answers = { '/ping': ping }; createServer((ask, say) => answers[ask.url](say));`,
    `Bun.serve({ routes: { '/ping': { GET: () => new Response('ok') } } });`,
  ]) {
    lay({ 'a.js': code });
    expect(await check()).toMatchObject({ ok: true, ran: false, note: expect.stringContaining('a.js') });
  }
  // These look much the same but do settle it, so the check runs and fails. Each round overwrites
  // a.js, so only one snippet is there at a time.
  for (const code of [
    // What is waited for was asked.
    `const site = require('./framework').create(); await site.get('/ping', settings);`,
    `const titles = { '/ping': 'Are you there?' };`,
  ]) {
    lay({ 'a.js': code });
    expect(await check()).toMatchObject({ ok: false, ran: true });
  }
});

// A router's own path is only the end of the address. In the second row '/api' from the base path,
// '/orders' from the middle file and '/' from the last make '/api/orders', across three files and
// an import by alias.
test.each<[what: string, path: string, files: Files]>([
  [
    'a router in the same file',
    '/api/ping',
    { 'a.js': `const api = express.Router(); api.get('/ping', answer); app.use('/api', api);` },
  ],
  [
    'one in another, below a third',
    '/api/orders',
    {
      'src/index.ts': `import api from './api.js'; const app = new Hono().basePath('/api'); app.route('/', api);`,
      'src/api.ts': `import { orders } from '@/routes/orders'; const api = new Hono(); api.route('/orders', orders);`,
      'src/routes/orders.ts': `export const orders = new Hono().get('/', answer);`,
    },
  ],
  [
    'one in Python',
    '/api/orders/ping',
    {
      'main.py': `from shop.routes import orders\napp.include_router(orders.router, prefix="/api")`,
      'shop/routes/orders.py': `router = APIRouter(prefix="/orders")\n@router.get("/ping")\ndef ping(): ...`,
    },
  ],
  [
    'a Python list',
    '/api/v1/ping',
    {
      'app.py': `app = Starlette(routes=[Mount("/api", routes=[Mount("/v1", routes=[Route("/ping", ping)])])])`,
    },
  ],
  [
    'a Python class, below another list',
    '/api/shop/orders',
    {
      'site/urls.py': `urlpatterns = [path("admin/", admin.site.urls), path("api/", include(("shop.urls", "shop")))]`,
      'shop/urls.py': `router = DefaultRouter()\nrouter.register(r"orders", views.OrderViewSet)
own = [path("", include(router.urls))]\nurlpatterns = [path("ping/", views.ping), path("shop/", include(own))]`,
    },
  ],
  ['a class', '/api/ping', { 'a.ts': `@Controller('api')\nexport class Api { @Get('ping') ping() {} }` }],
])('the routes of %s are served where that hangs, and nowhere else', (_, path, files) => {
  lay(files);
  const serves = (at: string) => runStaticCheck(folder, route(at, 'GET')).ok;
  // The last part of the address alone: '/api/v1/ping' gives '/ping'. It must not count as served,
  // or the prefix would have been ignored.
  const ownPath = `/${path.split('/').at(-1)}`;
  expect([serves(path), serves(ownPath)]).toEqual([true, false]);
});

// `process.env[name]` never mentions KEY, and the call that does never mentions the environment.
// Only both files together show the read.
test('a variable is read by a function of another file', () => {
  lay({
    'env.ts': 'export function need(name: string) { return process.env[name]!; }',
    'a.ts': `connect(need('KEY'));`,
  });
  expect(runStaticCheck(folder, READS_KEY).ok).toBe(true);
});

test('checks the code before it asks the deployed app, which may not be there yet', async () => {
  // POST gets 204 and everything else 503, so one server lets the webhook probe pass and the plain
  // request fail.
  const server = createServer((request, response) => {
    response.writeHead(request.method === 'POST' ? 204 : 503).end();
  });
  // Port 0 lets the system choose a free one. The address is known only once the server listens,
  // hence the wait.
  await new Promise<void>((done) => server.listen(0, 'localhost', done));
  const deployUrl = `http://localhost:${(server.address() as AddressInfo).port}/`;
  lay({ 'vercel.json': '{}' });
  // The static check is listed last on purpose: the results below have it first, so the order
  // comes from the kind and not from the list.
  const specs: ManifestVerifySpec[] = [
    {
      id: 'up',
      name: 'Answers',
      kind: 'live',
      probe: { probe: 'http', path: '/health', expectStatus: [200, 204] },
    },
    { id: 'hook', name: 'Listens', kind: 'live', probe: { probe: 'webhook-ping', path: '/hook' } },
    {
      id: 'cron',
      name: 'Has a schedule',
      kind: 'static',
      check: { rule: 'file-exists', path: 'vercel.json' },
    },
  ];
  // Without an address the live probes are left out and counted in the note. They don't spoil the
  // verdict, which rests on the static check alone.
  expect(await runManifestVerify(folder, specs)).toMatchObject({
    ok: true,
    ran: true,
    note: "2 live probe(s) skipped — the app isn't deployed yet.",
    checks: [{ id: 'cron', kind: 'static', command: 'static:file-exists' }],
  });
  // The address ends in a slash and the paths begin with one; the expected texts hold just one
  // between them.
  expect((await runManifestVerify(folder, specs, { deployUrl })).checks).toMatchObject([
    { id: 'cron', ok: true },
    { id: 'up', ok: false, output: `expected 200 or 204, got 503 from ${deployUrl}health` },
    { id: 'hook', ok: true, command: `live:webhook-ping ${deployUrl}hook` },
  ]);
  server.close();
  // Nothing listens on a port that was just found free, so the connection is refused. That has to
  // become a failed row with a message, not a thrown error.
  const gone = { only: ['up'], deployUrl: `http://localhost:${await freePort()}` };
  expect(await runManifestVerify(folder, specs, gone)).toMatchObject({
    checks: [{ ok: false, output: expect.stringMatching(/^could not reach .*ECONNREFUSED/) }],
  });
});

test('reads the verdict out of what an agent’s own checks printed, whole or not at all', () => {
  const row = (name: string, ok: boolean, output: string) => ({ name, ok, exitCode: ok ? 0 : 2, output });
  // The blank note, `cwd` and `unverifiable` are all missing from the expected reading. Lint's
  // long output goes too, because it passed; only a failed check keeps what it said.
  const result = {
    ok: false,
    ran: true,
    cwd: '/shop',
    unverifiable: false,
    note: ' ',
    checks: [
      row('lint', true, 'x'.repeat(9_000)),
      row('build', false, `Banner\n${'y'.repeat(4_000)}\nIt broke\n`),
    ],
  };
  // The envelope says `ok: true` because the command worked, while the verdict inside says false.
  // The reading must take the inner one, and find it between lines that aren't JSON.
  const printed = `$ brimlet verify --json\n${JSON.stringify({ ok: true, data: result })}\nexit 1`;
  const reading = readVerifyToolResult(printed);
  expect(reading).toEqual({
    ok: false,
    ran: true,
    checks: [
      { name: 'lint', ok: true, exitCode: 0 },
      { name: 'build', ok: false, exitCode: 2, output: expect.stringMatching(/^…y+\nIt broke$/) },
    ],
  });
  // An ellipsis and the last 1,200 characters. "\nIt broke" takes 9 of them, which leaves 1,191 of
  // the 4,000 y's; the banner and the final line break are gone.
  expect(reading!.checks[1]!.output!.length).toBe(1_201);
  expect(readVerifyToolResult(JSON.stringify(result))).toEqual(reading);
  // Nothing, plain text, JSON of another shape and a verdict cut off after 200 characters all give
  // undefined, so half a verdict is never taken for one.
  const others = [undefined, 'a.ts  b.ts', '{"ok":true,"data":{"id":"t1"}}', `${printed.slice(0, 200)}…`];
  expect(others.map(readVerifyToolResult)).toEqual(others.map(() => undefined));
});
