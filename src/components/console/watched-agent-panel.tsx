'use client';

import { Square } from 'lucide-react';
import Link from 'next/link';
import { useRouter } from 'next/navigation';
import { useEffect, useRef } from 'react';
import { toast } from 'sonner';
import type { ConsoleApp, ConsoleAsk } from '@/common/daemon/console';
import { firstText } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { ConversationArtifact, ConversationStep } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { entityHref } from '@/src/components/common/page-links.pure';
import { brimletAreaOf } from '@/src/components/conversation/steps/brimlet-steps.pure';
import { stepFilePaths } from '@/src/components/conversation/steps/step-files.pure';
import { readStep } from '@/src/components/conversation/steps/step-reading.pure';
import { StepLine } from '@/src/components/conversation/steps/step-row';
import { SubtaskArtifacts } from '@/src/components/files/subtask-artifacts';
import { Button, cn, useBusy } from '@/src/components/kit';
import { isIdle } from '@/src/components/kit/use-return-focus';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AskAnswerCard } from './ask-answer-card';
import { stopPath, talkHref, type Watchable } from './console.pure';
import { hudElapsed } from './guidance.pure';
import { PauseAll } from './pause-all';
import { RunIdentity } from './run-identity';

/**
 * Shows one running agent in a side panel: a header with its name and counts, its question if it
 * has one, its steps, what it made, and buttons to stop it or pause all. Steps and artifacts are
 * fetched by the run's `traceRunId`; a run without one gets an explanation and, where there is
 * one, a link to its conversation. Answering, stopping and pausing all report through `onChanged`,
 * since the panel holds no run state itself. This limit cuts only the list that is drawn: of 130
 * steps the last 100 appear, while the header still counts 130.
 */
const MOST_STEPS = 100;

