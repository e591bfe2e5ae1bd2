'use client';

import { Pin, PinOff } from 'lucide-react';
import { type ReactNode, type Ref, useMemo, useState } from 'react';
import { isSending } from '@/common/steps/talk.pure';
import { KeepsState } from '@/src/components/common/kept-state';
import { TurnAnswer } from '@/src/components/conversation/thread/answer-row';
import { TurnPrompt } from '@/src/components/conversation/thread/prompt-row';
import { ThreadScopeProvider } from '@/src/components/conversation/thread/thread-context';
import { ThreadLog } from '@/src/components/conversation/thread/thread-log';
import {
  createThreadLayout,
  saidAt,
  type ThreadRow,
} from '@/src/components/conversation/thread/thread-rows.pure';
import type { TaskThreadHandle, TaskThreadProps } from '@/src/components/conversation/thread/types';
import { IconButton } from '@/src/components/kit';
import type { ChannelEntry } from './channel-log';

/**
 * A row of this thread's own, put between those of the shared layout. It carries just ids; the
 * cards are drawn by `renderTask`.
 */
interface TasksRow {
  kind: 'tasks';
  key: string;
  taskIds: readonly string[];
}

/**
 * Taking out the two kinds that `withTasks` drops lets `draw` treat what is neither tasks nor
 * prompt as an answer.
 */
type Row = Exclude<ThreadRow, { kind: 'subtask' | 'asks' }> | TasksRow;

/**
 * One shared empty array. As the default for `pendingAsks` it keeps its identity between renders;
 * a new [] each time would make the memo of the rows compute again on every render.
 */
const NONE: readonly never[] = [];

/** The messages that a row shows. */
const messagesIn = (row: Row): readonly { id: string }[] =>
  row.kind === 'prompt'
    ? [row.message]
    : row.kind === 'answer'
      ? [...row.turn.narration, ...(row.turn.outcome ? [row.turn.outcome] : [])]
      : NONE;

/** The tasks of a request stand under its answer, where the manager speaks of them. */
function withTasks(thread: readonly ThreadRow[]): Row[] {
  const rows: Row[] = [];
  let taskIds = new Set<string>();
  // Closes a group: writes one row for the ids gathered so far and starts a new set. Without ids
  // there is no row. The set drops repeats, so a prompt with t1 and an answer with t1 and t2 give
  // one row with the key "t1 t2".
  const addTasks = () => {
    if (taskIds.size > 0) rows.push({ kind: 'tasks', key: [...taskIds].join(' '), taskIds: [...taskIds] });
    taskIds = new Set();
  };
  for (const row of thread) {
    if (row.kind === 'subtask' || row.kind === 'asks') continue;
    // A new prompt ends the request before it, so the gathered tasks go in ahead of the prompt's
    // row. Done after the push, they would stand under the wrong request.
    if (row.kind === 'prompt') addTasks();
    rows.push(row);
    for (const message of messagesIn(row)) {
      // The rows are typed with plain conversation messages, which have no `taskIds`; the cast
      // allows for entries that lack them.
      for (const id of (message as Partial<ChannelEntry>).taskIds ?? []) taskIds.add(id);
    }
  }
  // No prompt follows the last request, so its tasks are added here.
  addTasks();
  return rows;
}

export interface ChannelThreadProps
  extends Pick<
    TaskThreadProps,
    | 'messages'
    | 'steps'
    | 'loading'
    | 'earlier'
    | 'viewer'
    | 'running'
    | 'pendingAsks'
    | 'onSend'
    | 'onAnswerAsk'
    | 'onCreateApp'
    | 'onStop'
    | 'onLoadStepDetail'
    | 'onOpenApp'
    | 'onOpenProjectTab'
    | 'onOpenEntity'
    | 'onOpenRecords'
    | 'renderAsks'
    | 'cwd'
    | 'empty'
  > {
  ref?: Ref<TaskThreadHandle>;
  /**
   * Takes the state that is wanted, not the present one.
   */
  onPin: (messageId: string, pinned: boolean) => void;
  renderTask: (taskId: string) => ReactNode;
}

/** What is said in a channel, with the tasks that came of it. */
export function ChannelThread({
  ref,
  messages,
  steps,
  loading = false,
  earlier,
  viewer,
  running = false,
  pendingAsks = NONE,
  cwd,
  empty,
  onPin,
  renderTask,
  ...handlers
}: ChannelThreadProps) {
  // React calls `createThreadLayout` for the first state and keeps the function it returns, so one
  // layout serves this thread for as long as it is mounted.
  const [layOut] = useState(createThreadLayout);
  const rows = useMemo(() => {
    const records = {
      messages,
      steps,
      artifacts: NONE,
      subtasks: NONE,
      pendingAsks,
      running,
      deciding: false,
    };
    return withTasks(layOut(records));
  }, [layOut, messages, steps, pendingAsks, running]);
  // Pins are looked up by id from the channel's entries, since the messages in the rows are not
  // typed as having them.
  const pins = useMemo(
    () => new Set(messages.filter((message) => (message as ChannelEntry).pinned).map(({ id }) => id)),
    [messages],
  );

  const draw = (row: Row) => {
    if (row.kind === 'tasks') {
      return <div className="space-y-2 pb-3 pl-10">{row.taskIds.map(renderTask)}</div>;
    }
    // A row has one pin, that of its last message: the outcome of an answer, or its last narration
    // while there is no outcome. An answer with neither has no message to pin and gets no control,
    // nor does a message that is still being sent.
    const last = messagesIn(row).at(-1);
    const pinned = last !== undefined && pins.has(last.id);
    return (
      <div className="group/row relative">
        {row.kind === 'prompt' ? (
          <TurnPrompt message={row.message} pinned={pinned} />
        ) : (
          <TurnAnswer row={row} pinned={pinned} />
        )}
        {last && !isSending(last) ? (
          <PinControl pinned={pinned} onPin={() => onPin(last.id, !pinned)} />
        ) : null}
      </div>
    );
  };

  // `handlers` is whatever props were not taken out above, so a handler added to the props reaches
  // the rows through the scope. Task rows hold no messages: `indexOf` cannot land on them, and
  // they have no time of their own. For a message in no row it gives -1.
  return (
    <KeepsState>
      <ThreadScopeProvider viewer={viewer} cwd={cwd} running={running} handlers={handlers}>
        <ThreadLog
          ref={ref}
          label="Channel"
          rows={rows}
          indexOf={(messageId) => rows.findIndex((row) => messagesIn(row).some(({ id }) => id === messageId))}
          saidAt={(row) => (row.kind === 'tasks' ? undefined : saidAt(row))}
          messages={messages}
          steps={steps}
          loading={loading}
          earlier={earlier}
          empty={empty}
        >
          {draw}
        </ThreadLog>
      </ThreadScopeProvider>
    </KeepsState>
  );
}

/**
 * Hidden until the row is hovered or the button has keyboard focus. It stays in the page
 * meanwhile, so it can be reached by keyboard.
 */
function PinControl({ pinned, onPin }: { pinned: boolean; onPin: () => void }) {
  // Names what a click will do, not how things stand: a pinned message reads "Unpin this message".
  const label = pinned ? 'Unpin this message' : 'Pin this message';
  return (
    <IconButton
      size="tool"
      label={label}
      aria-live="off"
      onClick={onPin}
      className="absolute top-2 right-0 bg-surface opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100"
    >
      {pinned ? <PinOff /> : <Pin />}
    </IconButton>
  );
}
