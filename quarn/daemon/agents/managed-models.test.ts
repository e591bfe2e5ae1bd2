/*
 * Follows the managed models from the list on offer through the lent key to the settlement of a
 * turn, with a table of answers by path in place of the cloud. A test fills `answers`, runs the
 * real functions, and then checks what they return, which requests stand in `calls`, and what is
 * left in the queue file under a temporary home.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { answeringCloud } from '@/test/answering-cloud';
import {
  buildGatewayConfigContent,
  checkpointGatewayTurn,
  describeGatewayDenial,
  fetchGatewayCredential,
  flushPendingSettlements,
  noteGatewaySpend,
  settleGatewayTurn,
} from './gateway-credential';
import { defaultGatewayModel, gatewayModels, isGatewayModel } from './gateway-model';
import {
  drainPendingSettlements,
  enqueuePendingSettlement,
  readPendingSettlements,
} from './pending-settlements';

// Retries come at once.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

/** The cloud's answers by path; `undefined` is a cloud that can't be reached. */
let answers: Record<string, unknown>;
/**
 * Requests in the order they came, those that got no answer included.
 */
let calls: UpstreamRequest[];
const callsTo = (path: string) => calls.filter((call) => call.path === path);
const owner = (userId: string, organizationId = 'org') => ({
  user: { id: userId },
  organization: { id: organizationId },
});

const home = mkdtempSync(join(tmpdir(), 'brimlet-managed-'));
/**
 * Some tests read or write this file directly, to see the queue in the middle of a call or to set
 * up a state its functions wouldn't produce.
 */
const file = join(home, '.brimlet', 'pending-settlements.json');
const realHome = process.env.HOME;

/** Runs when a call reaches the cloud. */
let onCall: (request: UpstreamRequest) => void;
let cloud: UpstreamLike;

beforeEach(() => {
  // The modules are already loaded here, so the queue must look up its home when it is used for
  // `file` to be the one it writes.
  process.env.HOME = home;
  calls = [];
  onCall = () => {};
  // Only the sign-in answers at first; a path without an entry counts as offline.
  answers = { '/whoami': owner('ada') };
  cloud = answeringCloud((request) => {
    calls.push(request);
    // Runs before the answer is looked up, so a hook sees the disk as it was when the request went
    // out, even for one that fails.
    onCall(request);
    const data = answers[request.path];
    return data === undefined
      ? { ok: false, status: 502, errorCode: 'not_connected', errorMessage: 'offline' }
      : { ok: true, status: 200, data };
  });
});

afterEach(() => {
  process.env.HOME = realHome;
  // Takes back the clock that the cache test moves forward.
  vi.useRealTimers();
  rmSync(join(home, '.brimlet'), { recursive: true, force: true });
});

describe('the list of managed models', () => {
  it('offers the shipped models of the allowed gateway until the cloud has answered', async () => {
    const offered = await gatewayModels(cloud);
    expect(offered.map(({ value }) => value)).toEqual([
      'openrouter/deepseek/deepseek-v4-flash-0731',
      'openrouter/deepseek/deepseek-v4-pro',
      'openrouter/z-ai/glm-5.2:free',
    ]);
    // The first row of tier `standard`, which here is also the first row of all.
    expect(defaultGatewayModel(offered)).toBe('openrouter/deepseek/deepseek-v4-flash-0731');
    // This row ships with the app, but the filter by gateway has removed it, so no tier is found
    // for it.
    expect(isGatewayModel(offered, 'vercel/deepseek/deepseek-v3.2')).toBe(false);
  });

  it('takes what the cloud says, asks once at a time, and keeps it through a failure', async () => {
    answers['/agent-gateway/models'] = [
      { value: 'openrouter/a/b', label: 'B', tier: 'smart', provider: 'openrouter' },
      { value: 'openrouter/a/c', label: 'C', provider: 'openrouter' },
    ];
    // Two calls overlap and a third follows within the five minutes: one request has to serve all
    // three.
    const [offered] = await Promise.all([gatewayModels(cloud), gatewayModels(cloud)]);
    await gatewayModels(cloud);
    expect(callsTo('/agent-gateway/models')).toHaveLength(1);
    // No row is `standard`, so the choice falls back to the first. The second row has no tier: it
    // is listed, but no turn may run on it.
    expect(defaultGatewayModel(offered)).toBe('openrouter/a/b');
    expect(['openrouter/a/b', 'openrouter/a/c'].map((model) => isGatewayModel(offered, model))).toEqual([
      true,
      false,
    ]);

    // First an empty list in the wrapped shape, then no answer. The empty list replaces the two
    // rows and outlasts the failure; the shipped models must not come back.
    for (const answer of [{ models: [] }, undefined]) {
      // Six minutes exceed the five that a list is kept, so each round asks again: one request
      // before and two here make three.
      vi.setSystemTime(Date.now() + 6 * 60_000);
      answers['/agent-gateway/models'] = answer;
      expect(await gatewayModels(cloud)).toEqual([]);
    }
    expect([callsTo('/agent-gateway/models').length, defaultGatewayModel([])]).toEqual([3, undefined]);
  });
});