/** "09:05" has room beside each step, whatever the language. */
const CLOCK = new Intl.DateTimeFormat('en', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
/**
 * An unreadable time leaves the column blank. The check has to come first, because `format` throws
 * a RangeError on NaN and would take the whole panel down.
 */
const clockOf = (at: string) => {
  const time = readTime(at);
  return Number.isNaN(time) ? '' : CLOCK.format(time);
};

/** What the recorded attempt of a plan's step did and made so far. */
function useAttempt(runId: string | undefined) {
  // Hooks have to run on every render in the same order, so a run without an id hands on a missing
  // path here instead of skipping the two fetches.
  const steps = useQuarnFetch(runId && to('/project-subtask-runs/:runId/steps', { runId }), {
    reads: listOf(ConversationStep),
  });
  const artifacts = useQuarnFetch(runId && to('/project-subtask-runs/:runId/artifacts', { runId }), {
    reads: listOf(ConversationArtifact),
  });
  // Until there is data both read as empty lists, so the panel can count and map them without a
  // check of its own.
  return { steps: steps.data ?? [], artifacts: artifacts.data ?? [] };
}

/** One agent closely: what it does step by step, what it made, and what it asks. */
export function WatchedAgentPanel({
  projectId,
  run,
  app,
  now,
  ask,
  onChanged,
}: Watchable & {
  projectId: string;
  /**
   * Without it the heading falls back to the task's title, then to "Planning the work", and the
   * identity line below is drawn `bare`.
   */
  app?: ConsoleApp;
  /**
   * The moment up to which the elapsed time is told; the panel has no timer of its own.
   */
  now: number;
  /**
   * Its id is the key of the answer card, so a new question starts with a fresh card instead of
   * the state of the last one.
   */
  ask?: ConsoleAsk;
  /**
   * Handed to the answer card and to both footer buttons.
   */
  onChanged: () => void;
}) {
  const { traceRunId, taskTitle, startedAt } = run;
  // `traceRunId` decides between the two forms of the panel: with it there are steps to show,
  // without it the list stays empty and the text points to the conversation.
  const { steps, artifacts } = useAttempt(traceRunId);
  const talk = talkHref(projectId, run);
  const router = useRouter();
  const panel = useRef<HTMLElement>(null);
  // Whoever opened it to answer can begin to.
  useEffect(() => {
    // The empty dependency list makes this run once, on mount: a question that arrives later
    // doesn't pull the focus through here. With no form on show the lookup finds nothing and the
    // focus stays put.
    if (isIdle()) panel.current?.querySelector<HTMLElement>('form input')?.focus();
  }, []);
  // A set, so that a file counts once however often it was edited: edits of a.ts, a.ts and b.ts
  // make 2. It reads all the steps, including those too old to be drawn.
  const files = new Set(
    steps.flatMap(({ type, input }) => (type === 'file_edit' ? stepFilePaths(input) : [])),
  );
  // Without a recorded run only the elapsed time is told, as a count of 0 steps would say
  // something untrue about an agent that answers in the thread. Empty entries are dropped before
  // the header joins them.
  const facts = [
    ...(traceRunId ? [plural(steps.length, 'step'), `${plural(files.size, 'file')} touched`] : []),
    hudElapsed(startedAt, now),
  ];
  return (
    <aside
      ref={panel}
      aria-label="The agent you watch"
      className="flex w-80 shrink-0 flex-col border-l bg-background min-[100rem]:w-96"
    >
      <header className="space-y-2 border-b px-4 py-4">
        <h2 className="truncate font-semibold text-base">{app?.name ?? taskTitle ?? 'Planning the work'}</h2>
        <RunIdentity compact bare={!app} run={run} />
        <p className="text-faint text-xs tabular-nums">{facts.filter(Boolean).join(' · ')}</p>
      </header>
      {ask ? (
        <AskAnswerCard
          key={ask.id}
          projectId={projectId}
          ask={ask}
          onAnswered={onChanged}
          className="border-b"
        />
      ) : null}
      {/* Turned upside down, a list that grows stays at its newest line. */}
      <div className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto px-4 py-4">
        <div className="mb-auto space-y-5">
          <section>
            <h3 className="mb-1 font-medium text-faint text-xs">What it is doing, step by step</h3>
            {steps.slice(-MOST_STEPS).map((step) => (
              <div key={step.id} className="flex gap-2">
                <time
                  dateTime={step.created_at}
                  className="w-10 shrink-0 text-faint text-xs tabular-nums leading-7"
                >
                  {clockOf(step.created_at)}
                </time>
                <div className="min-w-0 flex-1">
                  <StepLine step={step} />
                  <StepTool step={step} />
                </div>
              </div>
            ))}
            {steps.length === 0 ? (
              <p className="text-muted-foreground">
                {traceRunId
                  ? 'It has just started. The first step shows up here as soon as it does something.'
                  : 'This one is answering in the thread rather than working a step, so there is no step list. What it says lands in the conversation.'}
              </p>
            ) : null}
            {talk && !traceRunId ? (
              <Button asChild size="xs" variant="outline" className="mt-2">
                <Link href={talk}>Open the conversation</Link>
              </Button>
            ) : null}
          </section>
          <SubtaskArtifacts
            artifacts={artifacts}
            heading="Produced in this session"
            onOpenEntity={(type, id) => router.push(entityHref(projectId, type, id))}
          />
        </div>
      </div>
      <footer className="flex shrink-0 flex-wrap gap-2 border-t px-4 py-3">
        <StopAgent path={stopPath(run)} onStopped={onChanged} />
        <PauseAll size="xs" projectId={projectId} onPaused={onChanged} />
      </footer>
    </aside>
  );
}

/** What the agent did it with: a tool of its own, or Brimlet. */
function StepTool({ step }: { step: ConversationStep }) {
  // The area read from the step's command wins over the tool named in its input. Only an area gets
  // the picture; a tool's name is set in monospace instead. With neither, the step gets no second
  // line.
  const area = brimletAreaOf(readStep(step).command);
  const tool = area ?? firstText(step.input?.brimlet_tool);
  if (!tool) return null;
  return (
    <p className="-mt-1 mb-1 flex items-center gap-1 pl-6 text-2xs text-faint">
      {area ? (
        // biome-ignore lint/performance/noImgElement: a mark of a few pixels
        <img src="/brimlet.png" alt="Brimlet" width={12} height={12} />
      ) : null}
      <span className={cn('truncate', !area && 'font-mono')}>{tool}</span>
    </p>
  );
}

/**
 * Takes the path ready-made: a run that can't be stopped has none, which disables the button.
 */
function StopAgent({ path, onStopped }: { path: ReturnType<typeof stopPath>; onStopped: () => void }) {
  const call = useQuarnAction();
  const [stopping, stop] = useBusy(async () => {
    // The disabled button already prevents this; the check also narrows `path` for the call.
    if (!path) return;
    const reply = await call({ path, method: 'POST' });
    // This panel leaves with the run.
    if (reply.ok) toast.success('Stopped. What it had already saved is still there.');
    else toast.error(reply.error.message || 'It couldn’t be stopped. Try again.');
    // Called after a refusal as well, so the owner hears of either outcome.
    onStopped();
  });
  return (
    <Button size="xs" variant="outline" disabled={!path || stopping} onClick={() => void stop()}>
      <Square aria-hidden="true" className="size-3 fill-current" />
      {stopping ? 'Stopping…' : 'Stop this agent'}
    </Button>
  );
}
