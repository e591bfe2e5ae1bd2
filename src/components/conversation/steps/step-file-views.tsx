'use client';

import { FolderSearch } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { fileAddressOf, fileNameOf, parentPathOf } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { Picture } from '@/src/components/common/picture';
import { openArtifact, revealArtifact } from '@/src/components/files/artifact-open';
import { CodeText } from '@/src/components/files/code-preview';
import { FileReferenceIcon } from '@/src/components/files/file-reference-icon';
import { useLocalMedia } from '@/src/components/files/local-thumbnail';
import { readPreviewText } from '@/src/components/files/preview-content';
import { cn, PathText, Spinner } from '@/src/components/kit';
import {
  isImageFilePath,
  isMarkdownPath,
  parseReadOutput,
  stepFilePath,
  stepOutputText,
} from './step-files.pure';

/**
 * One mebibyte, the limit handed to the preview reader when a file is read again from disk.
 */
const MOST_READ = 1024 * 1024;

const openFile = (path: string) => void openArtifact({ href: path, local: true });

/** Names the file that a step was about; the name opens it. */
export function StepFileHeader({
  path,
  right,
  onOpen,
}: {
  path: string;
  right?: ReactNode;
  /**
   * Replaces opening the file itself when the name is clicked. The Finder button isn't affected.
   */
  onOpen?: () => void;
}) {
  const name = fileNameOf(path);
  const folder = parentPathOf(path);
  return (
    <div className="flex min-w-0 items-center gap-2">
      <FileReferenceIcon path={path} size={18} />
      <button
        type="button"
        title={`Open ${name}`}
        onClick={onOpen ?? (() => openFile(path))}
        className="bm-focus min-w-0 rounded-sm text-left hover:underline"
      >
        <span className="block truncate font-medium text-sm">{name}</span>
      </button>
      {folder ? (
        <PathText title={path} className="flex-1 font-mono text-2xs text-faint">
          {folder}
        </PathText>
      ) : (
        <span className="flex-1" />
      )}
      {right}
      <button
        type="button"
        title="Show in Finder"
        aria-label="Show in Finder"
        onClick={() => void revealArtifact({ href: path, local: true })}
        className="bm-focus grid size-6 shrink-0 place-items-center rounded-sm text-faint hover:bg-accent hover:text-foreground"
      >
        <FolderSearch aria-hidden="true" className="size-3.5" />
      </button>
    </div>
  );
}

/** So many lines are drawn at first: a new file of ten thousand isn't read here. */
const FIRST_LINES = 400;

/**
 * Looked up by the first character of a diff line. Any other character finds nothing, so unchanged
 * lines stay without a tint.
 */
const LINE = {
  '+': 'bg-(--bm-success-dot)/12',
  '-': 'bg-(--bm-danger-dot)/12',
} as Record<string, string | undefined>;
/**
 * The key is the hyphen from the diff, the value a real minus sign, as wide as the plus in most
 * fonts.
 */
const MARK = { '+': '+', '-': '−' } as Record<string, string | undefined>;

/**
 * Expects lines that begin with a mark and one more character before the text: "+ Pea" is drawn as
 * a plus and "Pea". An empty text becomes a space, so that its row keeps its height.
 */
export function StepDiffView({ lines }: { lines: readonly string[] }) {
  const [whole, setWhole] = useState(false);
  // Counted over all lines and not just the drawn ones, so the totals are right while the rest is
  // still hidden.
  const added = lines.filter((line) => line.startsWith('+')).length;
  const removed = lines.filter((line) => line.startsWith('-')).length;
  // Of 1,000 lines, 400 are drawn and the button offers the other 600. Once opened, the list stays
  // whole, and the button goes away.
  const shown = whole ? lines : lines.slice(0, FIRST_LINES);
  return (
    <div className="overflow-hidden rounded-lg border bg-sunken">
      <div className="flex items-center gap-2 border-b px-3 py-1 text-faint text-xs tabular-nums">
        <span className="flex-1">Changes</span>
        <span className="text-success">+{added}</span>
        <span className="text-danger">−{removed}</span>
      </div>
      <pre className="max-h-[340px] overflow-auto py-1.5 font-mono text-xs leading-[1.55]">
        <code className="block w-max min-w-full">
          {shown.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a recorded change stays as it is
            <span key={index} className={cn('flex pr-3', LINE[line[0] ?? ''])}>
              <span aria-hidden="true" className="w-7 shrink-0 select-none text-center text-faint">
                {MARK[line[0] ?? ''] ?? ''}
              </span>
              <span className="whitespace-pre">{line.slice(2) || ' '}</span>
            </span>
          ))}
        </code>
      </pre>
      {shown.length < lines.length ? (
        <button
          type="button"
          aria-expanded={false}
          onClick={() => setWhole(true)}
          className="bm-focus w-full border-t px-3 py-1.5 text-left text-link text-xs hover:bg-accent"
        >
          Show {lines.length - shown.length} more lines
        </button>
      ) : null}
    </div>
  );
}

