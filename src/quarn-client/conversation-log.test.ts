// @vitest-environment jsdom
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { useConversation } from './use-conversation';

const dataFolder = mkdtempSync(join(tmpdir(), 'conversation-log-'));
let cloud: RunningCloud;
let account: TestAccount;
let reachable = true;
/** What can't be read, by the end of its address. */
let broken: string[] = [];

// Port 0 lets the system pick a free port, so the address is known only from cloud.url after the
// start. The account is made on that running cloud, and the window gets its fetch before a test
// renders the hook.
beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder, testing: true });
  account = await signUpComputer(cloud.url, 'ada@example.com');
  window.quarnApi = { fetch: call } as never;
});
afterAll(async () => {
  await cloud.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * Plays the daemon for askDaemon: the path /conversations/x/steps goes to the cloud as GET
 * /quarn/conversations/x/steps. The method of a request is not looked at, so this serves reads
 * only; the tests make their changes through account.computer. Both switches are read on each
 * call, so a test can flip them between reloads.
 */
async function call({ path, query = {} }: ApiFetchRequest): Promise<ApiFetchResult> {
  if (broken.some((end) => path.endsWith(end)))
    return { ok: false, status: 500, error: { code: 'internal', message: 'Broken.' } };
  if (!reachable) return { ok: false, status: 0, error: { code: 'not_connected', message: 'Offline.' } };
  // URLSearchParams would write a missing value as the text “undefined”. The log asks with such an
  // `after` while it knows no steps, and { after: undefined, limit: 500 } has to become limit=500.
  const asked = Object.entries(query).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, String(value)]],
  );
  return {
    ok: true,
    status: 200,
    data: await account.computer(`GET /quarn${path}?${new URLSearchParams(asked)}`),
  };
}

it('reads a conversation from its end, then what is new or changed, and older pages when asked', async () => {
  const { id } = await account.computer('POST /quarn/conversations', { projectId: account.project });
  const at = `/quarn/conversations/${id}`;
  const say = (content: number) =>
    account.computer(`POST ${at}/messages`, { role: 'user', content: `${content}` });
  const work = (title: string, status: string, type = 'command') =>
    account.computer(`POST ${at}/steps`, { type, title, status });
  await work('old', 'completed');
  // 130 messages are more than one page of 100 and fewer than two, which leaves 30 for
  // loadEarlier. Each is awaited, so their contents follow the order of arrival.
  for (let index = 0; index < 130; index++) await say(index);
  const open = await work('tests', 'in_progress');

  const { result } = renderHook(() => useConversation(id));
  const log = () => result.current;
  await waitFor(() => expect(log().loading).toBe(false));
  const told = () => [
    log().messages.length,
    log().messages[0]?.content,
    log().steps.map((step) => step.title),
  ];
  // The last 100 of the messages 0 to 129 start at 30. The step “old” was made before that one, so
  // it stays out until the older page is read.
  expect([told(), log().hasEarlier]).toEqual([[100, '30', ['tests']], true]);

  const { messages, steps } = log();
  await act(() => log().reload());
  expect([log().messages === messages, log().steps === steps]).toEqual([true, true]);

  // The next reload reads steps from just before the open one, so it brings the new status of
  // “tests” as well as the step after it.
  await account.computer(`PATCH ${at}/steps/${open.id}`, { status: 'failed', output: { stdout: 'no' } });
  await work('again', 'completed');
  await say(130);
  await act(() => log().reload());
  expect(log().messages[5]).toBe(messages[5]);
  expect(log().steps.map((step) => step.status)).toEqual(['failed', 'completed']);
  expect((await log().loadStep(open)).output).toEqual({ stdout: 'no' });
  // What was published counts as done before it is built.
  const published = await work('publish', 'completed', 'deployment');
  await work('say so', 'completed');
  await act(() => log().reload());
  // “say so” is the last step by now, so a reload that read on from there alone would miss this
  // change to the step before it.
  await account.computer(`PATCH ${at}/steps/${published.id}`, { status: 'failed' });
  await act(() => log().reload());
  expect(log().steps.at(-2)?.status).toBe('failed');

  // The 101 known messages get 30 older ones, fewer than a full page, so nothing earlier is left.
  // Message 36 moves from index 6 to 36 and has to stay the same object.
  await act(async () => void (await log().loadEarlier()));
  expect([told(), log().hasEarlier]).toEqual([
    [131, '0', ['old', 'tests', 'again', 'publish', 'say so']],
    false,
  ]);
  expect(log().messages[36]).toBe(messages[6]);

  reachable = false;
  await act(() => log().reload());
  expect([log().messages.length, log().error]).toEqual([131, 'Offline.']);
  reachable = true;
  await act(() => log().reload());
  expect(log().error).toBeNull();
});

it('shows what was said while the steps and results of a conversation can’t be read', async () => {
  const { id } = await account.computer('POST /quarn/conversations', { projectId: account.project });
  const at = `/quarn/conversations/${id}`;
  await account.computer(`POST ${at}/messages`, { role: 'user', content: 'Bake' });
  await account.computer(`POST ${at}/steps`, { type: 'command', title: 'oven', status: 'completed' });
  // Only the end of a path is compared, so the messages of the same conversation still get
  // through.
  broken = ['/steps', '/artifacts'];
  const { result } = renderHook(() => useConversation(id));
  const told = () => [result.current.messages.length, result.current.steps.length, result.current.error];
  await waitFor(() => expect(told()).toEqual([1, 0, 'Broken.']));
  broken = [];
  // With no step known, the log asks without a cursor and so gets the step that was there before
  // the failure.
  await act(() => result.current.reload());
  await waitFor(() => expect(told()).toEqual([1, 1, null]));
});
