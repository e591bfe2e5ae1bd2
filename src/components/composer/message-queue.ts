'use client';

import { useMemo, useSyncExternalStore } from 'react';
import { parseJson } from '@/common/daemon/json.pure';
import {
  count,
  flag,
  id,
  listOf,
  optional,
  optionalText,
  type Read,
  readAs,
  record,
} from '@/common/records/schema';
import { keepInBrowser, recall, rememberedKeys, rememberedText } from '@/src/quarn-client/remembered';
import { isArriving } from '@/src/quarn-client/remembered-person';
import { type TalkPlace, turnPathOf } from '@/src/quarn-client/talk-place.pure';
import { readTurn, watchTurn } from '@/src/quarn-client/turns';
import {
  type ChannelMessageToSend,
  type ChannelSendResult,
  type ConversationMessageToSend,
  findInChannel,
  MessageToSend,
  refusalText,
  sendToChannel,
  startConversationTurn,
  type TurnResult,
  type WaitingRequest,
} from './task-send';

/**
 * Messages written while an agent still answers. They are sent one after another, each when the turn before has
 * ended, whichever page is open; they lie in this browser's storage, so that a reload doesn't lose them. So does what is sent
 * at once, until somebody is at work on it: when the app closes meanwhile, its next start goes on with it.
 */
const WaitingMessage = record({
  id: id(),
  message: MessageToSend,
  /** Why it couldn't be sent. It then waits until the owner sends it again or takes it back. */
  error: optionalText(),
  /** When it last went out, in milliseconds since 1970, where nobody has heard yet what became of it. */
  sentAt: optional(count()),
  /** Nobody could be reached: it goes out as soon as somebody can. */
  isUnheard: optional(flag()),
});
export type WaitingMessage = Read<typeof WaitingMessage>;

const PREFIX = 'brimlet-waiting-messages:';
const EMPTY: readonly WaitingMessage[] = [];

const listeners = new Set<() => void>();
/** What was last read per place, so that an unchanged list stays the same object. */
const known = new Map<string, { text: string; list: readonly WaitingMessage[] }>();

function read(place: string): readonly WaitingMessage[] {
  const text = recall(PREFIX + place, rememberedText);
  const last = known.get(place);
  if (last?.text === text) return last.list;
  const list = readAs(listOf(WaitingMessage), parseJson(text)) ?? EMPTY;
  known.set(place, { text, list });
  return list;
}

/** Answers whether there was room for them. */
function keep(place: string, list: readonly WaitingMessage[]): boolean {
  if (!keepInBrowser(PREFIX + place, list.length > 0 ? list : null)) return false;
  for (const listener of [...listeners]) listener();
  return true;
}

function write(place: string, list: readonly WaitingMessage[]): void {
  if (keep(place, list)) return;
  throw new Error('There is no room left for messages that wait. Send it once your agent has answered.');
}

/**
 * `error`: it has failed once already, and waits for the owner to send it again. `sentAs`: how it went out before. Another window
 * may be sending it on just now, and only by the same id the daemon knows that it is the same message.
 */
export function queueMessage(
  message: MessageToSend,
  { sentAs = crypto.randomUUID(), error }: { sentAs?: string; error?: string } = {},
): void {
  const place = turnPathOf(message);
  write(place, [...read(place).filter(({ id }) => id !== sentAs), { id: sentAs, message, error }]);
  watch();
}

/** Those that this page is sending at once. They stand in the talk already. */
const onTheirWay = new Set<string>();
const lockOf = ({ id }: Pick<WaitingMessage, 'id'>) => `${PREFIX}sending ${id}`;

/** Sends a message at once. `send` hands on by what it is known again, should it go out once more. */
function sendAtOnce<T extends { ok: boolean }>(
  message: MessageToSend,
  send: (waiting: WaitingRequest) => Promise<T>,
): Promise<T> {
  const place = turnPathOf(message);
  const entry: WaitingMessage = { id: crypto.randomUUID(), message, sentAt: Date.now() };
  onTheirWay.add(entry.id);
  // Asked for first: other windows look at the list as soon as it has changed.
  void navigator.locks.request(lockOf(entry), { ifAvailable: true }, () => settled.catch(() => {}));
  // Without room for it, it is sent all the same.
  keep(place, [...read(place), entry]);
  const onPosted: WaitingRequest['onPosted'] = (posted) => change(place, entry.id, { message: posted });
  // Its writer may leave the page at once: nothing may come before it goes out.
  const sent = send({ id: entry.id, onPosted });
  const settled = sent
    .then((result) => (result.ok ? result : { ...result, sentAs: entry.id }))
    .finally(() => {
      takeBackMessage(entry);
      onTheirWay.delete(entry.id);
    });
  return settled;
}

