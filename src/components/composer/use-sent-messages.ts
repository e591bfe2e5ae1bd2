'use client';

import { useCallback, useMemo, useState } from 'react';
import type { ConversationMessage } from '@/common/records/conversation';
import type { MessageMention } from '@/common/records/mention';
import { SENDING } from '@/common/steps/talk.pure';
import { isKeptAs } from '@/common/text/masked.pure';

interface Sent {
  message: ConversationMessage;
  /** The last message that was there when it was sent. */
  after: string | undefined;
}

/** Shows what the user sends at once, until the conversation itself has it. */
export function useSentMessages(messages: readonly ConversationMessage[]) {
  const [sent, setSent] = useState<readonly Sent[]>([]);
  const shown = useMemo(() => {
    const open = sent.filter(({ message, after }) => {
      const later = messages.slice(messages.findIndex(({ id }) => id === after) + 1);
      return !later.some(({ role, content }) => role === 'user' && isKeptAs(content, message.content));
    });
    return open.length > 0 ? [...messages, ...open.map(({ message }) => message)] : messages;
  }, [messages, sent]);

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
      setSent((known) => [...known.slice(-5), { message, after: last }]);
      return () => setSent((known) => known.filter((entry) => entry.message !== message));
    },
    [last],
  );
  return { messages: shown, show };
}
