import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { buildGatewayConfigContent, describeGatewayDenial } from './gateway-credential';
import {
  drainPendingSettlements,
  enqueuePendingSettlement,
  readPendingSettlements,
} from './pending-settlements';

// Retries come at once.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

/** The cloud's answers by path; `undefined` is a cloud that can't be reached. */
let answers: Record<string, unknown>;
let calls: UpstreamRequest[];
const callsTo = (path: string) => calls.filter((call) => call.path === path);
const owner = (userId: string, organizationId = 'org') => ({
  user: { id: userId },
  organization: { id: organizationId },
});

const home = mkdtempSync(join(tmpdir(), 'brimlet-managed-'));
const file = join(home, '.brimlet', 'pending-settlements.json');
const realHome = process.env.HOME;

/** Runs when a call reaches the cloud. */
let onCall: (request: UpstreamRequest) => void;

beforeEach(() => {
  process.env.HOME = home;
  calls = [];
  onCall = () => {};
  answers = { '/whoami': owner('ada') };
});

afterEach(() => {
  process.env.HOME = realHome;
  rmSync(join(home, '.brimlet'), { recursive: true, force: true });
});

/** A module as in a new process: its state starts anew, and the cloud is ours. */
async function fresh<T>(load: () => Promise<T>): Promise<T> {
  vi.resetModules();
  const { initUpstream } = await import('@/quarn/daemon/cloud/upstream');
  const call = async (request: UpstreamRequest) => {
    calls.push(request);
    onCall(request);
    const data = answers[request.path];
    return data === undefined
      ? { ok: false, status: 502, errorCode: 'not_connected', errorMessage: 'offline' }
      : { ok: true, status: 200, data };
  };
  initUpstream({ call } as UpstreamLike);
  return load();
}

describe('the list of managed models', () => {
  const load = () => fresh(() => import('./gateway-model'));

  it('offers the shipped models of the allowed gateway until the cloud has answered', async () => {
    const list = await load();
    await list.ensureGatewayModelsFresh();
    expect(list.gatewayModels().map(({ value }) => value)).toEqual([
      'openrouter/deepseek/deepseek-v4-flash-0731',
      'openrouter/deepseek/deepseek-v4-pro',
      'openrouter/z-ai/glm-5.2:free',
    ]);
    expect(list.defaultGatewayModel()).toBe('openrouter/deepseek/deepseek-v4-flash-0731');
    expect(list.isGatewayModel('vercel/deepseek/deepseek-v3.2')).toBe(false);
  });

  it('takes what the cloud says, asks once at a time, and keeps it through a failure', async () => {
    const list = await load();
    answers['/agent-gateway/models'] = [
      { value: 'openrouter/a/b', label: 'B', tier: 'smart', provider: 'openrouter' },
      { value: 'openrouter/a/c', label: 'C', provider: 'openrouter' },
    ];
    await Promise.all([list.ensureGatewayModelsFresh(), list.ensureGatewayModelsFresh()]);
    await list.ensureGatewayModelsFresh();
    expect(callsTo('/agent-gateway/models')).toHaveLength(1);
    expect(list.defaultGatewayModel()).toBe('openrouter/a/b');
    expect([list.isGatewayModel('openrouter/a/b'), list.isGatewayModel('openrouter/a/c')]).toEqual([
      true,
      false,
    ]);

    answers['/agent-gateway/models'] = { models: [] };
    await list.refreshGatewayModels();
    answers = {};
    await list.refreshGatewayModels();
    expect(list.defaultGatewayModel()).toBeNull();
  });
});

