/*
 * Shows one run: its outcome, its pictures, the files it wrote and a folding log for each step.
 * The run comes in whole as a record, and the only state held here is which picture address failed
 * to load. Opening a file or the run's folder is handed on to the desktop side. The small helpers
 * for time, duration and status mark are exported because the history tab shows the same facts.
 */
import { ChartNoAxesColumn, ChevronRight, CircleCheck, CircleX, FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { getFilePreviewType } from '@/common/files/preview-kind.pure';
import type { AnalysisArtifact, AnalysisRunRecord, AnalysisRunStep } from '@/common/records/analysis';
import { formatUploadSize } from '@/common/text/byte-size.pure';
import { formatDuration } from '@/common/text/duration.pure';
import { openArtifact } from '@/src/components/files/artifact-open';
import { useLocalMedia } from '@/src/components/files/local-thumbnail';
import { Button, cn, EmptyState, ErrorNote, PathText, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * An undefined locale means the one the system or browser is set to.
 */
export const timeText = (time: string) =>
  new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/**
 * Whatever is neither running nor completed gets the cross. The icons are hidden from screen
 * readers, so the outcome has to be in words wherever it matters, as it is in the results header.
 */
export function RunMark({ status }: Pick<AnalysisRunRecord, 'status'>) {
  if (status === 'running') return <Spinner />;
  return status === 'completed' ? (
    <CircleCheck aria-hidden="true" className="size-4 shrink-0 text-success" />
  ) : (
    <CircleX aria-hidden="true" className="size-4 shrink-0 text-danger" />
  );
}

/**
 * Compares with undefined instead of testing for truth, so a duration of 0 is still formatted. The
 * empty text for an unknown one is dropped by the filter(Boolean) where the parts are joined in
 * this tab.
 */
export const durationOf = ({ durationMs }: { durationMs?: number }) =>
  durationMs === undefined ? '' : formatDuration(durationMs);

/**
 * Looked up by the run's status, so a new status needs its word here.
 */
const OUTCOME = { completed: 'Completed', failed: 'Failed', running: 'Running' };

/** What a run wrote, and how each of its steps went. */
export function ResultsTab({ run }: { run: AnalysisRunRecord | null }) {
  if (!run)
    return (
      <EmptyState icon={<ChartNoAxesColumn />} title="No results yet">
        Run a workflow and its outputs, logs and timings appear here.
      </EmptyState>
    );
  // Picked by file name alone, not by content. Pictures stay in the list of outputs as well, so
  // one that can't be drawn can still be opened from there.
  const pictures = run.artifacts.filter(({ name }) => getFilePreviewType(name) === 'image');
  const openFolder = async () => {
    // Without a desktop API there is no answer, and the click passes silently. Only an answer that
    // reports failure raises the message.
    const answer = await desktopApi()?.openLocalFolder(run.runPath);
    if (answer && !answer.success) toast.error('The folder couldn’t be opened. It may have been deleted.');
  };
  // A run still going may have no duration yet, and the filter keeps its header from showing an
  // empty place between two dots.
  return (
    <div className="space-y-5">
      <header className="flex items-start gap-2.5">
        <span className="mt-0.5">
          <RunMark status={run.status} />
        </span>
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-medium text-base">{run.workflowName}</h3>
          <p className="text-muted-foreground text-xs">
            {[OUTCOME[run.status], durationOf(run), timeText(run.startedAt)].filter(Boolean).join(' · ')}
          </p>
        </div>
        <Button size="sm" variant="outline" onClick={openFolder}>
          <FolderOpen aria-hidden="true" />
          Open run folder
        </Button>
      </header>
      {run.error ? <ErrorNote reason={run.error} /> : null}
      <section aria-label="Outputs" className="space-y-2">
        <h4 className="font-medium text-sm">Outputs</h4>
        {pictures.map((picture) => (
          <Picture key={picture.path} picture={picture} />
        ))}
        {run.artifacts.length > 0 ? (
          <ul className="divide-y rounded-lg border bg-surface">
            {run.artifacts.map(({ path, localPath, size }) => (
              <li key={path}>
                <button
                  type="button"
                  title="Open"
                  className="bm-focus flex w-full items-center gap-3 rounded-lg px-3 py-2 text-left hover:bg-accent"
                  onClick={() => openArtifact({ href: localPath, local: true })}
                >
                  <PathText className="flex-1 font-mono text-xs">{path}</PathText>
                  <span className="shrink-0 text-faint text-xs tabular-nums">{formatUploadSize(size)}</span>
                </button>
              </li>
            ))}
          </ul>
        ) : (
          <p className="text-muted-foreground text-sm">
            This run did not write any files to its output folders.
          </p>
        )}
      </section>
      <section aria-label="Steps" className="space-y-2">
        <h4 className="font-medium text-sm">Steps</h4>
        <div className="divide-y rounded-lg border bg-surface">
          {run.steps.map((step, at) => (
            <StepLog key={step.id} number={at + 1} step={step} />
          ))}
        </div>
      </section>
    </div>
  );
}

/** A chart is there to be looked at, not to be opened. What can't be drawn here stands in the list below alone. */
function Picture({ picture: { name, localPath } }: { picture: AnalysisArtifact }) {
  // Turns the path on disk into an address the page can draw. There may be none, and then nothing
  // is rendered.
  const address = useLocalMedia(localPath);
  // Remembers the address that failed, not just that one did. When the address changes, the two no
  // longer match and the picture gets another try without any reset.
  const [broken, setBroken] = useState<string | null>(null);
  // Stands after both hooks, since React needs them called in the same order on every render.
  if (!address || address === broken) return null;
  return (
    <div className="rounded-lg border bg-white p-2">
      {/* biome-ignore lint/performance/noImgElement: a data address */}
      <img
        src={address}
        alt={name}
        onError={() => setBroken(address)}
        className="mx-auto max-h-96 object-contain"
      />
    </div>
  );
}

/**
 * Partial on purpose of the lookup below: a status without a tone here falls back to the muted
 * colour.
 */
const TONE: Partial<Record<AnalysisRunStep['status'], string>> = {
  completed: 'text-success',
  failed: 'text-danger',
};

/**
 * The browser's own details element does the folding, so no state is needed for it. Summary,
 * output and errors each appear only if there is text; a step with none of them opens to an empty
 * body.
 */
function StepLog({ number, step }: { number: number; step: AnalysisRunStep }) {
  const { name, status, summary, stdout, stderr } = step;
  return (
    <details className="group">
      <summary className="bm-focus flex list-none items-center gap-2 rounded-lg px-3 py-2 text-sm">
        <ChevronRight
          aria-hidden="true"
          className="size-3.5 shrink-0 text-faint transition-transform group-open:rotate-90"
        />
        <span className="text-faint tabular-nums">{number}</span>
        <span className="min-w-0 flex-1 truncate">{name}</span>
        <span className={cn('shrink-0 text-xs', TONE[status] ?? 'text-muted-foreground')}>
          {[status, durationOf(step)].filter(Boolean).join(' · ')}
        </span>
      </summary>
      <div className="space-y-2 px-3 pb-3">
        {summary ? <p className="text-muted-foreground text-sm">{summary}</p> : null}
        {stdout ? <Output text={stdout} className="text-neutral-200" /> : null}
        {stderr ? <Output text={stderr} className="text-amber-300" /> : null}
      </div>
    </details>
  );
}

/**
 * The height is capped, so a long log scrolls inside its own box and doesn't push the other steps
 * away.
 */
const Output = ({ text, className }: { text: string; className: string }) => (
  <pre
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    tabIndex={0}
    className={cn(
      'bm-focus max-h-72 overflow-auto rounded-md bg-neutral-900 p-3 font-mono text-xs',
      className,
    )}
  >
    {text}
  </pre>
);
