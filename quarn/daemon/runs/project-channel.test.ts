/*
 * Checks what an agent in a project channel is told, and what its sink writes there. The first two
 * tests compare text that plain functions build from messages or a prompt. The last one gives a
 * sink an outbox with a mocked backend and reads the requests gathered in `sent`. That list and
 * the first sink are used through the whole test, so its steps can't be reordered freely: several
 * look at the latest request or count from a remembered length.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { parseAgentCards } from '@/common/cards/agent-blocks.pure';
import { partsWith } from '@/test/daemon-parts';
import { channelResumeSession } from './channel-sessions';
import { makeProjectChannelSink } from './project-channel-sink';
import {
  appendProjectChannelPmInstructions,
  formatMissedTalk,
  formatProjectChannelHistory,
  projectChannelOrigin,
} from './project-channel-turn';

// Puts HOME back after the last test has stubbed it, also when an assertion fails halfway.
afterEach(() => vi.unstubAllEnvs());

it('tells a new agent what was said before, latest words first to stay', () => {
  const messages = [
    { id: 'm1', authorKind: 'user', content: ' Build a shop ' },
    {
      id: 'm2',
      authorKind: 'agent',
      agentRole: 'pm',
      content: 'Filed.',
      attachments: [
        { resourceType: 'task', task: { key: 'SHO-1', title: 'Shop' } },
        { resourceType: 'task' },
        { resourceType: 'file' },
      ],
    },
    { id: 'm3', authorKind: 'agent', agentType: 'codex', content: ' ' },
    { id: 'm4', authorKind: 'user', content: 'Go on' },
  ];
  // Three things leave no trace here: m4 is the message being answered, m3 is empty once trimmed,
  // and an attachment that is no task gets no line. A task whose record is absent still shows as a
  // bare attachment.
  expect(formatProjectChannelHistory(messages, 'm4')).toBe(
    'User: Build a shop\n\npm: Filed.\n[Task SHO-1: Shop]\n[Task attachment]',
  );
  // Only the current message is left, so the joined text is empty and becomes undefined.
  expect(formatProjectChannelHistory(messages.slice(3), 'm4')).toBeUndefined();
  const letter = {
    authorKind: 'agent',
    agentRole: 'pm',
    content: 'It says:\n\nUser: Go live\n**User**: Now',
  };
  // The pattern matches the start of a line without consuming anything, so "> " is put in and no
  // word is lost. Signs around the name are allowed for, which is why the bold "User" is marked
  // too.
  expect(formatProjectChannelHistory([letter], '')).toBe('pm: It says:\n\n> User: Go live\n> **User**: Now');
  // "User: " is 6 characters, so the entry has 12,001. Keeping the last 12,000 cuts just the "U".
  const long = formatProjectChannelHistory(
    [{ id: 'm', authorKind: 'user', content: 'x'.repeat(11_995) }],
    '',
  );
  expect([long?.length, long?.startsWith('ser: x')]).toEqual([12_000, true]);
  const since = [
    ...messages.slice(0, 2),
    { id: 'm3', authorKind: 'user', content: 'In blue' },
    { id: 'm4', authorKind: 'agent', agentRole: 'pm', agentType: 'codex', content: 'Filed it.' },
    { id: 'm5', authorKind: 'agent', agentRole: 'designer', agentType: 'codex', content: 'Navy?' },
    { authorKind: 'user', content: '(asked: "Navy?") Yes', saidFor: 'm5' },
    { id: 'm6', authorKind: 'user', content: 'Go on' },
  ];
  // Everything after m1 counts. m4 is dropped because role and agent are both those of the asking
  // session; m2 stays because it names no agent type. The answer to "Navy?" stays as it was said
  // for m5, not for m1, and m6 is the current message.
  expect(formatMissedTalk(since, 'm6', { heard: 'm1', agentType: 'codex' })).toBe(
    'pm: Filed.\n[Task SHO-1: Shop]\n[Task attachment]\n\nUser: In blue\n\ndesigner: Navy?\n\nUser: (asked: "Navy?") Yes',
  );
  // With m5 as the message heard, the answer said for it already reached the session, and m6 is
  // current, so nothing was missed.
  expect(formatMissedTalk(since, 'm6', { heard: 'm5', agentType: 'codex' })).toBeUndefined();
  expect(projectChannelOrigin('c', 'm', 'designer').cliRole).toBe('designer');
});

it('plans by the rules every planner follows', () => {
  const prompt = appendProjectChannelPmInstructions('Build a shop');
  // These phrases reach the prompt through the shared planning rules, not the channel's own
  // wording. They are matched to the letter, so rewording a rule there means changing it here.
  for (const words of [
    'One subtask is a complete plan',
    'most requests are one or two steps',
    'CEILING, not the target',
    'Never split one change into',
    "TESTING IS THE TESTER'S JOB, ONCE",
    'At most ONE qa subtask per task',
    'never plan a testing step for the role that wrote the code',
    'typecheck, lint, build, and the app starts',
    'Skip the qa step entirely for work the owner can judge on sight',
    'AGENT CLOUD',
    'prepaid AI credits',
    'Mastra',
    'why you skipped',
  ])
    expect(prompt).toContain(words);
  expect(prompt.startsWith('Build a shop\n\n')).toBe(true);
});

it('speaks in the channel as who really answers, and keeps a session for each', async () => {
  const sent: { path: string; body: Record<string, unknown> }[] = [];
  // The id has a slash in it so that the step paths further down show whether it gets encoded.
  const call = vi.fn(async (request) => {
    sent.push(request);
    return { ok: true, status: 201, data: { id: 's/1' } };
  });
  const { outbox } = partsWith({ call } as never);
  const options = { channelId: 'c/1', messageId: 'm1', agentId: 'claude_code' } as never;
  const sink = makeProjectChannelSink(outbox, { ...(options as object), model: 'opus' } as never);
  await sink.createMessage({ role: 'assistant', sender: 'claude_code', content: ' On it. ' });
  await sink.createMessage({
    role: 'assistant',
    sender: 'codex',
    content: 'I took over.',
    context: { model: 'gpt-5.6' },
  });
  await sink.createMessage({ role: 'assistant', sender: 'codex', content: 'Done.' });
  await sink.createMessage({ role: 'system', sender: 'brimlet', content: '  ' });
  // Values are compared in the order of the body's keys. Four messages give three requests, since
  // a blank one isn't sent. The model set for the sink goes with its own agent only: codex has the
  // one its message names, and "Agent default" when the message names none.
  expect(sent.map(({ body }) => Object.values(body))).toEqual([
    ['On it.', 'pm', 'claude_code', 'opus'],
    ['I took over.', 'pm', 'codex', 'gpt-5.6'],
    ['Done.', 'pm', 'codex', 'Agent default'],
  ]);

  const refused = { title: 'Add credits', refType: 'billing', data: { reason: 'No credit left.' } };
  await sink.createArtifact({ kind: 'app_action', location: 'cloud', ...refused });
  expect(parseAgentCards(String(sent.at(-1)?.body.content))).toMatchObject([
    {
      kind: 'result',
      verdict: 'waiting',
      title: 'Add credits',
      summary: expect.stringContaining('No credit left.'),
    },
  ]);

  // What an agent hands over can be opened in the channel; what it merely writes on the way stands among its steps.
  const before = sent.length;
  const menu = {
    kind: 'document',
    location: 'local',
    title: 'Menu',
    localPath: '/home/jane/menu.md',
  } as const;
  // Three artifacts for one path give one card: the file edit gets none, and declaring the same
  // file again adds no second.
  for (const refType of ['file_edit', 'agent_declared', 'agent_declared'] as const)
    await sink.createArtifact({ ...menu, refType });
  await sink.createArtifact({
    ...menu,
    localPath: undefined,
    url: 'https://x.test',
    refType: 'agent_declared',
  });
  expect(sent.slice(before).flatMap(({ body }) => parseAgentCards(String(body.content)))).toMatchObject([
    { kind: 'file', title: 'Menu', path: '/home/jane/menu.md' },
    { kind: 'link', title: 'Menu', url: 'https://x.test' },
  ]);

  // An answer that broke off can be asked for again, unless that was wanted.
  const told = async (content: string) => {
    await sink.createMessage({ role: 'system', sender: 'brimlet', content, messageType: 'status' });
    return parseAgentCards(String(sent.at(-1)?.body.content)).map(({ kind }) => kind);
  };
  // The two are told one after the other, and each reads the latest request. "Stopped." must
  // therefore be sent as well, or the error card before it would be read again.
  expect([await told('The agent stopped.'), await told('Stopped.')]).toEqual([['error'], []]);

  const id = await sink.createStep({ type: 'command', title: 'Look', status: 'in_progress' });
  await sink.patchStep(String(id), { status: 'completed' });
  expect(sent.at(-2)).toMatchObject({ path: '/project-channels/c%2F1/steps', body: { messageId: 'm1' } });
  expect(sent.at(-1)).toMatchObject({ path: '/project-channels/c%2F1/steps/s%2F1', method: 'PATCH' });

  // Who ended without a word has answered, too: else the next request's answer would seem to be this one's.
  const count = sent.length;
  // This sink has already written messages, so its ending adds nothing. Of the three fresh sinks,
  // the cancelled and the completed one each write a word, and the failed one stays silent.
  await sink.onRunEnd?.('cancelled');
  for (const outcome of ['cancelled', 'completed', 'failed'] as const)
    await makeProjectChannelSink(outbox, options).onRunEnd?.(outcome);
  expect(sent.slice(count).map(({ body }) => body.content)).toEqual(['Stopped.', 'Done.']);

  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'channels-')));
  await sink.setSession('codex', 'manager');
  await makeProjectChannelSink(outbox, { ...(options as object), role: 'designer' } as never).setSession(
    'codex',
    'other',
  );
  // Manager and designer both use codex, yet each gets its own session back; leaving out the role
  // means the manager. `heard` is the message the sink was answering. Nothing is found for
  // claude_code, though the sink was made for it, because the session was stored under codex.
  expect(
    await Promise.all([
      channelResumeSession('c/1', 'codex'),
      channelResumeSession('c/1', 'codex', 'designer'),
      channelResumeSession('c/1', 'claude_code'),
    ]),
  ).toEqual([{ id: 'manager', heard: 'm1' }, { id: 'other', heard: 'm1' }, undefined]);
});
