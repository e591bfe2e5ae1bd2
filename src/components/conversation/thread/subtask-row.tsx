'use client';

import { Trash2 } from 'lucide-react';
import { memo, useEffect, useMemo, useState } from 'react';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { readAgentText } from '@/common/cards/agent-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { WRITTEN_DOCUMENT } from '@/common/steps/run-records';
import { messageParts } from '@/common/steps/talk.pure';
import { roleLabel } from '@/common/tasks/roles.pure';
import { isFinished } from '@/common/tasks/task-status.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { RoleIcon } from '@/src/components/agents/role-icon';
import { subtaskCompletionSummary } from '@/src/components/common/summary-prose.pure';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { TaskWorkLog } from '@/src/components/conversation/steps/task-work-log';
import { timeOf } from '@/src/components/conversation/steps/work-log.pure';
import { isResult, isThumbnail, toDeliverable } from '@/src/components/files/deliverables.pure';
import { SubtaskArtifacts } from '@/src/components/files/subtask-artifacts';
import { Button, StatusDot } from '@/src/components/kit';
import { TurnCards } from './agent-words';
import { toNote } from './answer-row';
import { retryOnAgent, subtaskRunner, subtaskRunningNow } from './manager-rules.pure';
import { RunnerLine } from './runner-line';
import { SubtaskSummaryCard } from './subtask-summary-card';
import { ResultLine, TaskActivity } from './task-activity';
import { AsksInText, UnclearAsks } from './thread-asks';
import { useThread } from './thread-context';
import type { SubtaskRowData } from './thread-rows.pure';
import { canRemoveSubtask, subtaskSay } from './timeline.pure';
import { TurnRecords } from './turn-records';
import { brokenOff, cardsOf, unclearIn } from './turns.pure';
import type { ThreadSubtask } from './types';

/** Documents stand among the records of the step. */
const isShownAsFile = (artifact: ConversationArtifact) =>
  artifact.kind !== 'summary' && artifact.ref_type !== WRITTEN_DOCUMENT && isResult(artifact);

/** Of all else, only the name stands below a step. */
const isPictured = (artifact: ConversationArtifact) => isThumbnail(toDeliverable(artifact));

