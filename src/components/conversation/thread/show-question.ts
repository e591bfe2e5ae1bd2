import type { RefObject } from 'react';
import type { ConversationMessage } from '@/common/records/conversation';
import { type AskInMessage, isFromUser } from '@/common/steps/talk.pure';
import type { TaskThreadHandle } from './types';

/** Brings an open question into view. The newest ones, and those put outside of any message, stand at the end. */
export function showQuestion(
  { current: thread }: RefObject<TaskThreadHandle | null>,
  messages: readonly ConversationMessage[],
  asked: AskInMessage | undefined,
): void {
  const newest = messages.findLast((message) => !isFromUser(message));
  const isFurtherUp = asked && asked.messageId !== newest?.id;
  if (!isFurtherUp || !thread?.scrollToMessage(asked.messageId)) thread?.scrollToBottom();
}
