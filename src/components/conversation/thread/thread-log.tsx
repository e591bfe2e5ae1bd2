'use client';

import { type ReactElement, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { isSending } from '@/common/steps/talk.pure';
import type { TimeValue } from '@/common/text/relative-time.pure';
import { prepareMarkdown } from '@/src/components/common/markdown-view';
import { useTick } from '@/src/components/common/use-tick';
import { ProjectChatSkeleton } from './chat-message-row';
import {
  ConversationContent,
  ConversationEmptyState,
  ConversationRows,
  type ConversationRowsHandle,
  ConversationScrollback,
  ProjectChatNewActivityButton,
  TalkLog,
} from './conversation';
import { talkDays, writtenDay } from './talk-days.pure';
import type { TaskThreadHandle, TaskThreadProps } from './types';

/** The rows of a thread as they scroll, and what stands there before the first one. */
export function ThreadLog<Row extends { key: string }>({
  ref,
  label,
  rows,
  indexOf,
  saidAt,
  messages,
  steps,
  loading,
  earlier,
  opening,
  empty,
  children,
}: Pick<TaskThreadProps, 'messages' | 'steps' | 'loading' | 'earlier' | 'opening' | 'empty'> & {
  ref?: Ref<TaskThreadHandle>;
  label?: string;
  rows: readonly Row[];
  /** The row that shows a message; below zero where none does. */
  indexOf: (messageId: string) => number;
  /** When a row was said or begun, if that is known. */
  saidAt: (row: Row) => TimeValue;
  children: (row: Row) => ReactElement;
}) {
  const list = useRef<ConversationRowsHandle>(null);
  // While the messages are read.
  useEffect(prepareMarkdown, []);
  useImperativeHandle(ref, () => ({
    scrollToMessage: (messageId, words) => {
      const index = indexOf(messageId);
      if (index >= 0) void list.current?.scrollToIndex(index, words);
      return index >= 0;
    },
    scrollToBottom: () => list.current?.scrollToBottom(),
  }));
  const last = messages.at(-1);
  // What was said today is of yesterday once midnight has passed over an open talk.
  useTick(false);
  const days = talkDays(rows.map((row) => ({ key: row.key, at: saidAt(row) })));
  return (
    <TalkLog label={label} loading={loading}>
      {rows.length > 0 ? (
        <ConversationContent sent={messages.findLast(isSending)?.id}>
          <ConversationRows
            ref={list}
            rows={rows}
            keyOf={(row) => row.key}
            top={earlier ? <ConversationScrollback {...earlier} /> : null}
          >
            {(row) => (
              <>
                {row === rows[0] && !earlier?.hasMore ? opening : null}
                {days.has(row.key) ? <Day began={days.get(row.key)!} /> : null}
                {children(row)}
              </>
            )}
          </ConversationRows>
        </ConversationContent>
      ) : loading ? (
        <ConversationContent>
          <ProjectChatSkeleton />
        </ConversationContent>
      ) : (
        <ConversationEmptyState>{empty}</ConversationEmptyState>
      )}
      <ProjectChatNewActivityButton latest={`${last?.id} ${last?.content.length} ${steps.at(-1)?.id}`} />
    </TalkLog>
  );
}

/** It stands in the gap between two rows and takes no room: with earlier messages, a day can begin further up. */
const Day = ({ began }: { began: number }) => (
  <div className="relative">
    <p className="absolute inset-x-0 -top-2 text-center text-2xs text-faint leading-4">{writtenDay(began)}</p>
  </div>
);