/** Has an agent answer in a conversation. */
export const askAtOnce = (message: ConversationMessageToSend): Promise<TurnResult> =>
  sendAtOnce(message, ({ id }) => startConversationTurn(message, id));

/** Whether a page that is still there sends it. */
const isBeingSent = (entry: WaitingMessage): Promise<boolean> =>
  navigator.locks.request(lockOf(entry), { ifAvailable: true }, async (lock) => !lock);

/** A cloud that is slow may take a message so long after it was sent. Its writer waits for an answer: not longer than this. */
const ARRIVES_WITHIN_MS = 30_000;

/** A message as it is to go on: what was sent before may stand in its channel. Nothing while it may still get there. */
async function asItStands({ message, sentAt }: WaitingMessage): Promise<MessageToSend | undefined> {
  if (message.to !== 'channel' || message.messageId || sentAt === undefined) return message;
  const messageId = await findInChannel(message);
  if (messageId) return { ...message, messageId };
  return messageId === null && Date.now() - sentAt > ARRIVES_WITHIN_MS ? message : undefined;
}

/** It stands in its channel already: only an answer can still be asked for. */
export const isPosted = ({ message }: Pick<WaitingMessage, 'message'>) =>
  message.to === 'channel' && message.messageId !== undefined;

/** Whose turn it is. What found no agent to answer it keeps nobody else waiting. */
const firstOf = (place: string) => read(place).find((entry) => !(entry.error && isPosted(entry)));

const isWaiting = (place: string): boolean => {
  const first = firstOf(place);
  return first !== undefined && first.error === undefined;
};

/** Whether something goes out there before whatever is written now. */
export const isQueued = (place: TalkPlace): boolean => isWaiting(turnPathOf(place));

export function takeBackMessage({ id, message }: WaitingMessage): void {
  const place = turnPathOf(message);
  write(
    place,
    read(place).filter((entry) => entry.id !== id),
  );
}

export function sendMessageAgain({ id, message }: WaitingMessage): void {
  change(turnPathOf(message), id, { error: undefined });
  watch();
}

/** The reason of a message that its owner had wait themselves. */
export const HELD_BACK = 'Paused with everything else';

/**
 * Before every agent of a project is stopped: what waits for them would go out then, and start the next one. Behind the
 * first message of a place the others wait by themselves.
 */
export function holdMessages(projectId: string): void {
  for (const place of placesWaiting()) {
    for (const { id, message, sentAt, isUnheard, error } of read(place)) {
      if (projectOf(message) !== projectId || (sentAt !== undefined && !isUnheard) || error) continue;
      change(place, id, { error: HELD_BACK });
      if (!isPosted({ message })) break;
    }
  }
}

/** With their talks, those that waited have lost their place. */
export function forgetMessages(projectId: string): void {
  for (const key of rememberedKeys(PREFIX)) {
    const place = key.slice(PREFIX.length);
    const others = read(place).filter(({ message }) => projectOf(message) !== projectId);
    if (others.length < read(place).length) write(place, others);
  }
}

const projectOf = (message: MessageToSend) =>
  message.to === 'channel' ? message.projectId : message.options.projectId;

function change(place: string, id: string, changes: Partial<WaitingMessage>): void {
  write(
    place,
    read(place).map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)),
  );
}

/** A teammate can answer while others work on the plan; the daemon says when somebody else is being answered. */
const isForTeammate = ({ message, error }: WaitingMessage) =>
  !error && message.to === 'conversation' && Boolean(message.options.agentRole);

/** The agent at work may be at this very message: the daemon says so. */
const isSent = ({ sentAt, error }: WaitingMessage) => !error && sentAt !== undefined;

