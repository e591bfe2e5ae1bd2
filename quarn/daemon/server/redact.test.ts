import { afterEach, expect, test } from 'vitest';
import { cpuTime } from '@/test/cpu-time';
import {
  clearKnownSecrets,
  forgetSecret,
  protectSettings,
  redact,
  redactTexts,
  redactValue,
  registerSecret,
} from './redact.pure';

afterEach(clearKnownSecrets);
const token = 'ab12'.repeat(16);

test('a value the process knows is masked whole, wherever it stands', () => {
  for (const secret of ['ok', 'hunter-two', 'hunter-two-and-more', 'a.b*c(d$&']) registerSecret(secret);
  expect(redact('ok: hunter-two-and-more, hunter-two, a.b*c(d$&')).toBe(
    'ok: [redacted], [redacted], [redacted]',
  );
  forgetSecret('hunter-two');
  expect(redact('hunter-two')).toBe('hunter-two');
});

const a = (length: number) => 'aB3'.repeat(40).slice(0, length);
const jwt = `eyJ${a(20)}.${a(20)}.${a(20)}`;
test.each([
  [`curl -H "Authorization: Bearer ${a(20)}" x`, 'curl -H "Authorization: [redacted]" x'],
  ['authorization: Basic dXNlcjpwYXNz', 'authorization: [redacted]'],
  ['a.ts\0b.ts 🚀 \ud83d', 'a.ts\ufffdb.ts 🚀 \ufffd'],
  ['Proxy-Authorization: Basic dXNlcjpwYXNz', 'Proxy-Authorization: [redacted]'],
  [`x-api-key: brc_${a(16)}`, 'x-api-key: [redacted]'],
  ['tool --token abc --password="a b" --name c', 'tool --token [redacted] --password=[redacted] --name c'],
  [
    "brimlet env set DOOR summer-24; brimlet env set --app a1 --json DOOR 'a b' && brimlet env set it up",
    'brimlet env set DOOR [redacted]; brimlet env set --app a1 --json DOOR [redacted] && brimlet env set it up',
  ],
  ['postgresql://me:p4ss/word@db.host:5432/x', 'postgresql://me:[redacted]@db.host:5432/x'],
  ['redis://:p4ssword@cache', 'redis://:[redacted]@cache'],
  ['https://x.y/z?a=1&sig=abc&b=2', 'https://x.y/z?a=1&sig=[redacted]&b=2'],
  [`export KEY=brm_mgmt_${a(16)}`, 'export KEY=[redacted]'],
  [`the runner brm_run_${a(20)} is up`, 'the runner [redacted] is up'],
  [`sk-ant-api03-${a(30)} sk-${a(24)} sk-proj-${a(10)}_${a(20)}`, '[redacted] [redacted] [redacted]'],
  [
    `sk_live_${a(16)} rk_test_${a(16)} ghp_${a(36)} github_pat_${a(30)}`,
    '[redacted] [redacted] [redacted] [redacted]',
  ],
  [
    `xoxb-${a(12)} AIza${a(35)} AKIA${'A2'.repeat(8)} ASIA${'A2'.repeat(8)}`,
    '[redacted] [redacted] [redacted] [redacted]',
  ],
  [`SG.${a(22)}.${a(40)} npm_${a(36)} ${jwt}`, '[redacted] [redacted] [redacted]'],
  ['STRIPE_SECRET_KEY = "a b" TOKEN=c; NAME=d', 'STRIPE_SECRET_KEY = [redacted] TOKEN=[redacted]; NAME=d'],
  [
    'FTP_PASS=dog12 DB_PWD=cat PWD=/srv PASS_RATE=9',
    'FTP_PASS=[redacted] DB_PWD=[redacted] PWD=/srv PASS_RATE=9',
  ],
  ['-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY-----\nrest', '[redacted]\nrest'],
  [`old ${token}`, 'old [redacted]'],
  // Ordinary text stays.
  [`commit ${'a1'.repeat(20)}`, `commit ${'a1'.repeat(20)}`],
  [`shop@sha256:${token}`, `shop@sha256:${token}`],
  [
    'see http://localhost:5173/@vite/client and class="sk-fading-circle-of-dots"',
    'see http://localhost:5173/@vite/client and class="sk-fading-circle-of-dots"',
  ],
])('%s', (text, masked) => {
  expect(redact(text)).toBe(masked);
});

test('settings are secret but for what nobody keeps so, whatever they are called', () => {
  const secret = {
    WEATHER: 'f3a9c1d27be84',
    SMTP_PASSWORD: 'correct horse',
    HMAC: 'q/8Zk+12==',
    DSN: 'https://u:p9@x.io',
    DOOR: 'summer-24',
    SMTP_PASS: 'summerrain',
  };
  const plain = {
    NODE_ENV: 'production',
    SITE: 'https://shop.example/de',
    PROJECT: '0b5e7c1e-6f0a-4d3c-9a55-1f2e3d4c5b6a',
    FROM: 'orders@cake.example',
    HOST: 'db.internal:5432',
    GREETING: 'Good day to all of you',
    ADDRESS: 'Linden Road 241, 50823 Cologne',
    POSTGRES_PASSWORD: 'postgres',
    APP_NAME: 'shop24-de',
    DATA: '/var/lib/shop2',
    REGION: 'us-east-1',
    MODEL: 'gpt-4o-mini',
    ZONE: 'Europe/Berlin',
  };
  protectSettings(Object.entries({ ...secret, ...plain }).map(([key, value]) => ({ key, value })));
  protectSettings([{ key: 'WORD', value: 'swordfish', isSecret: true }]);
  expect(redactTexts([...Object.values(secret), 'swordfish'])).toEqual(Array(7).fill('[redacted]'));
  expect(redactTexts(plain)).toEqual(plain);
  const place = {
    cwd: '/home/swordfish',
    path: '/notes/swordfish',
    model: 'x/swordfish',
    domain: 'swordfish',
  };
  expect(redactTexts({ ...place, localPath: '/home/swordfish/swordfish.md' })).toEqual({
    ...place,
    localPath: '/home/swordfish/[redacted].md',
  });
});

test('long output that looks like the start of a secret everywhere takes no time', () => {
  const pieces = ['a.', 'a://b:', 'TOKEN', 'A_', '-----BEGIN PRIVATE KEY-----', 'eyJaaaaaaaa.', '--token '];
  const took = cpuTime(() => {
    for (const piece of pieces) redact(piece.repeat(500_000 / piece.length));
  });
  expect(took).toBeLessThan(3_000);
});

test('a record loses secrets by name and by content, and keeps what resumes an agent', () => {
  registerSecret(token);
  const record = {
    metadata: { agentSession: { agent: 'codex', sessionId: 's1' } },
    headers: { authorization: 'x' },
    apiKey: 1,
    notes: [`it was ${token}`, 3, null],
  };
  expect(redactValue(record)).toEqual({
    metadata: { agentSession: { agent: 'codex', sessionId: 's1' } },
    headers: { authorization: '[redacted]' },
    apiKey: '[redacted]',
    notes: ['it was [redacted]', 3, null],
  });
  const nest = (depth: number): unknown => (depth === 0 ? 'text' : { x: nest(depth - 1) });
  expect(JSON.stringify(redactValue(nest(6)))).toContain('text');
  expect(JSON.stringify(redactValue(nest(7)))).toContain('[truncated]');
  expect([redact(7), redact(null), redact('')]).toEqual(['', '', '']);
});
