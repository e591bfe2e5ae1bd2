'use client';

import type { VoiceMessage } from '@/common/records/voice-conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { getVoiceConversation } from '@/src/actions/voice';
import { ErrorNote, Spinner } from '@/src/components/kit';
import { VoiceTaskCard } from './task-card';
import { cleanAgentLine, inOrder, type VoiceTranscriptEntry } from './transcript.pure';
import { useVoiceTasks } from './use-voice-tasks';
import { VoiceTranscriptRow } from './voice-panel';

const REFRESH_MS = 10_000;

/** A line as it is read later; nothing for one that only told what a task's card shows. */
function readMessage(message: VoiceMessage, index: number): VoiceTranscriptEntry[] {
  const { role, content, timestamp, metadata } = message;
  // createTask in voice-tools.ts stores such a note for each task it starts, under exactly this
  // tool_name. Both strings have to stay equal, or a task would show up twice: as a line and as a
  // card.
  if (role === 'system' && metadata?.tool_name === 'create_task') return [];
  const text = role === 'agent' ? cleanAgentLine(content) : content;
  // An empty list lets flatMap drop the line. The id is the message's place in the stored list,
  // counted before anything is dropped: if message 1 is a task's note, messages 0 and 2 keep the
  // ids "0" and "2".
  return text ? [{ id: String(index), source: role, text, timestamp: readTime(timestamp) }] : [];
}

const timeOf = (timestamp: number) =>
  new Date(timestamp).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

/** A conversation as the account keeps it, with the tasks that came of it. */
export function VoiceConversationView({ conversationId }: { conversationId: string }) {
  const { data, error, reload } = useCloudRead(
    `voice/conversations/${conversationId}`,
    () => getVoiceConversation(conversationId),
    { about: { kind: 'voice', of: { talkId: conversationId } }, refreshMs: REFRESH_MS },
  );
  // Has to stay above the early return, since hooks must run in the same order at each drawing.
  // Until the conversation is read, the list of ids is empty.
  const tasks = useVoiceTasks(data?.tasks.map(({ id }) => id) ?? []);
  // An error takes the whole view only while there is no data. Once a conversation is there, it
  // stays on screen and the error isn't shown.
  if (!data) {
    return (
      <div className="grid flex-1 place-items-center p-4">
        {error ? <ErrorNote reason={error.message} onRetry={reload} /> : <Spinner label="Loading..." />}
      </div>
    );
  }
  // Each item has either a `line` or a `made`, and the rows below tell them apart by that key. A
  // line whose timestamp is NaN gets no time, because toISOString throws for an invalid date.
  const items = inOrder(data.messages.flatMap(readMessage), tasks);
  return (
    <div role="log" aria-label="Conversation" className="min-h-0 flex-1 overflow-y-auto p-4">
      <div className="mx-auto max-w-[46rem] space-y-3">
        {items.length === 0 ? <p className="text-muted-foreground">Nothing was said.</p> : null}
        {items.map((item) =>
          'made' in item ? (
            <VoiceTaskCard key={item.made.task.id} {...item.made} />
          ) : (
            <div key={item.line.id}>
              <VoiceTranscriptRow entry={item.line} />
              {item.line.source === 'system' || Number.isNaN(item.line.timestamp) ? null : (
                <time
                  dateTime={new Date(item.line.timestamp).toISOString()}
                  className={
                    item.line.source === 'user'
                      ? 'block text-right text-2xs text-faint'
                      : 'text-2xs text-faint'
                  }
                >
                  {timeOf(item.line.timestamp)}
                </time>
              )}
            </div>
          ),
        )}
      </div>
    </div>
  );
}