/** A step of the plan, from its start to what it left. */
export const SubtaskRow = memo(function SubtaskRow({
  row,
  activeIds,
}: {
  row: SubtaskRowData;
  activeIds: ReadonlySet<string> | null;
}) {
  const thread = useThread();
  const { subtask, index, steps, messages, artifacts, asks } = row;
  // Most of the row hangs on this flag. While it holds, the result line, the cards and the
  // questions are left out and the live activity is drawn; the work log and the records stand in
  // both cases.
  const running = subtaskRunningNow(subtask, steps, activeIds);
  const runner = subtaskRunner(subtask, thread.runsOn);
  const role = subtask.role && roleLabel(subtask.role);

  // Memoised for its identity: the summary and the notes of the log both depend on this list, and
  // a new array in each render would make them work again each time.
  const notes = useMemo(() => messages.flatMap(toNote), [messages]);
  // Null while the step runs, so that nothing is presented as its outcome before it has one.
  const summary = useMemo(
    () => (running ? null : subtaskCompletionSummary({ ...subtask, artifacts, notes })),
    [running, subtask, artifacts, notes],
  );
  // Agents report a step in one sentence, and say the rest in their messages. What an earlier try left is over.
  const { cards, unclear, nextSteps, reasons } = useMemo(() => {
    // The moment the step was last resumed, or 0 if it never was, in which case no message counts
    // as left over from an earlier try.
    const since = readTime(subtask.resumedAt) || 0;
    // Written as 'not earlier' instead of 'at or after', so a message whose time can't be compared
    // is kept: NaN < since is false. With since at 1000, a message from 900 is dropped and one
    // from 1000 stays.
    const narration = messages.filter(({ created_at }) => !(readTime(created_at) < since));
    // The ids of cards that stand in the summary's own text, which is passed whole to the summary
    // card. They are filtered out of the row's cards so that none appears twice.
    const shown = new Set(readAgentText(summary?.text).cards.map(({ id }) => id));
    // One list per message, in order; the last that isn't empty wins. Lists of [a], [b] and []
    // give [b], so a closing message without suggestions doesn't wipe out the earlier ones.
    const said = narration.map((message) => messageParts(message).nextSteps);
    return {
      cards: cardsOf({ narration, outcome: null }).filter(({ id }) => !shown.has(id)),
      unclear: unclearIn({ narration, outcome: null }),
      nextSteps: said.findLast((found) => found.length > 0) ?? [],
      reasons: subtaskSay(subtask).tone === 'failed' ? brokenOff(narration) : [],
    };
  }, [messages, subtask, summary]);
  // What an earlier try did long ago is no silence of this one.
  const ownSteps = useMemo(() => {
    // The same cut as for the messages, but for the activity alone: the work log below still gets
    // the steps of every try.
    const since = readTime(subtask.resumedAt) || 0;
    return steps.filter((step) => !(timeOf(step) < since));
  }, [steps, subtask.resumedAt]);
  const said = subtaskSay(subtask);
  const why = reasons.map((message) => messageParts(message).words).join(' ');
  // The order counts. With a summary, a step that is done says just 'Finished.', because the
  // summary follows below. Otherwise the agent's own words on why it broke off come first; if
  // there are none, the join is an empty string, which is falsy, and the general text steps in.
  const text = summary && said.tone === 'done' ? 'Finished.' : why || said.text;
  // The log leaves out notes that the row already tells elsewhere: the one the summary was taken
  // from, and those that give the reason of a failure. Without a summary the first entry is
  // undefined, which matches no note that has an id.
  const logNotes = useMemo(() => {
    const shown = [summary?.sourceNoteId, ...reasons.map(({ id }) => id)];
    return notes.filter(({ id }) => !shown.includes(id));
  }, [notes, summary, reasons]);
  // Both are optional. Without the remove handler its button isn't drawn, and without the stop
  // handler TaskActivity gets undefined for onStop.
  const { onStopSubtask, onRemoveSubtask } = thread;

  // The wrappers with empty:hidden disappear when their content draws nothing, so their margins
  // leave no gaps between the parts that remain. A running step can be stopped but not removed;
  // the remove button also asks canRemoveSubtask.
  return (
    <section aria-label={subtask.title} className="flex gap-3 py-3">
      <span className="mt-0.5 grid size-7 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground">
        <RoleIcon role={subtask.role} />
      </span>
      <div className="min-w-0 flex-1">
        <header className="flex min-h-5 items-center gap-1.5">
          <h2 className="min-w-0 truncate font-semibold">{subtask.title}</h2>
          <span className="shrink-0 text-faint text-xs tabular-nums">#{index}</span>
          {running ? <StatusDot status="working" size={6} /> : null}
          <SubtaskStatus
            subtask={subtask}
            agent={thread.runsOn}
            running={running}
            failed={said.tone === 'failed'}
          />
          {!running && onRemoveSubtask && canRemoveSubtask(subtask) ? (
            <RemoveButton title={subtask.title} onRemove={() => onRemoveSubtask(subtask)} />
          ) : null}
        </header>
        <div className="mb-1 flex min-w-0 items-center gap-1 text-faint text-xs">
          {role ? <span className="shrink-0">{role}</span> : null}
          {role && runner.agentType ? <span aria-hidden="true">·</span> : null}
          <RunnerLine {...runner} planned={!subtask.startedAt && !running} />
        </div>
        {subtask.summary ? (
          <p className="max-w-[68ch] text-muted-foreground">
            <InlineMarkdown text={subtask.summary} />
          </p>
        ) : null}
        <div className="mb-2 empty:hidden">{thread.renderSubtaskBrief?.(subtask)}</div>
        {running ? null : <ResultLine tone={said.tone} text={text} />}
        <TaskWorkLog
          steps={steps}
          notes={logNotes}
          running={running}
          cwd={thread.cwd}
          onOpenEntity={thread.onOpenEntity}
          onLoadStepDetail={thread.onLoadStepDetail}
        />
        {summary ? (
          <div className="mt-2">
            <SubtaskSummaryCard
              text={summary.text}
              nextSteps={nextSteps}
              onNextStep={thread.onSend}
              cwd={thread.cwd}
              onOpenTab={thread.onOpenTab}
              onOpenPage={thread.onOpenPage}
              onOpenArtifactSet={thread.onOpenArtifactSet}
              onOpenApp={thread.onOpenApp}
              onOpenProjectTab={thread.onOpenProjectTab}
            />
          </div>
        ) : null}
        {running ? null : <TurnCards cards={cards} artifacts={artifacts.filter(isPictured)} />}
        <TurnRecords steps={steps} onOpenEntity={thread.onOpenEntity} onOpenRecords={thread.onOpenRecords} />
        <div className="mt-2 empty:hidden">
          <SubtaskArtifacts
            variant="cards"
            artifacts={artifacts.filter(isShownAsFile)}
            cwd={thread.cwd}
            onOpenTab={thread.onOpenTab}
            onOpenPage={thread.onOpenPage}
            onOpenArtifactSet={thread.onOpenArtifactSet}
          />
        </div>
        {running ? null : <UnclearAsks notices={unclear} />}
        {running ? null : <AsksInText asks={asks} />}
        {isFinished(subtask.status) ? thread.renderSeeIt?.(subtask) : null}
        {running ? (
          <TaskActivity
            steps={ownSteps}
            spoke={messages.length > 0}
            stopLabel="Stop this subtask"
            onStop={onStopSubtask && (() => onStopSubtask(subtask))}
          />
        ) : null}
      </div>
    </section>
  );
});

