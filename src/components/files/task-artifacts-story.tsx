'use client';

import { FolderOpen } from 'lucide-react';
import { useMemo } from 'react';
import { type ArtifactPreviewKind, artifactPreviewKind } from '@/common/files/preview-kind.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { readTime } from '@/common/text/relative-time.pure';
import { Button } from '@/src/components/kit';
import { ArtifactItem } from './artifact-item';
import { ArtifactCarousel } from './artifact-preview-grid';

/** What is shown at once, and how tall where there is room; everything else is a card that leads to it. */
const SECTIONS: readonly { title: string; kinds: readonly ArtifactPreviewKind[]; height?: number }[] = [
  { title: 'Preview', kinds: ['html'], height: 500 },
  { title: 'Videos', kinds: ['video'], height: 400 },
  { title: 'Audio', kinds: ['audio'], height: 72 },
  { title: 'Images', kinds: ['image'] },
  { title: 'PDF', kinds: ['pdf'], height: 500 },
  { title: 'Spreadsheets', kinds: ['spreadsheet'] },
  { title: 'Code Files', kinds: ['code'] },
  { title: 'Documents', kinds: ['document', 'markdown'] },
  { title: 'Other Files', kinds: ['generic', 'pptx'] },
];
/**
 * One number for two limits. "View all" needs more than three files in the whole task, and a
 * carousel shows its indicators only when its own section holds more than three. Exactly three
 * gets neither.
 */
const FEW = 3;

/** The files of a task under it, the newest of each kind first. */
export function TaskArtifactsStorySection({
  artifacts,
  onViewAllClick,
}: {
  artifacts: readonly TaskArtifact[];
  onViewAllClick?: () => void;
}) {
  // Sorting and grouping run again only when `artifacts` is another array, so a list changed in
  // place would keep its old sections.
  const sections = useMemo(() => {
    // A time that reads as NaN or nothing counts as 0. Without that the subtraction below could
    // give NaN, and the order would be unreliable; with it such files go behind the dated ones.
    const timeOf = ({ created_at }: TaskArtifact) => readTime(created_at) || 0;
    // Sorts a copy, because `sort` works in place and the array belongs to the caller. Files of
    // the same time keep the order they came in.
    const newest = [...artifacts].sort((a, b) => timeOf(b) - timeOf(a));
    // `filter` keeps the order, so one sort serves all sections. The order of sections is that of
    // `SECTIONS`, and those without files drop out. A kind has to be listed there for its files to
    // appear.
    return SECTIONS.map((section) => ({
      ...section,
      files: newest.filter((artifact) => section.kinds.includes(artifactPreviewKind(artifact))),
    })).filter(({ files }) => files.length > 0);
  }, [artifacts]);
  // Stands below `useMemo` because hooks must run in the same order on every render, also when
  // there is nothing to show.
  if (artifacts.length === 0) return null;
  return (
    <div className="@container space-y-3">
      <header className="flex h-6 items-center gap-1.5 text-xs">
        <FolderOpen aria-hidden="true" className="size-3.5 text-muted-foreground" />
        <h4 className="flex-1 font-medium">Files ({artifacts.length})</h4>
        {onViewAllClick && artifacts.length > FEW ? (
          <Button size="xs" variant="ghost" onClick={onViewAllClick}>
            View all
          </Button>
        ) : null}
      </header>
      {sections.map(({ title, files, height }) => (
        <section key={title} aria-label={title} className="space-y-1.5">
          <h5 className="text-2xs text-faint uppercase tracking-wide">
            {title} ({files.length})
          </h5>
          {height ? (
            files.map((artifact) => (
              <ArtifactItem
                key={artifact.id}
                embedded
                artifact={artifact}
                height={`min(${height}px, 80cqw)`}
                className="rounded-lg border"
              />
            ))
          ) : (
            <ArtifactCarousel
              showIndicators={files.length > FEW}
              items={files.map((artifact) => (
                <ArtifactItem key={artifact.id} artifact={artifact} viewMode="grid" />
              ))}
            />
          )}
        </section>
      ))}
    </div>
  );
}
