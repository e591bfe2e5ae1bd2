'use client';

import { ArrowUpRight, ChevronRight, LoaderCircle, X } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { textOf } from '@/common/daemon/json.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { MessageMention } from '@/common/records/mention';
import { listOf, readAs } from '@/common/records/schema';
import { isSettledStep } from '@/common/steps/conversation-records';
import { RESOURCE_LABEL, stepResource } from '@/common/steps/step-resource.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useKeptState } from '@/src/components/common/kept-state';
import { isPanelTab } from '@/src/components/common/panel-tabs.pure';
import { ConnectionMark } from '@/src/components/connections/connection-mark';
import { stepConnection } from '@/src/components/connections/step-connection.pure';
import { MessageAttachments } from '@/src/components/conversation/thread/message-attachments';
import { getFileIcon } from '@/src/components/files/file-icons';
import { cn } from '@/src/components/kit';
import { entityOf } from './brimlet-steps.pure';
import { REFERENCE_ICON, stepTypeMeta, WORK_ICON } from './kind-meta';
import { StepBody } from './step-body';
import { isFileReadStep, stepFilePath } from './step-files.pure';
import { displayStepTitle, editLineCounts, type LoadStepDetail, readStep } from './step-reading.pure';
import { subagentName } from './subagent-view';
import { stepSubagent } from './subagents.pure';
import { useStepRecord } from './use-step-record';
import { kindOfStep } from './work-log.pure';

/**
 * Without `onOpenEntity` the row has no arrow to a record. Without `onLoadStepDetail` a row opens
 * only for what its step already carries.
 */
export interface StepRowProps {
  step: ConversationStep;
  onOpenEntity?: (type: string, id: string) => void;
  onLoadStepDetail?: LoadStepDetail;
  cwd?: string | null;
}

/** One step as a sentence; what it did in detail shows when it is opened. */
export const StepLine = memo(function StepRow({ step, onOpenEntity, onLoadStepDetail, cwd }: StepRowProps) {
  // The key carries the step's id, so rows of different steps keep their open state apart.
  const [open, setOpen] = useKeptState(`step:${step.id}`, false);
  // Adding up what changed went well, whatever the checks before it found.
  const failed = step.status === 'failed' && step.ref_type !== 'change_summary';
  const resource = stepResource(step);
  // The record is looked up only when there is a handler to open it with.
  const record = onOpenEntity ? entityOf(step) : null;
  // Only a record whose type is also a panel tab gets the arrow button; for other types the row
  // shows none.
  const entity = record && isPanelTab(record.type) ? record : null;
  // When there is nothing to open, the button is disabled, `aria-expanded` is left out and the
  // chevron isn't drawn, so the row reads as a plain sentence.
  const opens = hasDetail(step, Boolean(onLoadStepDetail));
  const sub = stepSubagent(step);
  // A subagent goes before the bridge label. With three actions the chip reads its name and "· 3";
  // with none it is the name alone. For any other step this is false, and no chip is drawn.
  const helper = sub
    ? `${subagentName(sub)}${sub.actionCount > 0 ? ` · ${sub.actionCount}` : ''}`
    : step.ref_type === 'bridge' && 'Cloud agent';
  const notDone = wordForUndone(step);
  // These count whole texts, not a minimal difference: two old lines replaced by three new ones
  // show as +3 −2, even if some are the same. A side with zero is left out, and null hides both.
  const edit = step.type === 'file_edit' ? editLineCounts(step.input) : null;

  return (
    <div>
      <div className="group/step flex min-h-7 items-center gap-1">
        <button
          type="button"
          disabled={!opens}
          aria-expanded={opens ? open : undefined}
          onClick={() => setOpen(!open)}
          className={cn(
            'bm-focus flex min-w-0 items-center gap-2 rounded-sm py-1 pr-1 text-left text-muted-foreground text-sm',
            opens && 'hover:text-foreground',
            open && 'text-foreground',
          )}
        >
          <span aria-hidden="true" title={stepTypeMeta(step.type).label} className="flex shrink-0">
            <StepIcon step={step} />
          </span>
          <span title={displayStepTitle(step)} className={cn('truncate', failed && 'text-foreground')}>
            {displayStepTitle(step)}
          </span>
          {failed ? (
            <X role="img" aria-label="Failed" className="size-3.5 shrink-0 text-danger" strokeWidth={2.5}>
              <title>This step didn't come back clean — open it to see why</title>
            </X>
          ) : null}
          {notDone ? <span className="shrink-0 text-2xs text-warning">{notDone}</span> : null}
          {isSettledStep(step) ? null : (
            <LoaderCircle aria-label="Under way" className="size-3 shrink-0 animate-spin text-link" />
          )}
          {opens ? (
            <ChevronRight
              aria-hidden="true"
              className={cn(
                'size-3.5 shrink-0 text-faint opacity-0 transition group-focus-within/step:opacity-100 group-hover/step:opacity-100',
                open && 'rotate-90 opacity-100',
              )}
            />
          ) : null}
        </button>
        {helper ? (
          <span className="inline-flex h-5 min-w-0 max-w-48 shrink-0 items-center rounded-sm bg-muted px-1.5 text-2xs text-muted-foreground">
            <span className="truncate">{helper}</span>
          </span>
        ) : null}
        {edit ? (
          <span className="shrink-0 text-2xs tabular-nums">
            {edit.added > 0 ? <span className="text-success">+{edit.added}</span> : null}{' '}
            {edit.removed > 0 ? <span className="text-danger">−{edit.removed}</span> : null}
          </span>
        ) : null}
        {resource ? (
          <span
            title={`${RESOURCE_LABEL[resource.kind]}: ${resource.label}${resource.detail ? ` — ${resource.detail}` : ''}`}
            className="inline-flex h-5 min-w-0 max-w-48 items-center gap-1 rounded-sm bg-muted px-1.5 text-2xs text-muted-foreground"
          >
            <span className="text-faint">{RESOURCE_LABEL[resource.kind]}</span>
            <span className="truncate">{resource.label}</span>
          </span>
        ) : null}
        {entity ? (
          <button
            type="button"
            title={entity.label}
            aria-label={entity.label}
            onClick={() => onOpenEntity?.(entity.type, entity.id)}
            className="bm-focus grid size-6 shrink-0 place-items-center rounded-sm text-faint hover:bg-accent hover:text-foreground"
          >
            <ArrowUpRight aria-hidden="true" className="size-3.5" />
          </button>
        ) : null}
      </div>
      {isAnsweredAsk(step) ? <Answer step={step} onLoadStepDetail={onLoadStepDetail} /> : null}
      {open ? (
        <div className="mt-1 mb-2.5 pl-6">
          <StepBody step={step} onLoadStepDetail={onLoadStepDetail} cwd={cwd} />
        </div>
      ) : null}
    </div>
  );
});

