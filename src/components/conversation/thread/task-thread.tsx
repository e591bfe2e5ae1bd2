'use client';

import { type Ref, useMemo, useState } from 'react';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { KeepsState } from '@/src/components/common/kept-state';
import { useFreshMedia } from '@/src/components/files/use-fresh-media';
import { TurnAnswer } from './answer-row';
import { TurnPrompt } from './prompt-row';
import { SubtaskRow } from './subtask-row';
import { LiveAsks } from './thread-asks';
import { ThreadScopeProvider } from './thread-context';
import { ThreadLog } from './thread-log';
import { createThreadLayout, rowIndexOf, saidAt, type ThreadRow } from './thread-rows.pure';
import type { TaskThreadHandle, TaskThreadProps, ThreadSubtask } from './types';

/**
 * Defaults written as [] in the parameters would be new arrays with every render, and the rows
 * below would be laid out again each time.
 */
const NO_ASKS: readonly AgentAsk[] = [];
const NO_SUBTASKS: readonly ThreadSubtask[] = [];
const NO_ARTIFACTS: readonly ConversationArtifact[] = [];

/** A task's conversation: what people asked, what the team did about it, and what it needs to go on. */
export function TaskThread({
  ref,
  messages,
  steps,
  artifacts = NO_ARTIFACTS,
  subtasks = NO_SUBTASKS,
  loading = false,
  earlier,
  viewer,
  runsOn,
  cwd,
  task,
  signedByTool,
  running = false,
  answering = running,
  activeSubtaskIds,
  pendingAsks = NO_ASKS,
  decision,
  opening,
  empty,
  ...handlers
}: TaskThreadProps & { ref?: Ref<TaskThreadHandle> }) {
  // Passed uncalled, so React calls it once on mount and this thread keeps the same layout
  // function from then on.
  const [layOut] = useState(createThreadLayout);
  // Joined to a string so that a new array with the same ids changes nothing. ['a', 'b'] becomes
  // 'a b' and then a set of two; [] becomes an empty set, while undefined becomes null, which
  // keeps "none active" apart from "not told". Ids must not contain spaces.
  const activeKey = activeSubtaskIds?.join(' ');
  const activeIds = useMemo(
    () => (activeKey === undefined ? null : new Set(activeKey.split(' ').filter(Boolean))),
    [activeKey],
  );
  // The layout learns only whether there is a decision, so a new decision object doesn't lay out
  // the rows again; draw hands over the object itself.
  const deciding = Boolean(decision);
  const rows = useMemo(
    () =>
      layOut({
        messages,
        steps,
        artifacts,
        subtasks,
        pendingAsks,
        running: answering,
        deciding,
        activeSubtaskIds: activeIds ?? undefined,
      }),
    [layOut, messages, steps, artifacts, subtasks, pendingAsks, answering, deciding, activeIds],
  );

  // The third argument changes when the work starts or ends and when the active subtasks change:
  // 'live a b' while a and b run, empty at rest.
  useFreshMedia(artifacts, loading, running ? `live ${activeKey}` : '', cwd);

  const draw = (row: ThreadRow) => {
    if (row.kind === 'prompt') return <TurnPrompt message={row.message} />;
    if (row.kind === 'subtask') return <SubtaskRow row={row} activeIds={activeIds} />;
    if (row.kind === 'asks') {
      return (
        <div className="pb-3 pl-10">
          <LiveAsks asks={row.pendingAsks} sourceMessageId={null} />
        </div>
      );
    }
    // Every other kind of row is an answer, and only one marked with decides receives the
    // decision.
    return <TurnAnswer row={row} decision={row.decides ? decision : undefined} />;
  };

  // Whatever the parameters don't name arrives here as handlers, and the provider passes on only
  // the functions among them. A new prop that is plain data must therefore be named above and
  // handed over by itself.
  return (
    <KeepsState>
      <ThreadScopeProvider
        viewer={viewer}
        runsOn={runsOn}
        cwd={cwd}
        task={task}
        signedByTool={signedByTool}
        running={running}
        handlers={handlers}
      >
        <ThreadLog
          ref={ref}
          rows={rows}
          indexOf={(messageId) => rowIndexOf(rows, messageId)}
          saidAt={saidAt}
          messages={messages}
          steps={steps}
          loading={loading}
          earlier={earlier}
          opening={opening}
          empty={empty}
        >
          {draw}
        </ThreadLog>
      </ThreadScopeProvider>
    </KeepsState>
  );
}
