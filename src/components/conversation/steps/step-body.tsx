'use client';

import { Check, X } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { verifyViewOf } from '@/common/apps/verify-result';
import { toAgentAsk } from '@/common/cards/ai-request';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { RESOURCE_LABEL, stepResource } from '@/common/steps/step-resource.pure';
import { formatDuration } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { ConnectionChip } from '@/src/components/connections/connection-mark';
import { stepConnection } from '@/src/components/connections/step-connection.pure';
import { CopyButton, cn, FoldMark } from '@/src/components/kit';
import { AnsweredAskCard } from './answered-ask-card';
import { readBrimletStep, type StepReceipt } from './brimlet-steps.pure';
import { StepDiffView, StepFileHeader, StepReadView } from './step-file-views';
import { isFileReadStep, isImageFilePath, stepFilePath, stepFilePaths } from './step-files.pure';
import { pageLookOfStep, stepOutcome } from './step-outcome.pure';
import { buildDiffLines, echoesOutput, type LoadStepDetail, readStep } from './step-reading.pure';
import { SubagentView } from './subagent-view';
import { stepSubagent } from './subagents.pure';
import { OutcomeView, PageCheckView } from './turn-outcome';
import { VerifyResultView } from './verify-result-view';

/**
 * Steps that took less than this show no duration.
 */
const WORTH_TELLING_MS = 1_000;

/** What an opened step shows, with the part of its record that lists leave out. */
export function StepBody({
  step,
  onLoadStepDetail,
  cwd,
}: {
  step: ConversationStep;
  /**
   * Without it the step is shown as given, and nothing is loaded. Pass a stable function: a new
   * one starts another read.
   */
  onLoadStepDetail?: LoadStepDetail;
  cwd?: string | null;
}) {
  const { detail, state, retry } = useStepDetail(step, onLoadStepDetail);
  // If a time is missing and this becomes NaN, or if it is negative, the comparison with
  // WORTH_TELLING_MS fails and no duration appears.
  const time = readTime(detail.ended_at) - readTime(detail.started_at);
  // From a minute on, milliseconds are rounded away: 61,499 becomes 61,000 and 61,500 becomes
  // 62,000. Shorter times are passed on exactly.
  const took = time < 60_000 ? time : Math.round(time / 1000) * 1000;
  return (
    <>
      <StepContent step={detail} cwd={cwd} />
      {took >= WORTH_TELLING_MS ? (
        <p className="mt-1 text-2xs text-faint">Took {formatDuration(took)}</p>
      ) : null}
      {state === 'loading' ? <p className="py-1 text-faint text-xs">Loading…</p> : null}
      {state === 'failed' ? (
        <p className="flex items-center gap-2 py-1 text-muted-foreground text-xs">
          Couldn’t load the full record.
          <button type="button" onClick={retry} className="bm-focus rounded-sm text-link hover:underline">
            Try again
          </button>
        </p>
      ) : null}
    </>
  );
}

/**
 * Loads the full record of a step and merges it with the live one. Until it arrives, or if it
 * never does, the step from the list is what gets shown, so callers have something to render in
 * every state.
 */
