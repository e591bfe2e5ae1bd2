'use client';

import { ExternalLink } from 'lucide-react';
import { wordsOnly } from '@/common/text/words-only.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { dedupeArtifacts, toDeliverable } from '@/src/components/files/deliverables.pure';
import { deliverableIcon } from '@/src/components/files/subtask-artifacts';
import { ErrorNote } from '@/src/components/kit';
import { useTaskArtifacts } from '@/src/components/tasks/use-task-records';

/** What a task made. Pages open in the browser; what lies on this computer is looked at in the app. */
export function TaskDeliverables({
  taskId,
  reading,
  onOpenInApp,
}: {
  /**
   * Hands the task to useTaskArtifacts, whose answer alone decides which of the four states below
   * is drawn.
   */
  taskId: string;
  /** What is said until the first answer. */
  reading: string;
  /**
   * Takes no argument: whichever row is clicked, the caller opens the task as a whole and not the
   * single file.
   */
  onOpenInApp: () => void;
}) {
  const { artifacts, loading, error, reload } = useTaskArtifacts(taskId);
  // A failed reload keeps the files already on hand; the note replaces the list only when there is
  // nothing to show. It comes before the loading check, so a retry that still carries the error
  // keeps the note.
  if (error && artifacts.length === 0) return <ErrorNote reason="Couldn’t load files." onRetry={reload} />;
  if (loading) return <p className="text-muted-foreground">{reading}</p>;
  // Reached only once loading is over without an error, so an empty list here really means no
  // files.
  if (artifacts.length === 0) {
    return <p className="text-muted-foreground">No files were attached to this one.</p>;
  }
  return (
    <ul className="divide-y rounded-lg border">
      {dedupeArtifacts(artifacts)
        .map(toDeliverable)
        .map((card) => {
          // A note wins over the chips, and an empty note does too, since ?? passes over only null
          // and undefined. Chips “PDF” and “2 pages” read “PDF · 2 pages”; no chips give an empty
          // string and no second line.
          const detail = card.note ?? card.chips.join(' · ');
          // Both conditions count: a card can have an href and still be local, and then it goes to
          // the app like one without any href.
          const onWeb = card.href !== null && !card.local;
          return (
            <li key={card.id}>
              <button
                type="button"
                onClick={() => (onWeb ? openExternalUrl(card.href) : onOpenInApp())}
                className="bm-focus flex w-full items-center gap-2.5 rounded-md px-3 py-2 text-left hover:bg-accent"
              >
                <span className="shrink-0">{deliverableIcon(card)}</span>
                <span className="min-w-0 flex-1">
                  <span className="block truncate">{card.title || 'Untitled'}</span>
                  {detail ? (
                    <span className="block truncate text-muted-foreground text-xs">{wordsOnly(detail)}</span>
                  ) : null}
                </span>
                {onWeb ? <ExternalLink aria-hidden="true" className="size-3.5 shrink-0 text-faint" /> : null}
              </button>
            </li>
          );
        })}
    </ul>
  );
}