/** Sends the first message of a place that can go out now. Only one window does it at a time. */
async function deliver(place: string, isBusy: boolean): Promise<void> {
  await navigator.locks.request(PREFIX + place, { ifAvailable: true }, async (lock) => {
    if (!lock || isArriving()) return;
    const next = isBusy ? read(place).find((entry) => isForTeammate(entry) || isSent(entry)) : firstOf(place);
    if (!next || next.error || (await isBeingSent(next))) return;
    const message = await asItStands(next);
    // In the middle of an answer it would tear that apart.
    if (!message || (isBusy && message.to === 'channel' && !message.messageId)) return;
    // Its writer may have taken it back meanwhile, or be gone.
    if (!read(place).some(({ id, error }) => id === next.id && !error)) return;
    change(place, next.id, { message, sentAt: Date.now() });
    if (message.to === 'channel') {
      const sent = await sendToChannel(message, {
        id: next.id,
        onPosted: (posted) => change(place, next.id, { message: posted }),
      });
      if (sent.ok) takeBackMessage(next);
      // It may have arrived all the same: it is looked for in its channel before it goes out again.
      else if (sent.isUnanswered) change(place, next.id, { message: sent.message, isUnheard: true });
      else {
        // Another window was quicker with a turn: this message's time comes after it.
        const error = sent.reason === 'agent_busy' ? undefined : sent.error;
        change(place, next.id, { message: sent.message, sentAt: undefined, isUnheard: undefined, error });
      }
      return;
    }
    const started = await startConversationTurn(message, next.id);
    if (started.ok) return takeBackMessage(next);
    const isRefused = started.reason !== 'agent_busy' && !started.isUnanswered;
    const error = isRefused ? (started.message ?? refusalText(started.reason)) : undefined;
    change(place, next.id, { sentAt: undefined, error, isUnheard: started.isUnanswered === true });
  });
}

/**
 * Puts a message into a channel, where it waits while an agent answers another one: in the middle of that answer it would
 * tear it apart. Rejects when the message couldn't be sent; one that only lacks its answer offers there to ask for it.
 */
export async function putIntoChannel(
  send: (message: ChannelMessageToSend, waiting: WaitingRequest) => Promise<ChannelSendResult>,
  message: ChannelMessageToSend,
): Promise<void> {
  const isBusy = await readTurn(message).then(
    ({ active }) => active,
    // Sending tells why the daemon doesn't answer.
    () => false,
  );
  if (isQueued(message) || isBusy) return queueMessage(message);
  const sent = await sendAtOnce(message, (waiting) => send(message, waiting));
  if (sent.ok) return;
  const { sentAs, error } = sent;
  if (sent.reason === 'agent_busy') return queueMessage(sent.message, { sentAs });
  if (!sent.message.messageId) throw new Error(error);
  queueMessage(sent.message, { sentAs, error });
}

function placesWaiting(): string[] {
  return rememberedKeys(PREFIX)
    .map((key) => key.slice(PREFIX.length))
    .filter(isWaiting);
}

/** By place: stops looking there. */
const watched = new Map<string, () => void>();

/** Looks after what waits for as long as something does: it goes out when the turn before it has ended. */
function watch(): void {
  const waiting = new Set(placesWaiting());
  for (const [place, leave] of watched) {
    if (waiting.has(place)) continue;
    watched.delete(place);
    leave();
  }
  for (const place of waiting) {
    const [first] = read(place);
    if (watched.has(place) || !first) continue;
    const look = ({ active }: { active: boolean }) => void deliver(place, active).finally(watch);
    watched.set(place, watchTurn(first.message, look));
  }
}

if (typeof window !== 'undefined') {
  watch();
  // Another window may have written something, or its owner has come back.
  window.addEventListener('storage', watch);
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  window.addEventListener('storage', listener);
  return () => {
    listeners.delete(listener);
    window.removeEventListener('storage', listener);
  };
}

/** What waits to be sent in a conversation or channel, oldest first. */
export function useWaitingMessages(place: TalkPlace | null): readonly WaitingMessage[] {
  const list = useSyncExternalStore(
    subscribe,
    () => (place ? read(turnPathOf(place)) : EMPTY),
    () => EMPTY,
  );
  return useMemo(() => list.filter(({ id }) => !onTheirWay.has(id)), [list]);
}
