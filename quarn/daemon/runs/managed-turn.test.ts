/*
 * Runs whole turns on a managed model against a scripted opencode and a cloud that answers from a
 * table. Before each test the home folder, the agents, the recorded calls and the answers are made
 * anew; a test then changes answers or the script and calls turn(). It judges by how the turn
 * ended, the messages the owner got, and the requests the cloud received. Charges are waited for,
 * as the end of a turn doesn't prove that its charge has arrived.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { resetOpencodeBinCache } from '@/quarn/daemon/agents/opencode-bin';
import type { UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { type FakeAgents, fakeAgents, hang } from '@/test/fake-agents';
import { processesOf } from '@/test/processes';
import { runStructuredTurn, stopStructuredTurn } from './structured-turn';
import type { RunTurnOpts } from './turn-options';

const MODEL = 'openrouter/deepseek/deepseek-v4-pro';
let home: string;
let agents: FakeAgents;
let daemon: DaemonParts;
let calls: UpstreamRequest[];
/**
 * Looked up by path at each request, so a test can still change an entry after the cloud has been
 * built.
 */
let answers: Record<string, unknown>;

beforeEach(() => {
  // Serves as HOME and as the folder the turn works in, which also lets a test look for processes
  // left behind there.
  home = mkdtempSync(join(tmpdir(), 'brimlet-managed-'));
  vi.stubEnv('HOME', home);
  agents = fakeAgents();
  vi.stubEnv('BRIMLET_OPENCODE', join(agents.bin, 'opencode'));
  resetOpencodeBinCache();
  calls = [];
  const granted = { ok: true, apiKey: 'lent-key-123456', provider: 'openrouter', tier: 'smart' };
  answers = {
    '/agent-gateway/models': [{ value: MODEL, label: 'M', tier: 'smart', provider: 'openrouter' }],
    '/agent-gateway/credential': granted,
  };
  const cloud = answeringCloud((request) => {
    calls.push(request);
    // A path without an entry succeeds with a bare row, so a test names only the answers that
    // matter to it.
    return { ok: true, status: 200, data: answers[request.path] ?? { id: 'row' } };
  });
  daemon = partsWith(cloud);
});
afterEach(() => {
  agents.remove();
  resetOpencodeBinCache();
  vi.unstubAllEnvs();
});

/**
 * What a test passes in comes last and replaces the defaults, the sink included.
 */
async function turn(opts: object = {}) {
  const texts: string[] = [];
  const options: RunTurnOpts = {
    taskId: 't',
    prompt: 'Work',
    cwd: home,
    agentType: 'brimlet_code',
    model: MODEL,
    sink: {
      createMessage: async ({ content }) => void texts.push(content),
      createStep: async () => 's',
      patchStep: async () => {},
      createArtifact: async () => {},
      setSession: async () => {},
    },
    ...opts,
  };
  const end = await runStructuredTurn(daemon, options, {});
  // Filters anew at each call, so it can be polled. It sees the requests of all turns in the same
  // test, not just those of its own.
  const sent = (path: string) => calls.filter((call) => call.path === `/agent-gateway/${path}`);
  return { end, texts, sent };
}

/**
 * One round of the agent. Two of them add up to 20 input tokens and two model calls.
 */
const spent = (cost: number) => ({
  type: 'step_finish',
  sessionID: '{{session}}',
  part: { reason: 'tool-calls', cost, tokens: { input: 10, output: 5 } },
});

it('lends the key to the agent alone and charges the whole turn once', async () => {
  const word = { type: 'text', sessionID: '{{session}}', part: { text: 'Half.' } };
  agents.script('opencode', [word, spent(0.25), spent(0.5)]);
  const { end, texts, sent } = await turn();
  expect([end?.outcome, texts]).toEqual(['completed', ['Half.']]);
  const [call] = agents.calls('opencode').filter(({ input }) => input !== '');
  expect(call?.env.OPENCODE_CONFIG_CONTENT).toContain('lent-key-123456');
  expect(call?.env.OPENCODE_CONFIG_CONTENT).toContain('continue_loop_on_deny');
  // The key is handed over in the environment of the agent's process; the daemon's own must stay
  // without it.
  expect(process.env.OPENCODE_CONFIG_CONTENT).toBeUndefined();
  await vi.waitFor(() => expect(sent('settle')).toHaveLength(1));
  expect(sent('settle')[0]?.body).toMatchObject({
    model: MODEL,
    costUsd: 0.75,
    taskId: 't',
    modelCalls: 2,
    inputTokens: 20,
    finishReason: 'stop',
  });
  expect(JSON.stringify(calls.filter(({ path }) => path === '/job-runs'))).not.toContain('lent-key');
});

it('stops, says so once and charges what was spent when the credit is used up', async () => {
  answers['/agent-gateway/checkpoint'] = { continue: false, message: 'No credits left.' };
  // At once: the agent is ended as soon as the first answer is there.
  const both = [spent(0.25), spent(0.5)].map((line) => JSON.stringify(line)).join('\n');
  // The second round comes in while the cloud is still being asked about the first 0.25. It starts
  // no check of its own but is added, so 0.75 is charged. The agent then hangs, so only being
  // ended can finish it.
  agents.script('opencode', [both, hang()]);
  // A backup is named to show that used-up credit doesn't pass the work on to another agent.
  const { end, texts, sent } = await turn({ backupAgentType: 'claude_code' });
  expect(end?.outcome).toBe('failed');
  expect(texts).toEqual([
    expect.stringMatching(/^Stopped this turn\.[\s\S]*"Out of credits"[\s\S]*No credits left/),
  ]);
  expect(processesOf(home)).toEqual([]);
  await vi.waitFor(() => expect(sent('settle')).toMatchObject([{ body: { costUsd: 0.75 } }]));
});

it('never starts an agent without credit or without a model it offers', async () => {
  answers['/agent-gateway/credential'] = { ok: false, code: 'insufficient_credits' };
  const refused = await turn();
  expect(refused.texts).toEqual([expect.stringContaining('Not enough credits to run this model')]);
  // The credential is still refused here, yet the message is about the model: the offer is checked
  // before a key is asked for.
  const unknown = await turn({ model: 'openrouter/unknown' });
  expect(unknown.texts).toEqual([expect.stringContaining("isn't one of Brimlet's managed models")]);
  expect(agents.calls('opencode').filter(({ input }) => input !== '')).toEqual([]);
  expect(unknown.sent('settle')).toEqual([]);
});

it('is stopped at once while the cloud keeps its key waiting', async () => {
  const waiting = vi.fn();
  const cloud = answeringCloud(({ path, signal }) =>
    path === '/agent-gateway/credential'
      ? new Promise((done) => {
          waiting();
          // Nothing but the abort signal settles this answer. If the signal didn't reach the
          // request, the turn would never end.
          signal?.addEventListener('abort', () => done({ ok: false, status: 502 }));
        })
      : { ok: true, status: 200, data: answers[path] ?? { id: 'row' } },
  );
  daemon = partsWith(cloud);
  const running = turn();
  // Stopping any earlier would end the turn before it waits for the key, and test something else.
  await vi.waitFor(() => expect(waiting).toHaveBeenCalled());
  stopStructuredTurn('t');
  expect((await running).end).toEqual({ outcome: 'cancelled' });
});
