'use client';

import { useEffect, useState } from 'react';
import { extensionOf } from '@/common/files/extensions.pure';
import type { TaskArtifact } from '@/src/actions/task-records';
import { getFileIcon } from '@/src/components/common/file-icons';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { cn, ErrorNote, Skeleton } from '@/src/components/kit';
import { readPreviewText } from './preview-builders';

/** Colouring more than this would hold up the page for nothing: nobody reads it here. */
const MOST_COLOURED = 60_000;

/** A text or program with its colours. Its frame scrolls, the page around it stays where it is. */
export function CodePreview({
  artifact,
  embedded = false,
  maxHeight = '24rem',
  className,
}: {
  artifact: Pick<TaskArtifact, 'name' | 'url'>;
  /** Inside something that names the file already. */
  embedded?: boolean;
  maxHeight?: string;
  className?: string;
}) {
  const [text, setText] = useState<string | null>(null);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    let overtaken = false;
    setText(null);
    setFailed(false);
    readPreviewText(artifact).then(
      (read) => overtaken || setText(read),
      () => overtaken || setFailed(true),
    );
    return () => {
      overtaken = true;
    };
  }, [artifact]);

  return (
    <div className={cn('min-w-0', className)}>
      {embedded ? null : (
        <p className="mb-1.5 flex items-center gap-2 font-medium text-sm">
          {getFileIcon(artifact.name)}
          <span className="truncate">{artifact.name}</span>
        </p>
      )}
      {failed ? (
        <ErrorNote reason={`${artifact.name} couldn’t be read. Open it in its own app instead.`} />
      ) : null}
      {text === null && !failed ? <Skeleton className="h-24" /> : null}
      {text === null ? null : <CodeText text={text} name={artifact.name} maxHeight={maxHeight} />}
    </div>
  );
}

export function CodeText({ text, name, maxHeight }: { text: string; name: string; maxHeight?: string }) {
  const frame = 'overflow-auto rounded-lg border bg-sunken';
  if (text.length > MOST_COLOURED) {
    return (
      <pre className={cn(frame, 'p-3 font-mono text-xs leading-relaxed')} style={{ maxHeight }}>
        {text}
      </pre>
    );
  }
  return (
    <div className={cn(frame, '[&_pre]:rounded-none [&_pre]:border-0')} style={{ maxHeight }}>
      <MarkdownView compact content={fenced(text, extensionOf(name) || 'text')} />
    </div>
  );
}

/** As a block of markdown; its fence is longer than any inside the text. */
function fenced(text: string, language: string): string {
  const longest = Math.max(2, ...Array.from(text.matchAll(/`{3,}/g), ([run]) => run.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}