function useStepDetail(step: ConversationStep, load: LoadStepDetail | undefined) {
  const [loaded, setLoaded] = useState<ConversationStep | null>(null);
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>(load ? 'loading' : 'ready');
  const latest = useRef(step);
  // Lets read use the newest step without depending on it. Otherwise each new step object would
  // start another load, even with the same id and status.
  latest.current = step;
  // Number of the newest request. An answer counts only while its own number is still this one.
  const request = useRef(0);

  // Serves the effect and the retry button alike. A retry takes a new number too, so it replaces
  // whatever was still under way.
  const read = useCallback(() => {
    if (!load) return;
    const own = ++request.current;
    setState('loading');
    load(latest.current).then(
      (found) => {
        // A later read has begun, or the step has changed or gone, so this answer would overwrite
        // newer state.
        if (own !== request.current) return;
        // Finding nothing is no failure: the step stays as it was given, without an error message.
        if (found) setLoaded(found);
        setState('ready');
      },
      () => own === request.current && setState('failed'),
    );
  }, [load]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a step that ended has more to tell
  useEffect(() => {
    read();
    return () => {
      // Moving the number on makes the pending answer stale, both on unmount and before the next
      // read.
      request.current++;
    };
  }, [read, step.id, step.status]);

  // Right after a switch, loaded may still hold the step before, hence the check of the id. Status
  // and title come from the live step, because the loaded copy can be older than the latest
  // change.
  const detail = loaded?.id === step.id ? { ...loaded, status: step.status, title: step.title } : step;
  return { detail, state, retry: read };
}

/**
 * The order matters: questions and Brimlet's own checks are told by ref_type and come before the
 * general views. File steps follow if they name a file, and everything else falls through to the
 * recorded view.
 */
function StepContent({ step, cwd }: { step: ConversationStep; cwd?: string | null }) {
  if (step.ref_type === 'local_ask') return <LocalAskStep step={step} />;
  // Null when the kind is another one or its output can't be read as such; the step is then shown
  // like any other.
  const found = foundIn(step.ref_type, step.output);
  if (found) return found;
  const named = stepFilePath(step.input);
  const edits = step.type === 'file_edit';
  if (named && (edits || isFileReadStep(step))) {
    // Falls back to the path as recorded when it can't be resolved against the working directory.
    const path = localArtifactPath(named, cwd) ?? named;
    return <FileStep step={step} path={path} edits={edits} />;
  }
  return <RecordedStep step={step} />;
}

/** What Brimlet's own look at the work found. */
export function foundIn(kind: unknown, output: ConversationStep['output']): ReactNode {
  if (kind === 'change_summary') return <OutcomeView whole outcome={stepOutcome({ output })} />;
  // False for other kinds, and empty when the output holds no verify result. Both go on to the
  // next check.
  const view = kind === 'verify' && verifyViewOf(output);
  if (view) return <VerifyResultView view={view} />;
  const page = kind === 'page_check' && pageLookOfStep({ output });
  return page ? <PageCheckView pageCheck={page} /> : null;
}

function FileStep({ step, path, edits }: { step: ConversationStep; path: string; edits: boolean }) {
  // An edited image has no lines to compare, so it gets the picture view below instead of a diff.
  const lines = edits && !isImageFilePath(path) ? buildDiffLines(step.input) : null;
  const { error, output } = readStep(step);
  const failed = step.status === 'failed';
  // Built once and used in one of two places: as the fallback of the read view, or, after a
  // failure, as the reason. A failed read shows no file view, so the text can't appear twice.
  const printed = output ? <Printed text={output} failed={failed} /> : null;
  return (
    <div className="space-y-2">
      <StepFileHeader path={path} />
      {stepFilePaths(step.input)
        .slice(1)
        .map((other) => (
          <StepFileHeader key={other} path={other} />
        ))}
      {edits && !isImageFilePath(path) ? (
        lines && <StepDiffView lines={lines} />
      ) : failed ? null : (
        <StepReadView step={step} path={path} fallback={printed} />
      )}
      {/* Most agents say there why it failed. */}
      {failed ? printed : null}
      {error && !(failed && echoesOutput(error, output)) ? <Printed text={error} failed /> : null}
    </div>
  );
}

/**
 * Shows whatever the record holds, each part only if it is there. Parts that tell the same thing
 * give way to each other: a receipt replaces the printed output, and so does a subagent's summary
 * or a verify result from the command.
 */
function RecordedStep({ step }: { step: ConversationStep }) {
  const { command, description, path, error, output, raw, ...read } = readStep(step);
  const sub = stepSubagent(step);
  // Null unless the command calls Brimlet, so other commands keep their plain output.
  const own = readBrimletStep(command, output);
  // A result recorded with the step goes before one parsed from the command's output.
  const verify = read.verify ?? own?.verify;
  const resource = stepResource(step);
  const connection = stepConnection(step);
  return (
    <div className="space-y-2">
      {connection ? <ConnectionChip connection={connection} /> : null}
      {sub ? <SubagentView sub={sub} /> : null}
      {resource ? (
        <p className="text-muted-foreground text-xs">
          {RESOURCE_LABEL[resource.kind]}: {resource.label}
          {resource.detail ? ` — ${resource.detail}` : ''}
        </p>
      ) : null}
      {description ? <p className="text-muted-foreground">{description}</p> : null}
      {path ? <p className="break-all font-mono text-muted-foreground text-xs">{path}</p> : null}
      {verify ? <VerifyResultView view={verify} /> : null}
      {command ? <CommandLine command={command} /> : null}
      {error && !echoesOutput(error, output) ? <Printed text={error} failed /> : null}
      {own?.receipt || own?.error ? (
        <Receipt receipt={own} />
      ) : output && !sub?.summary && !own?.verify ? (
        <Printed text={output} failed={step.status === 'failed'} />
      ) : null}
      {raw && !sub ? <Printed text={raw} /> : null}
    </div>
  );
}

/** That Brimlet did what it was told, or why not: its answer was written for the agent. */
function Receipt({ receipt: { ok, subject, error } }: { receipt: StepReceipt }) {
  // Ok is never null here: a receipt needs true, and an error is set only for false.
  const Icon = ok ? Check : X;
  return (
    <p className="flex items-start gap-1.5">
      <Icon
        role="img"
        aria-label={ok ? 'Done' : 'Failed'}
        className={cn('mt-0.5 size-3.5 shrink-0', ok ? 'text-success' : 'text-danger')}
      />
      <span className="min-w-0 break-words text-muted-foreground">{error ?? subject ?? 'Done'}</span>
    </p>
  );
}

/** The command stays folded: the title has said what it is for. */
export function CommandLine({ command }: { command: string }) {
  const [open, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex items-center gap-1 rounded-sm text-faint text-xs hover:text-foreground"
      >
        Command
        <FoldMark open={open} className="size-3" />
      </button>
      {open ? (
        <div className="mt-1 flex items-start gap-1 rounded-lg border bg-sunken py-1.5 pr-1 pl-3">
          <pre className="min-w-0 flex-1 whitespace-pre-wrap break-words py-0.5 font-mono text-xs leading-relaxed">
            <span aria-hidden="true" className="select-none text-faint">
              ${' '}
            </span>
            {command}
          </pre>
          <CopyButton text={command} iconOnly />
        </div>
      ) : null}
    </div>
  );
}

/**
 * In characters. Longer output is cut and ends in an ellipsis, which keeps a huge log from being
 * put on the page whole.
 */
const MOST_PRINTED = 60_000;

/**
 * A failure only tints the border; the text looks the same either way.
 */
const Printed = ({ text, failed = false }: { text: string; failed?: boolean }) => (
  <pre
    className={cn(
      'max-h-[260px] overflow-auto whitespace-pre-wrap break-words rounded-lg border bg-sunken px-3 py-2 font-mono text-muted-foreground text-xs leading-relaxed',
      failed && 'border-danger/30',
    )}
  >
    {text.length > MOST_PRINTED ? `${beginningOf(text, MOST_PRINTED)}…` : text}
  </pre>
);

/** A question that an agent put while it worked, from the record of its step. */
function LocalAskStep({ step }: { step: ConversationStep }): ReactNode {
  const { input, output, status } = step;
  // Input and output are loosely typed records. Anything but a string counts as missing, so an
  // object never reaches the card as text.
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  const ask = toAgentAsk({
    id: step.ref_id || step.id,
    type: text(input?.askType) ?? 'input',
    title: step.title ?? undefined,
    message: text(input?.message),
    options: input?.options,
    metadata: input?.metadata as Record<string, unknown> | null,
  });
  // The record doesn't make a question that the card could show.
  if (!ask) return null;
  const said = text(output?.output) ?? null;
  // Only a completed step has an answer. For a cancelled one, the same text goes below the card,
  // behind the line that says how it ended.
  const answered = status === 'completed';
  return (
    <div className="space-y-1.5">
      <AnsweredAskCard
        ask={ask}
        answer={answered ? said : null}
        answerSource={answered ? 'recorded' : 'unknown'}
      />
      {status === 'cancelled' ? (
        <p className="text-muted-foreground text-xs">
          {output?.resolution === 'timeout' ? 'This request timed out.' : 'This request was cancelled.'}{' '}
          {said}
        </p>
      ) : null}
    </div>
  );
}
