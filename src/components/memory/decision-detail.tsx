'use client';

import { ArrowLeft, FolderSearch } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import type { ArchitectureDecisionRow } from '@/common/records/project-memory';
import { readTime } from '@/common/text/relative-time.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { revealArtifact } from '@/src/components/files/artifact-open';
import { FileLinks } from '@/src/components/files/file-links';
import { Button, Mono, StatusPill } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * Shows one recorded decision to read: its title, status and dates, then its texts as Markdown,
 * and a button that reveals its file. The button is there only when the record has a file path and
 * the project's folder is known. A second date appears only when the update came more than 60
 * seconds after the recording: 45 seconds later shows nothing, two minutes later does.
 */
const dateOf = (time: string) => {
  const date = new Date(readTime(time));
  // A time that gives no valid date is shown as it came, where formatting it would print "Invalid
  // Date".
  return Number.isNaN(date.getTime()) ? time : date.toLocaleDateString(undefined, { dateStyle: 'medium' });
};

/** Its file is named right after it was recorded, which changes nothing about it. */
const RECORDING_MS = 60_000;

/** One decision as it was written down. */
export function DecisionDetail({
  decision: { id, projectId, title, status, context, decision, consequences, filePath, createdAt, updatedAt },
  folder,
  onBack,
}: {
  decision: ArchitectureDecisionRow;
  /** The project's, on this computer. */
  folder: string | null;
  onBack: () => void;
}) {
  const call = useQuarnAction();
  // Both values can be missing on the props, so the button checks them first and hands them over
  // as arguments.
  const reveal = async (path: string, project: string) => {
    // A decision from another computer has no file here yet: whoever reads it by itself writes it.
    await call({
      path: to('/projects/:projectId/architecture-decisions/:decisionId', { projectId, decisionId: id }),
    });
    // This has to wait for the call above: started together, the reveal could look for a file that
    // isn't written yet.
    await revealArtifact({ href: path, local: true }, project);
  };
  // The keys are the headings and their order is the order on screen. An empty text drops its
  // heading too: without consequences, only Context and Decision are shown.
  const sections = { Context: context, Decision: decision, Consequences: consequences };
  return (
    <article>
      <Button variant="ghost" size="xs" className="-ml-2 mb-3" onClick={onBack}>
        <ArrowLeft aria-hidden="true" />
        Decisions
      </Button>
      <h1 className="font-semibold text-2xl">{title}</h1>
      <p className="mt-2 flex flex-wrap items-center gap-2 text-muted-foreground text-xs">
        <StatusPill label={titleCase(status)} tone={status === 'accepted' ? 'success' : 'neutral'} />
        Recorded {dateOf(createdAt)}
        {readTime(updatedAt) - readTime(createdAt) > RECORDING_MS ? (
          <span>· updated {dateOf(updatedAt)}</span>
        ) : null}
      </p>
      <FileLinks cwd={folder}>
        {Object.entries(sections).map(([heading, text]) =>
          text ? (
            <section key={heading} className="mt-6">
              <h2 className="mb-1 font-medium text-faint text-xs">{heading}</h2>
              <MarkdownView content={text} />
            </section>
          ) : null,
        )}
      </FileLinks>
      {filePath && folder ? (
        <Button
          variant="outline"
          size="xs"
          title="Reveal in Finder"
          className="mt-6 max-w-full"
          onClick={() => void reveal(filePath, folder)}
        >
          <FolderSearch aria-hidden="true" />
          <Mono className="truncate">{filePath}</Mono>
        </Button>
      ) : null}
      <p className="mt-8 max-w-prose border-t pt-4 text-muted-foreground text-xs">
        Decision records are kept as written. If this stops being true, record a new decision that supersedes
        it rather than editing this one — that's what makes the log worth reading later.
      </p>
    </article>
  );
}