describe('the lent key', () => {
  const load = () => fresh(() => import('./gateway-credential'));

  it('is granted whole or refused in words', async () => {
    const gateway = await load();
    expect(await gateway.fetchGatewayCredential('m')).toEqual({ ok: false, code: 'not_connected' });
    const key = { ok: true, apiKey: 'sk-or-lent', provider: 'openrouter', unlimited: false };
    answers['/agent-gateway/credential'] = key;
    expect(await gateway.fetchGatewayCredential('m')).toEqual({ ok: false, code: 'not_configured' });
    answers['/agent-gateway/credential'] = { ...key, tier: 'smart' };
    const granted = await gateway.fetchGatewayCredential('m');
    expect(granted).toMatchObject({ ok: true, owner: { userId: 'ada', organizationId: 'org' } });
    const configFor = (model: string) => JSON.parse(buildGatewayConfigContent(granted as never, model));
    const options = { apiKey: 'sk-or-lent' };
    expect(configFor('openrouter/a/b').provider).toEqual({ openrouter: { options } });
    // The owner may have switched it off for other work.
    expect(configFor('openrouter/a/b')).toMatchObject({
      enabled_providers: ['openrouter'],
      disabled_providers: [],
    });
    expect(configFor('openrouter/a/b:free').provider).toEqual({
      openrouter: { options, models: { 'a/b:free': {} } },
    });
    expect(describeGatewayDenial({ code: 'insufficient_credits', message: 'No.' })).toBe('No.');
    expect(describeGatewayDenial({ code: 'other', message: '' })).toMatch(/^Couldn't reach Brimlet/);
  });

  it('lets a turn go on unless the cloud clearly says no', async () => {
    const gateway = await load();
    expect(await gateway.checkpointGatewayTurn('m', 1)).toEqual({ continue: true });
    answers['/agent-gateway/checkpoint'] = { continue: false, message: 'Empty.' };
    expect(await gateway.checkpointGatewayTurn('m', 1)).toEqual({ continue: false, message: 'Empty.' });
  });
});

describe('settlements', () => {
  const load = () => fresh(() => import('./gateway-credential'));
  const ada = { userId: 'ada', organizationId: 'org' };

  it('are written down before the first attempt, and kept after the last', async () => {
    const gateway = await load();
    let before = '';
    onCall = () => {
      before ||= readFileSync(file, 'utf8');
    };
    await gateway.settleGatewayTurn('m', 0.5, 'task', 'turn-1', { modelCalls: 2 }, ada);
    expect(JSON.parse(before)[0]).toMatchObject({ turnId: 'turn-1', attempts: 0, owner: ada });
    expect(await readPendingSettlements()).toMatchObject([{ turnId: 'turn-1', costUsd: 0.5, attempts: 3 }]);
  });

  it('go out once, without what is only ours, and only for a real cost', async () => {
    const gateway = await load();
    answers['/agent-gateway/settle'] = { charged: true };
    for (const cost of [0, -1, Number.NaN]) await gateway.settleGatewayTurn('m', cost, undefined, 'none');
    await gateway.settleGatewayTurn('m', 0.5, 'task', 'turn-2', { modelCalls: 2 }, ada);
    expect(callsTo('/agent-gateway/settle').map(({ body }) => body)).toEqual([
      { model: 'm', costUsd: 0.5, taskId: 'task', turnId: 'turn-2', modelCalls: 2 },
    ]);
    expect(await readPendingSettlements()).toEqual([]);
  });

  it('wait while somebody else is signed in', async () => {
    const gateway = await load();
    answers['/agent-gateway/settle'] = { charged: true };
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 't', owner: ada });
    for (const other of [owner('bob'), owner('ada', 'other-org')]) {
      answers['/whoami'] = other;
      expect(await gateway.flushPendingSettlements()).toEqual({ sent: 0, kept: 1 });
    }
    expect(callsTo('/agent-gateway/settle')).toEqual([]);
    answers['/whoami'] = owner('ada');
    expect(await gateway.flushPendingSettlements()).toEqual({ sent: 1, kept: 0 });
  });

  it('of a turn that goes on wait until its process is gone', async () => {
    const gateway = await load();
    answers['/agent-gateway/settle'] = { charged: true };
    await gateway.noteGatewaySpend('m', 0.5, undefined, 'turn-3', { modelCalls: 1 }, ada);
    expect(await gateway.flushPendingSettlements()).toEqual({ sent: 0, kept: 0 });
    const [entry] = await readPendingSettlements();
    const { pid: ended } = spawnSync(process.execPath, ['--version']);
    // The number of a process that ended may belong to this one now.
    const before = Date.now() - 3_600_000;
    for (const gone of [{ spendingIn: ended }, { spendingIn: process.pid, at: before }]) {
      writeFileSync(file, JSON.stringify([{ ...entry, ...gone }]));
      expect(await gateway.flushPendingSettlements()).toEqual({ sent: 1, kept: 0 });
    }
    expect(callsTo('/agent-gateway/settle')[0]?.body).toEqual({
      model: 'm',
      costUsd: 0.5,
      turnId: 'turn-3',
      modelCalls: 1,
    });
  });

  it('are drained one by one, and one added meanwhile survives', async () => {
    for (const turnId of ['a', 'b', 'c', 'b'])
      await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId });
    const order: string[] = [];
    const send = async ({ turnId }: { turnId: string }) => {
      order.push(turnId);
      if (turnId === 'a') await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'late' });
      if (turnId === 'c') throw new Error('gone');
      return turnId === 'a';
    };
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
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'x' });
    writeFileSync(file, JSON.stringify(many));
    await enqueuePendingSettlement({ model: 'm', costUsd: 1, turnId: 'newest' });
    const kept = await readPendingSettlements();
    expect([kept.length, kept[0]?.turnId, kept.at(-1)?.turnId]).toEqual([500, 't1', 'newest']);
    for (const text of ['not json', '{"a":1}', '[{"model":"m"}]']) {
      writeFileSync(file, text);
      expect(await readPendingSettlements()).toEqual([]);
    }
  });
});