/**
 * The short word beside the title. It draws nothing for a step that neither failed nor is being
 * tried again.
 */
function SubtaskStatus({
  subtask,
  agent,
  running,
  failed,
}: {
  subtask: ThreadSubtask;
  /**
   * What the thread runs on; it is handed to retryOnAgent together with the step.
   */
  agent?: { agentType?: string | null };
  running: boolean;
  failed: boolean;
}) {
  const retry = retryOnAgent(subtask, agent, running);
  // A retry goes before a failure, so a step that is under way again isn't called unfinished. The
  // agent is named only if the retry switched to another one and that one is known; otherwise it
  // reads 'Trying again'.
  const text = retry
    ? retry.switched && retry.agent
      ? `Trying again on ${agentProductName(retry.agent)}`
      : 'Trying again'
    : failed && !running
      ? "Didn't finish"
      : null;
  return text ? <span className="shrink-0 font-medium text-warning text-xs">{text}</span> : null;
}

/**
 * In milliseconds: the second click has to come within four seconds of the first, or the button
 * asks anew.
 */
const SURE_MS = 4000;

/** Asks once, and forgets that it did. */
function RemoveButton({ title, onRemove }: { title: string; onRemove: () => unknown }) {
  const [asks, setAsks] = useState(false);
  // Runs when the question is put and takes it back after the wait. The cleanup clears the timer
  // if the button is gone by then, for instance because the step began to run or was removed.
  useEffect(() => {
    if (!asks) return;
    const timer = setTimeout(() => setAsks(false), SURE_MS);
    return () => clearTimeout(timer);
  }, [asks]);
  // One button plays both parts: the first click only changes its look and label, and the click
  // after that calls onRemove. The tooltip names the step throughout, so it is clear what would
  // go.
  return (
    <Button
      variant={asks ? 'destructive' : 'ghost'}
      size="xs"
      title={`Remove “${title}” from the plan`}
      onClick={() => (asks ? onRemove() : setAsks(true))}
      className="ml-auto"
    >
      <Trash2 aria-hidden="true" />
      {asks ? 'Remove it?' : 'Remove'}
    </Button>
  );
}
