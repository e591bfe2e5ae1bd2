'use client';

import type { ReactNode } from 'react';
import { previewKindOf } from '@/common/files/preview-kind.pure';
import { cn } from '@/src/components/kit';
import { previewFor } from './artifact-content';
import { getFileIcon } from './file-icons';
import type { PreviewedFile } from './preview-content';

/** Recordings play where they stand; everything else is a picture of itself that leads to the whole. */
const PLAYS = ['video', 'audio'];

/** What is in a file, at a glance. */
export function PreviewPicture({
  file,
  title,
  onOpen,
  className,
}: {
  file: PreviewedFile;
  title: string;
  onOpen: () => void;
  className?: string;
}) {
  const Preview = previewFor(file);
  const frame = cn('relative h-36 overflow-hidden bg-surface', className);
  if (Preview && PLAYS.includes(previewKindOf(file))) {
    return (
      <div className={frame}>
        <Preview artifact={file} brief onEnlarge={onOpen} />
      </div>
    );
  }
  return (
    <div className={frame}>
      <div inert className="size-full overflow-hidden">
        {Preview ? (
          <Preview artifact={file} brief />
        ) : (
          <span className="grid size-full place-items-center">
            {getFileIcon(file.name, file.type === 'directory', false, 40)}
          </span>
        )}
      </div>
      <button
        type="button"
        aria-label={`Open ${title}`}
        onClick={onOpen}
        className="bm-focus -outline-offset-2 absolute inset-0 cursor-pointer transition-colors hover:bg-foreground/4"
      />
    </div>
  );
}

/** A file with what is in it. Its picture opens it here; its name asks where to open it. */
export function PreviewCard({
  file,
  title,
  caption,
  place,
  icon,
  onOpen,
  onChoose,
  className,
}: {
  file: PreviewedFile;
  title: string;
  caption: string;
  /** Where it is, in full. */
  place: string;
  icon: ReactNode;
  onOpen: () => void;
  onChoose: () => void;
  className?: string;
}) {
  return (
    <figure
      aria-label={title}
      className={cn('flex min-w-0 flex-col overflow-hidden rounded-lg border bg-surface', className)}
    >
      <PreviewPicture file={file} title={title} onOpen={onOpen} className="border-b" />
      <button
        type="button"
        title={place}
        onClick={onChoose}
        className="bm-focus -outline-offset-2 flex w-full items-center gap-2.5 px-3 py-2 text-left hover:bg-accent"
      >
        {icon}
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{title}</span>
          <span className="block truncate text-faint text-xs">{caption}</span>
        </span>
      </button>
    </figure>
  );
}
