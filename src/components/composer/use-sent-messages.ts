'use client';

import { useCallback, useEffect, useMemo } from 'react';
import { create } from 'zustand';
import type { ConversationMessage } from '@/common/records/conversation';
import type { MessageMention } from '@/common/records/mention';
import { SENDING } from '@/common/steps/talk.pure';
import { isKeptAs } from '@/common/text/masked.pure';
import { useBrimletUserStore } from '@/src/stores/user';

interface Sent {
  message: ConversationMessage;
  /** The last message that was there when it was sent. */
  after: string | undefined;
}

const NONE: readonly Sent[] = [];

/** By who wrote it into which talk: whoever leaves that meanwhile finds it there again, and nobody who signs in after them. */
const useSent = create<Record<string, readonly Sent[]>>(() => ({}));

const change = (talk: string, by: (sent: readonly Sent[]) => readonly Sent[]) =>
  useSent.setState((all) => ({ [talk]: by(all[talk] ?? NONE) }));

function isOnItsWay({ message, after }: Sent, messages: readonly ConversationMessage[]): boolean {
  const last = messages.findIndex(({ id }) => id === after);
  // The talk is still being read, or has gone on by more than it shows.
  if (after !== undefined && last < 0) return false;
  const later = messages.slice(last + 1);
  return !later.some(({ role, content }) => role === 'user' && isKeptAs(content, message.content));
}

/** Shows what the user sends at once, until the conversation itself has it. `talkName` tells it apart, also before it has an id. */
export function useSentMessages(talkName: string, messages: readonly ConversationMessage[]) {
  const talk = `${useBrimletUserStore(({ id }) => id)} ${talkName}`;
  const sent = useSent((all) => all[talk] ?? NONE);
  const open = useMemo(() => sent.filter((one) => isOnItsWay(one, messages)), [messages, sent]);
  useEffect(() => {
    const arrived = messages.length > 0 ? sent.filter((one) => !open.includes(one)) : NONE;
    if (arrived.length > 0) change(talk, (known) => known.filter((one) => !arrived.includes(one)));
  }, [talk, messages, sent, open]);
  const shown = useMemo(
    () => (open.length > 0 ? [...messages, ...open.map(({ message }) => message)] : messages),
    [messages, open],
  );

  const last = messages.at(-1)?.id;
  /** Shows a message; the function that comes back takes it away again. */
  const show = useCallback(
    (content: string, mentions: readonly MessageMention[] = []) => {
      const message: ConversationMessage = {
        id: `${SENDING}${crypto.randomUUID()}`,
        role: 'user',
        sender: 'user',
        content,
        mentions: [...mentions],
        created_at: new Date().toISOString(),
      };
      change(talk, (known) => [...known.slice(-5), { message, after: last }]);
      return () => change(talk, (known) => known.filter((entry) => entry.message !== message));
    },
    [talk, last],
  );
  return { messages: shown, show };
}
