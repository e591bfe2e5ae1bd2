// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { giveLocks } from '@/test/window-locks';

type Request = { path: string; method?: string; body?: { prompt: string } };

const turn = '/conversations/c/turn';
const toSend = (prompt: string) => ({
  to: 'conversation' as const,
  conversationId: 'c',
  prompt,
  options: { projectId: 'p', cwd: '/work', projectTaskId: 't', agentType: 'codex' },
});

/** Undefined: the daemon doesn't answer. */
let active: boolean | undefined = true;
let refusal: string | undefined;
let sent: string[] = [];

/** A page of its own, as after a reload: only the browser's storage is left. */
async function newPage() {
  vi.resetModules();
  return import('./message-queue');
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  [active, refusal, sent] = [true, undefined, []];
  giveLocks();
  const never = () => () => {};
  window.quarnApi = {
    onChanged: never,
    onTasksChanged: never,
    onDeployProgress: never,
    fetch: async ({ method, body }: Request) => {
      if (active === undefined) return { ok: false, status: 0, error: { message: 'Nobody is there.' } };
      if (method !== 'POST') return { ok: true, status: 200, data: { active } };
      if (refusal) return { ok: true, status: 200, data: { started: false, reason: refusal } };
      active = true;
      sent.push(body!.prompt);
      return { ok: true, status: 200, data: { started: true } };
    },
  } as never;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  delete window.quarnApi;
});

test('messages go out one by one, each once the turn before has ended, also after a reload', async () => {
  const page = await newPage();
  page.queueMessage(toSend('first'));
  page.queueMessage(toSend('second'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);
  active = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['first']);

  vi.clearAllTimers();
  await newPage();
  active = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['first', 'second']);
  expect(localStorage.length).toBe(0);
});

test('nothing goes out before this computer is signed in as its writer', async () => {
  const page = await newPage();
  const { belongTo, haveArrived } = await import('@/src/quarn-client/remembered-person');
  belongTo('me');
  active = false;
  page.queueMessage(toSend('mine'));
  await newPage();
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);
  haveArrived();
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['mine']);
});

test('what is for a teammate doesn’t wait for the rest of the plan', async () => {
  const page = await newPage();
  page.queueMessage(toSend('to the manager'));
  const { options, ...message } = toSend('to the designer');
  page.queueMessage({ ...message, options: { ...options, agentRole: 'designer' } });
  active = undefined;
  await vi.advanceTimersByTimeAsync(5000);
  active = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['to the designer']);
});

test('a refused message keeps its place and its reason until the owner sends it again', async () => {
  const page = await newPage();
  [active, refusal] = [false, 'agent_not_available'];
  page.queueMessage(toSend('first'));
  page.queueMessage(toSend('second'));
  await vi.advanceTimersByTimeAsync(5000);
  const stored = () => JSON.parse(localStorage.getItem(`brimlet-waiting-messages:${turn}`) ?? '[]');
  expect(stored()[0].error).toMatch(/\w/);
  expect(stored()[1].error).toBeUndefined();

  refusal = undefined;
  page.sendMessageAgain(stored()[0]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual(['first']);
});