/** What was never done, or not to its end, doesn't read like the rest. A question tells of that itself. */
function wordForUndone({ status, ref_type }: ConversationStep): string | null {
  // Only a cancelled step gets a word here; a failed one has its cross instead. The question has
  // to be ruled out first, or it would read "Stopped" as well.
  if (status !== 'cancelled' || ref_type === 'local_ask') return null;
  return ref_type === 'bridge' ? 'Denied' : 'Stopped';
}

/** A question that an agent put while it worked, and that its owner has answered. */
export const isAnsweredAsk = ({ ref_type, status }: ConversationStep) =>
  ref_type === 'local_ask' && status === 'completed';

/**
 * Picks from a step's record just what the answer shows. A step without output gives that missing
 * value back instead of an empty answer.
 */
const answerIn = ({ output }: ConversationStep) =>
  output && { words: textOf(output.output), files: readAs(listOf(MessageMention), output.mentions) };

/**
 * Stands outside the part that opens, so the owner's answer can be read while the row is closed.
 */
function Answer({ step, onLoadStepDetail }: Pick<StepRowProps, 'step' | 'onLoadStepDetail'>) {
  // This hook has to run before the early return below, because React needs the same hooks in the
  // same order on every render.
  const answer = useStepRecord('answer', step, onLoadStepDetail, answerIn);
  if (!answer) return null;
  // The default covers only undefined `files`, so that the attachments still get a list.
  const { words, files = [] } = answer;
  return (
    <div className="pb-1 pl-6">
      {words ? <p className="whitespace-pre-wrap break-words">{words}</p> : null}
      <MessageAttachments mentions={files} />
    </div>
  );
}

/**
 * Decides whether the row can be opened. The checks that settle it at once come first, and the
 * step's full reading is made only when none of them holds.
 */
function hasDetail(step: ConversationStep, loads: boolean): boolean {
  // A question opens even with nothing recorded in it, and a file path is enough without any
  // output.
  if (stepFilePath(step.input) || step.ref_type === 'local_ask' || stepResource(step)) return true;
  if (stepSubagent(step)) return true;
  // A description alone doesn't make a row open: it isn't asked for here, and `raw` leaves it out
  // too. With a loader, only an undefined `output` counts as left out; null means that there was
  // none.
  const { command, path, output, error, raw } = readStep(step);
  // Lists leave the output out: whatever ran may have said something.
  return Boolean(command || path || output || error || raw) || (loads && step.output === undefined);
}

/**
 * The most telling picture wins: the file's own icon, then the subagent, then the connection, then
 * the kind of reference, and at last the kind of work.
 */
function StepIcon({ step }: { step: ConversationStep }): ReactNode {
  const path = stepFilePath(step.input);
  // A path alone isn't enough. A search with a `path` in its input only looked there, so it goes
  // on to the icons below. When a step changed several files, the first one gives the icon.
  if (path && (step.type === 'file_edit' || isFileReadStep(step))) return getFileIcon(fileNameOf(path));
  const sub = stepSubagent(step);
  if (sub) return <AgentMark agent={sub.agent} size={16} />;
  const connection = stepConnection(step);
  // The mark is told that it is running until the step has settled, the same test that shows the
  // row's spinner.
  if (connection) return <ConnectionMark connection={connection} size={16} running={!isSettledStep(step)} />;
  const reference = step.ref_type ?? '';
  // `Object.hasOwn` passes over names that every object inherits, such as "constructor", which a
  // plain lookup would find. It also bears out the `!` on the next line. A step without a
  // reference looks up the empty string.
  const Icon = Object.hasOwn(REFERENCE_ICON, reference)
    ? REFERENCE_ICON[reference]!
    : WORK_ICON[kindOfStep(step)];
  return <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />;
}