describe('the lent key', () => {
  it('is granted whole or refused in words', async () => {
    expect(await fetchGatewayCredential(cloud, 'm')).toEqual({ ok: false, code: 'not_connected' });
    const key = { ok: true, apiKey: 'sk-or-lent', provider: 'openrouter', unlimited: false };
    answers['/agent-gateway/credential'] = key;
    // Without a tier the grant is incomplete and is refused as a whole. The answer has no `code`,
    // so the default one stands in.
    expect(await fetchGatewayCredential(cloud, 'm')).toEqual({ ok: false, code: 'not_configured' });
    answers['/agent-gateway/credential'] = { ...key, tier: 'smart' };
    const granted = await fetchGatewayCredential(cloud, 'm');
    // The owner isn't part of the grant: it comes from the `/whoami` request made alongside.
    expect(granted).toMatchObject({ ok: true, owner: { userId: 'ada', organizationId: 'org' } });
    const configFor = (model: string) => JSON.parse(buildGatewayConfigContent(granted as never, model));
    const options = { apiKey: 'sk-or-lent' };
    // For a paid model `models` is undefined, and JSON drops the key.
    expect(configFor('openrouter/a/b').provider).toEqual({ openrouter: { options } });
    // The owner may have switched it off for other work.
    expect(configFor('openrouter/a/b')).toMatchObject({
      enabled_providers: ['openrouter'],
      disabled_providers: [],
    });
    // The provider and its slash, 11 characters, are cut off, which leaves `a/b:free`.
    expect(configFor('openrouter/a/b:free').provider).toEqual({
      openrouter: { options, models: { 'a/b:free': {} } },
    });
    expect(describeGatewayDenial({ code: 'insufficient_credits', message: 'No.' })).toBe('No.');
    // An empty message counts as none, and an unknown code gets the general sentence.
    expect(describeGatewayDenial({ code: 'other', message: '' })).toMatch(/^Couldn't reach Brimlet/);
  });

  it('lets a turn go on unless the cloud clearly says no', async () => {
    // The path has no answer yet, and silence isn't a no.
    expect(await checkpointGatewayTurn(cloud, 'm', 1)).toEqual({ continue: true });
    answers['/agent-gateway/checkpoint'] = { continue: false, message: 'Empty.' };
    expect(await checkpointGatewayTurn(cloud, 'm', 1)).toEqual({ continue: false, message: 'Empty.' });
  });
});

describe('settlements', () => {
  const ada = { userId: 'ada', organizationId: 'org' };
  const spent = { model: 'm', costUsd: 0.5, taskId: 'task', turnId: 'turn', modelCalls: 2 };
  const charge = { ...spent, owner: ada };

  it('are written down before the first attempt, and kept after the last', async () => {
    let before = '';
    // The charge has an owner, so the first request is `/whoami`. `||=` keeps the file as it was
    // then, before anything could be charged.
    onCall = () => {
      before ||= readFileSync(file, 'utf8');
    };
    await settleGatewayTurn(cloud, charge);
    expect(JSON.parse(before)[0]).toMatchObject({ turnId: 'turn', attempts: 0, owner: ada });
    // The delays 0, 2,000 and 8,000 give three attempts, and the count is saved only after the
    // last. The same turn still has one entry.
    expect(await readPendingSettlements()).toMatchObject([{ turnId: 'turn', costUsd: 0.5, attempts: 3 }]);
  });

  it('go out once, without what is only ours, and only for a real cost', async () => {
    answers['/agent-gateway/settle'] = { charged: true };
    // Zero and -1 aren't above zero and NaN isn't finite, so these return before they touch the
    // queue or the cloud.
    for (const costUsd of [0, -1, Number.NaN]) await settleGatewayTurn(cloud, { ...charge, costUsd });
    await settleGatewayTurn(cloud, charge);
    expect(callsTo('/agent-gateway/settle').map(({ body }) => body)).toEqual([spent]);
    expect(await readPendingSettlements()).toEqual([]);
  });

  it('wait while somebody else is signed in', async () => {
    answers['/agent-gateway/settle'] = { charged: true };
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 't', owner: ada });
    // Another user, then the same user in another organization: both ids must match, or the wrong
    // credit would pay.
    for (const other of [owner('bob'), owner('ada', 'other-org')]) {
      answers['/whoami'] = other;
      expect(await flushPendingSettlements(cloud)).toEqual({ sent: 0, kept: 1 });
    }
    expect(callsTo('/agent-gateway/settle')).toEqual([]);
    answers['/whoami'] = owner('ada');
    expect(await flushPendingSettlements(cloud)).toEqual({ sent: 1, kept: 0 });
  });

  it('of a turn that goes on wait until its process is gone', async () => {
    answers['/agent-gateway/settle'] = { charged: true };
    await noteGatewaySpend(charge);
    // The entry bears the number of this running process, so it is passed over and counts neither
    // as sent nor as kept.
    expect(await flushPendingSettlements(cloud)).toEqual({ sent: 0, kept: 0 });
    const [entry] = await readPendingSettlements();
    // `spawnSync` returns only when the child has ended, which gives the number of a process that
    // is gone.
    const { pid: ended } = spawnSync(process.execPath, ['--version']);
    // The number of a process that ended may belong to this one now.
    const before = Date.now() - 3_600_000;
    for (const gone of [{ spendingIn: ended }, { spendingIn: process.pid, at: before }]) {
      // Written by hand, since `noteGatewaySpend` would put in this process and the present time.
      writeFileSync(file, JSON.stringify([{ ...entry, ...gone }]));
      expect(await flushPendingSettlements(cloud)).toEqual({ sent: 1, kept: 0 });
    }
    expect(callsTo('/agent-gateway/settle')[0]?.body).toEqual(spent);
  });

  it('are drained one by one, and one added meanwhile survives', async () => {
    // The second `b` replaces the first and moves to the end, which makes the order a, c, b.
    for (const turnId of ['a', 'b', 'c', 'b'])
      await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId });
    const order: string[] = [];
    const send = async ({ turnId }: { turnId: string }) => {
      order.push(turnId);
      if (turnId === 'a') await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'late' });
      // A throw has to count as a failed attempt and not end the round: `b` still gets its turn
      // after `c`.
      if (turnId === 'c') throw new Error('gone');
      return turnId === 'a';
    };
    // Two drains at once must share one round, or a turn could be charged twice. Both report the
    // same: `a` sent, `c` and `b` kept. `late` came after the start, so it is neither tried nor
    // counted.
    const both = await Promise.all([drainPendingSettlements(send), drainPendingSettlements(send)]);
    expect(both).toEqual([
      { sent: 1, kept: 2 },
      { sent: 1, kept: 2 },
    ]);
    expect(order).toEqual(['a', 'c', 'b']);
    const left = await readPendingSettlements();
    expect(left.map(({ turnId, attempts }) => [turnId, attempts])).toEqual([
      ['c', 1],
      ['b', 1],
      ['late', 0],
    ]);
  });

  it('keep the newest 500, and read a damaged file as empty', async () => {
    const many = Array.from({ length: 500 }, (_, i) => ({
      model: 'm',
      costUsd: 1,
      turnId: `t${i}`,
      at: 0,
      attempts: 0,
    }));
    // Creates the folder, which the cleanup after each test removes; the next line replaces the
    // content.
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'x' });
    writeFileSync(file, JSON.stringify(many));
    // The 501st entry pushes out the oldest, `t0`.
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'newest' });
    const kept = await readPendingSettlements();
    expect([kept.length, kept[0]?.turnId, kept.at(-1)?.turnId]).toEqual([500, 't1', 'newest']);
    // No JSON, JSON that isn't a list, and a list whose entry lacks required fields.
    for (const text of ['not json', '{"a":1}', '[{"model":"m"}]']) {
      writeFileSync(file, text);
      expect(await readPendingSettlements()).toEqual([]);
    }
  });
});
