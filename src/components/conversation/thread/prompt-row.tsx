'use client';

import { memo, useMemo, useState } from 'react';
import { withoutBlocks } from '@/common/cards/agent-text.pure';
import type { ConversationMessage } from '@/common/records/conversation';
import { isSending } from '@/common/steps/talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { useTick } from '@/src/components/common/use-tick';
import { BrimletMark } from '@/src/components/kit/brand';
import { type ChatMessage, ProjectChatMessageRow } from './chat-message-row';
import { MessageDialog } from './message-dialog';
import { useThread } from './thread-context';
import { isBriefing } from './turns.pure';

/** What a person wrote. */
export const TurnPrompt = memo(function TurnPrompt({
  message,
  pinned,
}: {
  message: ConversationMessage;
  pinned?: boolean;
}) {
  const { viewer, onOpenFile } = useThread();
  // Remade only when the message object changes, so the row below gets the same object through
  // other renders. A message altered in place would keep its old text here.
  const shown = useMemo<ChatMessage>(
    () => ({
      id: message.id,
      content: withoutBlocks(message.content),
      createdAt: message.created_at,
      authorKind: 'user',
      authorId: message.user_id,
      authorEmail: message.author?.email,
      authorAvatarUrl: message.author?.image_url,
      mentions: message.mentions,
    }),
    [message],
  );
  // Has to stay below the hooks, which must run in every render whichever branch is taken. The
  // test reads the raw content, not the text that withoutBlocks returned.
  if (isBriefing(message.content)) return <Briefing message={message} />;
  // The notice is mounted only while the message is being sent, so it leaves, and its ticking with
  // it, once sending is over.
  return (
    <>
      <ProjectChatMessageRow message={shown} viewer={viewer} pinned={pinned} onOpenFile={onOpenFile} />
      {isSending(message) ? <OnItsWay since={message.created_at} /> : null}
    </>
  );
});

const LONG_MS = 4_000;

/** Whoever sees nothing come of what they wrote learns where it is. */
function OnItsWay({ since }: { since: string }) {
  // The tick makes this line render again as time passes, without any change to the message. At
  // 4000 ms after the message was created nothing shows yet; at 4001 ms the notice does.
  const isLong = useTick(true) - readTime(since) > LONG_MS;
  return isLong ? (
    <p role="status" className="-mt-2 pb-3 pl-10 text-faint text-xs">
      On its way. Brimlet’s cloud takes long to answer; nothing is lost.
    </p>
  ) : null;
}

/** The manager's instructions are long, and written for the manager. */
function Briefing({ message }: { message: ConversationMessage }) {
  // The dialog is mounted only while this is true, so it starts afresh each time it is opened.
  const [open, setOpen] = useState(false);
  // The row shows a fixed sentence in place of the message, yet carries the message's id, so it
  // can still be found in the page by it.
  return (
    <div id={`msg-${message.id}`} className="flex items-center gap-3 py-3 text-muted-foreground">
      <span className="grid w-7 shrink-0 place-items-center">
        <BrimletMark size={18} />
      </span>
      <p>
        The task was handed to the Project Manager.{' '}
        <button
          type="button"
          onClick={() => setOpen(true)}
          className="bm-focus rounded-sm text-link hover:underline"
        >
          See what it was told
        </button>
      </p>
      {open ? (
        <MessageDialog message={message} title="What the manager was told" onClose={() => setOpen(false)} />
      ) : null}
    </div>
  );
}
