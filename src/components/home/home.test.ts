// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { parseSystemContext } from '@/common/mentions/context-block.pure';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { useEntered } from '@/src/components/common/use-entered';
import { inferDestination } from './destination-phrases.pure';
import { messageToTeam } from './home-send';
import { returnRequest, takeRequest } from './returned-request';
import {
  consumeWorkIntent,
  markWorkIntentHandled,
  stageWorkIntent,
  type WorkDestination,
  wasWorkIntentHandled,
} from './work-intent';

// Intents are stamped with `Date.now()` and kept in session storage, so each test starts with an
// empty store and a clock that moves only when it is told to. That makes the age limits below
// exact to the millisecond.
beforeEach(() => {
  sessionStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

const stage = (destination: WorkDestination, prompt = 'Do it') =>
  stageWorkIntent({ destination, prompt, projectId: 'p', contextIds: [], createdAt: Date.now() });

it('hands a request to its own page, once, and only while it is fresh', () => {
  stage('computer');
  // Asking for another destination gives nothing, and it leaves the staged request where it is:
  // the next line still gets it.
  expect(consumeWorkIntent('quarn')).toBeNull();
  const taken = consumeWorkIntent('computer');
  expect(taken).toMatchObject({ prompt: 'Do it', id: expect.stringMatching(/./) });
  // A second read shortly after the first gives the same request again. `RequestPage` reads it in
  // a state initializer, which React's Strict Mode calls twice in development.
  vi.advanceTimersByTime(100);
  expect(consumeWorkIntent('computer')).toEqual(taken);
  // A request staged anew wins over the one just handed out, although the time for repeated reads
  // may still be running.
  stage('computer', 'And this');
  expect(consumeWorkIntent('computer')?.prompt).toBe('And this');
  vi.advanceTimersByTime(600);
  expect(consumeWorkIntent('computer')).toBeNull();

  // The limit is inclusive: at 300,000 ms a request is still handed out, and at 300,001 ms it is
  // not. A stale one is cleared from storage even when another destination asks.
  stage('quarn');
  vi.advanceTimersByTime(300_000);
  expect(consumeWorkIntent('quarn')).not.toBeNull();
  stage('quarn');
  vi.advanceTimersByTime(300_001);
  expect(consumeWorkIntent('computer')).toBeNull();
  expect(sessionStorage).toHaveLength(0);
});

it('knows the last twenty requests that were carried out', () => {
  const intents = Array.from({ length: 21 }, (_, at) => ({ id: at ? `i${at}` : '', createdAt: 7 }));
  // Of 21 marked requests, index 0 drops out and 1 to 20 stay. The last is marked twice: if that
  // took a second place, index 1 would drop out too.
  for (const intent of [...intents, intents[20]!]) markWorkIntentHandled(intent);
  expect(intents.map(wasWorkIntentHandled)).toEqual(intents.map((_, at) => at > 0));
  const refused = vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new Error('denied');
  });
  expect(consumeWorkIntent('quarn')).toBeNull();
  refused.mockRestore();
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('quota');
  });
  // A failed write comes back as `false` and doesn't throw. `submitHomePrompt` turns that into its
  // message that the text is too long.
  expect(stage('quarn')).toBe(false);
  full.mockRestore();
});

// Null means that the words don't settle it. Where software and a time are both named, as in the
// dashboard that refreshes every morning, software wins.
it.each<[string, WorkDestination | null]>([
  ['Build me a CRM for the sales team', 'quarn'],
  ['BUILD A WEBSITE', 'quarn'],
  ['build a very simple internal tool', null],
  ['I want an online store', null],
  ['I want an online storefront', 'quarn'],
  ['Publish my portfolio', 'quarn'],
  ['publish', null],
  ['Every time a lead comes in, email me', 'automation'],
  ['Send the nightly report', 'automation'],
  ['Build a dashboard that refreshes every morning', 'quarn'],
  ['Rename the files in my Downloads folder', null],
])('tells where “%s” belongs', (text, destination) => {
  expect(inferDestination(text)).toBe(destination);
});

it('tells the team of everything that was pointed at', () => {
  const skill = { type: 'skill', label: 'Brand', value: '/skills/brand' } as const;
  const folder = { type: 'folder', label: 'shop', value: '/shop' } as const;
  const { task, mentions } = messageToTeam('Sell tarts', [], [skill, folder]);
  // The skill travels in the block ahead of the words, the folder only as a mention, so neither is
  // told twice.
  expect(parseSystemContext(task)).toEqual({ tags: [skill], userText: 'Sell tarts' });
  expect(mentions).toEqual([folder]);
});

it('gives a request back as it was asked for, and never mixes it into another', () => {
  const intent = {
    id: 'i',
    destination: 'quarn',
    prompt: 'Sell tarts',
    projectId: 'p',
    createdAt: 7,
  } as const;
  const asked = { ...intent, contextIds: [], createApp: { name: 'Tarts', type: 'web' } };
  const { result } = renderHook(() => useEntered('home:ada returned', null));
  // Reads the text, the destination and the app choice under the keys that `homeEntries` builds. A
  // cleared app choice reads as an empty string.
  const home = () => [readDraft('home:ada'), result.current[0], readDraft('home:ada app p')];
  const app = '{"kind":"new","wish":{"name":"Tarts","type":"web"}}';

  act(() => returnRequest('home:ada', asked, false));
  expect(home()).toEqual(['Sell tarts', 'quarn', app]);
  act(() => takeRequest('home:ada', asked));
  expect(home()).toEqual(['', null, '']);

  // With other words already there, only the text comes back, on a line above them. Destination
  // and app stay unset, since they would then apply to those words too.
  keepDraft('home:ada', 'Sort my files');
  act(() => returnRequest('home:ada', asked, false));
  expect(home()).toEqual(['Sell tarts\nSort my files', null, '']);
  act(() => takeRequest('home:ada', asked));
  expect(home()).toEqual(['Sort my files', null, '']);
});
