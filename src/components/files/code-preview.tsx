'use client';

import { extensionOf } from '@/common/files/extensions.pure';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { cn } from '@/src/components/kit';
import { EMPTY, readPreviewText } from './preview-content';
import { PreviewNote, type PreviewProps, PreviewRead, usePreview } from './preview-state';

/** Colouring more than this would hold up the page for nothing: nobody reads it here. */
const MOST_COLOURED = 60_000;
/**
 * Passed on as the reading limit for a full view. It is far above the colouring limit, so a text
 * between the two is shown as read, but without colours.
 */
const MOST_READ = 1024 * 1024;
const BRIEF_LINES = 14;

/** A text or program with its colours. */
export function CodePreview({ maxHeight, ...props }: PreviewProps & { maxHeight?: string }) {
  const { artifact, brief, asked, className } = props;
  // A brief view asks for at most 4,000, as it shows only a few lines anyway.
  const reading = usePreview(props, () => readPreviewText(artifact, brief ? 4_000 : MOST_READ, { asked }));
  return (
    <PreviewRead reading={reading}>
      {({ text, whole }) => {
        if (!text.trim()) return <PreviewNote>{EMPTY}</PreviewNote>;
        // The limit given to `split` drops the lines after the 14th instead of leaving them in the
        // last piece.
        const shown = brief ? text.split('\n', BRIEF_LINES).join('\n') : text;
        return (
          <div className={className}>
            <CodeText
              text={shown}
              name={artifact.name}
              maxHeight={maxHeight}
              className={
                brief
                  ? 'overflow-hidden rounded-none border-0 bg-transparent [&_.code-block-header]:hidden [&_pre]:bg-transparent'
                  : undefined
              }
            />
            {brief || whole ? null : (
              <p className="pt-2 text-muted-foreground text-xs">
                This is the beginning of a long file. Open it in its own app to read on.
              </p>
            )}
          </div>
        );
      }}
    </PreviewRead>
  );
}

/**
 * Also usable without a file to read: it needs only the text and a name, whose ending chooses the
 * language.
 */
export function CodeText({
  text,
  name,
  maxHeight,
  className,
}: {
  text: string;
  name: string;
  maxHeight?: string;
  className?: string;
}) {
  const frame = cn(
    'overflow-auto rounded-lg border bg-sunken',
    // Notes and letters: each of their paragraphs is one line.
    extensionOf(name) === 'txt' && 'wrap-anywhere whitespace-pre-wrap [&_:is(pre,code)]:whitespace-pre-wrap',
    className,
  );
  // Long text goes into a plain `pre` and skips the markdown view. The limit counts UTF-16 units,
  // so exactly 60,000 is still coloured.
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
  // The run of backticks that is longest decides. A text with a run of 4 gets a fence of 5, so the
  // inner run can't close the block early. The floor of 2 gives the usual fence of 3 when the text
  // has no such run, and keeps `Math.max` from returning -Infinity.
  const longest = Math.max(2, ...Array.from(text.matchAll(/`{3,}/g), ([run]) => run.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}