interface ReadViewProps {
  /**
   * The id is needed besides the content: it makes the text view read the file again for another
   * step.
   */
  step: Pick<ConversationStep, 'id' | 'input' | 'output'>;
  /** When there is nothing to show of the file. */
  fallback: ReactNode;
  /**
   * Taken from the step's input if not given.
   */
  path?: string;
  /**
   * Used by pictures only; text is shown in place and has nothing to click.
   */
  onOpen?: () => void;
}

/** The file as the step read it. */
export function StepReadView({ step, fallback, path: given, onOpen }: ReadViewProps) {
  // A path that the caller has already resolved wins over the raw one in the record. With neither,
  // there is no file to show.
  const path = given ?? stepFilePath(step.input);
  if (!path) return fallback;
  // The path alone decides. A picture is loaded from its file, while text comes from the step's
  // output where that was kept.
  return isImageFilePath(path) ? (
    <PictureView path={path} fallback={fallback} onOpen={onOpen} />
  ) : (
    <TextView step={step} path={path} fallback={fallback} />
  );
}

const Opening = () => <Spinner label="Opening the file…" className="py-3 text-xs" />;

function PictureView({ path, fallback, onOpen }: { path: string; fallback: ReactNode; onOpen?: () => void }) {
  const address = useLocalMedia(path);
  // Holds the address that failed, not a flag. When the path leads to another address, that one
  // gets its own try without a reset.
  const [broken, setBroken] = useState<string | null>(null);
  // Undefined means still looking, null that there is no address. Only the latter may show the
  // fallback, or it would flash up before each picture.
  if (address === undefined) return <Opening />;
  if (address === null || address === broken) return fallback;
  const name = fileNameOf(path);
  return (
    <button
      type="button"
      aria-label={`Choose how to open ${name}`}
      onClick={onOpen ?? (() => openFile(path))}
      className="bm-focus block max-w-full overflow-hidden rounded-lg border bg-sunken"
    >
      {/* A drawing without a size of its own would take no room at all. */}
      <Picture
        src={address}
        alt={name}
        onError={() => setBroken(address)}
        className="max-h-[340px] min-w-24 max-w-full object-scale-down"
      />
    </button>
  );
}

/**
 * Prefers the text that the step recorded and reads the file only without it. The note under the
 * text tells which of the two is shown, since the file may have changed after the step.
 */
function TextView({
  step,
  path,
  fallback,
}: {
  step: ReadViewProps['step'];
  path: string;
  fallback: ReactNode;
}) {
  const kept = useMemo(() => parseReadOutput(stepOutputText(step.output)), [step.output]);
  // A read of nothing but whitespace counts as not kept, so the file is read instead.
  const hasKept = Boolean(kept?.content.trim());
  // The read itself may not have been kept; the file as it is now comes closest.
  const current = useFileText(hasKept ? null : path, step.id);

  // The second check is for the compiler: hasKept is a plain boolean and doesn't narrow kept.
  if (hasKept && kept) {
    const note = kept.truncated
      ? 'Only the first part of this read was kept — open the file to see the rest.'
      : null;
    return <FileText text={kept.content} path={path} note={note} />;
  }
  // The same three states as for pictures: undefined while reading, null when there is nothing to
  // show, otherwise the text.
  if (current === undefined) return <Opening />;
  if (current === null) return fallback;
  const note = "The read itself wasn't kept, so this is the file as it is now.";
  return <FileText text={current} path={path} note={note} />;
}

/**
 * Markdown is rendered, anything else is shown as code under its file name. Both scroll within the
 * same height.
 */
function FileText({ text, path, note }: { text: string; path: string; note: string | null }) {
  return (
    <div>
      {isMarkdownPath(path) ? (
        <div className="max-h-[340px] overflow-auto rounded-lg border bg-surface px-4 py-3">
          <MarkdownView compact content={text} />
        </div>
      ) : (
        <CodeText text={text} name={fileNameOf(path)} maxHeight="340px" />
      )}
      {note ? <p className="mt-1.5 text-faint text-xs">{note}</p> : null}
    </div>
  );
}

/** The text of a file of this computer; null when it can't be read, nothing while it is being read. */
function useFileText(path: string | null, id: string): string | null | undefined {
  // Starts undefined, which callers take as still reading.
  const [text, setText] = useState<string | null>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another step may find the file changed
  useEffect(() => {
    // Drops the text of the file before, which would otherwise stand under the new path until its
    // own read ends.
    setText(undefined);
    // Without a path the result stays undefined for good. TextView passes null only when it has
    // kept text, and then returns before looking at this.
    if (!path) return;
    let overtaken = false;
    // A failed read and a blank file both end as null, so either one leads to the fallback.
    void readPreviewText({ name: '', url: fileAddressOf(path) }, MOST_READ)
      .catch(() => null)
      .then((read) => overtaken || setText(read?.text.trim() ? read.text : null));
    return () => {
      // A slow read of the earlier path may still finish after this; its result is then ignored.
      overtaken = true;
    };
  }, [path, id]);
  return text;
}
