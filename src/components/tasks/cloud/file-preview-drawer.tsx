'use client';

import { Download, ExternalLink, FolderOpen, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { extensionOf } from '@/common/files/extensions.pure';
import { type ArtifactViewer, artifactViewer, viewerRenders } from '@/common/files/open-rules.pure';
import { fetchFileContentFromUrl } from '@/src/actions/ai-agent-tasks';
import type { TaskArtifact } from '@/src/actions/task-records';
import { getFileIcon } from '@/src/components/common/file-icons';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { downloadFile, openExternalUrl } from '@/src/components/common/open-links';
import { Button, OverlayDrawer, Spinner } from '@/src/components/kit';
import { openArtifact, revealArtifact } from '@/src/components/tasks/artifacts/artifact-open';
import { CodeText } from '@/src/components/tasks/artifacts/code-preview';
import { buildPreviewFromPath, readPreviewText } from '@/src/components/tasks/artifacts/preview-builders';

/**
 * `kind` and `type` may be left out, so a file known by no more than its id, name and address can
 * be previewed too; `viewerOf` then goes by address and name.
 */
export type PreviewedFile = Pick<TaskArtifact, 'id' | 'name' | 'url'> &
  Partial<Pick<TaskArtifact, 'kind' | 'type'>>;

/** The path on this computer that a "file:" address stands for; null for an address of the web. */
export function localPathOf(url: string): string | null {
  const path = /^file:\/\/(.*)$/i.exec(url)?.[1];
  if (path === undefined) return null;
  try {
    return decodeURIComponent(path);
  } catch {
    // `decodeURIComponent` throws on a stray percent sign, as in "100%.txt". Such a path is taken
    // as it was written.
    return path;
  }
}

/** Which of the viewers shows a file; what a task calls "other" is told by its name. */
export function viewerOf({ name, url, kind, type }: PreviewedFile): ArtifactViewer {
  // The first word that tells something wins, `kind` before `type`. "other" and "url" say nothing
  // about the format, so they are passed over and `said` may end up undefined.
  const said = [kind, type].find((word) => word && word !== 'other' && word !== 'url');
  // The address is asked first and the name gets a second try when that finds no viewer that
  // renders. If neither does, the answer for the address is returned, which callers must still put
  // through `viewerRenders`.
  const byAddress = artifactViewer(said, url);
  const byName = viewerRenders(byAddress) ? byAddress : artifactViewer(said, name);
  return viewerRenders(byName) ? byName : byAddress;
}

/** Whether a press on it leads out of the app: there is nothing of it to show here. */
export const isLink = (file: PreviewedFile) =>
  localPathOf(file.url) === null && !viewerRenders(viewerOf(file));

/** A thing that a task made, beside the task. */
export function FilePreviewDrawer({ file, onClose }: { file: PreviewedFile | null; onClose: () => void }) {
  // Without a file nothing is mounted, so closing also drops the state of the preview inside.
  if (!file) return null;
  const path = localPathOf(file.url);
  // Used by the header button and by the fallback inside `Preview`, so both open a local file by
  // its path and anything else by its address.
  const openOutside = () =>
    path ? void openArtifact({ href: path, local: true }) : openExternalUrl(file.url);
  return (
    <OverlayDrawer open onClose={onClose} label={`Preview of ${file.name}`} width={640}>
      <header className="sticky top-0 z-10 flex h-11 shrink-0 items-center gap-1 border-b bg-surface pr-2 pl-4">
        {getFileIcon(file.name)}
        <h2 className="ml-1.5 min-w-0 flex-1 truncate font-medium" title={file.name}>
          {file.name}
        </h2>
        <HeaderButton label="Open externally" icon={ExternalLink} onClick={openOutside} />
        {path ? (
          <HeaderButton
            label="Show in folder"
            icon={FolderOpen}
            onClick={() => void revealArtifact({ href: path, local: true })}
          />
        ) : (
          <HeaderButton
            label="Download"
            icon={Download}
            onClick={() => void downloadFile(file.url, file.name)}
          />
        )}
        <HeaderButton label="Close" icon={X} onClick={onClose} />
      </header>
      <div className="p-4">
        <Preview key={file.id} file={file} path={path} onOpenOutside={openOutside} />
      </div>
    </OverlayDrawer>
  );
}

/**
 * The button shows nothing but an icon, so the label serves both as its accessible name and as its
 * tooltip.
 */
function HeaderButton({
  label,
  icon: Icon,
  onClick,
}: {
  label: string;
  /**
   * Any icon of the same library fits here; `X` merely lends its type.
   */
  icon: typeof X;
  onClick: () => void;
}) {
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      className="size-7"
      aria-label={label}
      title={label}
      onClick={onClick}
    >
      <Icon aria-hidden="true" className="size-4" />
    </Button>
  );
}

/**
 * The two forms are told apart by `'text' in content`, so a variant added later must not carry a
 * `text` key unless it is to be shown as text.
 */
type Content = { source: string } | { text: string };

/** What the viewer needs: the address of the content, or its text. */
async function readContent(
  { id, url }: PreviewedFile,
  path: string | null,
  asText: boolean,
): Promise<Content> {
  // A local file goes through `buildPreviewFromPath` in both cases: the preview's `url` is what a
  // media element can load, and the same preview is what the text is read from.
  if (path !== null) {
    const preview = await buildPreviewFromPath(path, id);
    // Throwing is how a missing file reaches the fallback: `Preview` turns a rejection into
    // `failed`.
    if (!preview) throw new Error('The file is gone.');
    return asText ? { text: await readPreviewText(preview) } : { source: preview.url };
  }
  // Pictures, video, audio and PDFs on the web are loaded by their own element, so nothing is
  // fetched here.
  if (!asText) return { source: url };
  // A data address already holds its content, so it is read in place and not handed to the server
  // action.
  if (url.startsWith('data:')) return { text: await readPreviewText({ url }) };
  const { content, error } = await fetchFileContentFromUrl(url);
  // An empty file has the content '' and passes; null alone counts as a failure. The message isn't
  // shown, since `Preview` has one fallback for all failures.
  if (content === null) throw new Error(error ?? '');
  return { text: content };
}

/**
 * The drawer keys this component by `file.id`, so another file mounts it anew with fresh state.
 * The content is read on mount with the props of that moment; a new `url` under the same id
 * doesn't start another read.
 */
function Preview({
  file,
  path,
  onOpenOutside,
}: {
  file: PreviewedFile;
  path: string | null;
  onOpenOutside: () => void;
}) {
  const viewer = viewerOf(file);
  // These three viewers work on the text itself; the others get an address in `source`.
  const asText = viewer === 'text' || viewer === 'table' || viewer === 'page';
  const [content, setContent] = useState<Content | null>(null);
  // A file without a viewer that renders starts out failed. The effect then returns at once and
  // nothing is read for it.
  const [failed, setFailed] = useState(!viewerRenders(viewer));

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file is another preview
  useEffect(() => {
    if (failed) return;
    // The read can't be cancelled, so the cleanup marks it instead, and a result that arrives
    // after unmounting is dropped.
    let overtaken = false;
    readContent(file, path, asText).then(
      (read) => {
        if (overtaken) return;
        // With a NUL in it, such as in a workbook, it is no text.
        if ('text' in read && read.text.includes('\0')) setFailed(true);
        else setContent(read);
      },
      () => overtaken || setFailed(true),
    );
    return () => {
      overtaken = true;
    };
  }, []);

  // Reached in three ways: no viewer renders the file, reading it failed or gave a NUL, or a
  // picture, video or audio element reported an error through `fail`.
  if (failed) {
    return (
      <div className="space-y-1 py-16 text-center text-muted-foreground">
        <p>This file couldn’t be previewed here.</p>
        <button
          type="button"
          onClick={onOpenOutside}
          className="bm-focus rounded-sm text-link hover:underline"
        >
          Open it externally
        </button>
      </div>
    );
  }
  if (!content) return <Spinner label="Opening it…" className="flex h-40 justify-center" />;
  const fail = () => setFailed(true);
  if ('text' in content) {
    if (viewer === 'page') {
      // Written by an agent: it may show itself, and do nothing.
      return (
        <iframe
          srcDoc={content.text}
          sandbox=""
          title={file.name}
          className="h-[70vh] w-full rounded-md border bg-white"
        />
      );
    }
    // The ending of the name decides here, not the viewer. Tables and other text without a
    // Markdown ending are shown as code.
    return /^(?:md|markdown)$/.test(extensionOf(file.name)) ? (
      <MarkdownView content={content.text} />
    ) : (
      <CodeText text={content.text} name={file.name} maxHeight="70vh" />
    );
  }
  const { source } = content;
  // The text viewers have returned above, so what remains needs an address. Whatever is neither
  // video, audio nor PDF is drawn as a picture.
  switch (viewer) {
    case 'video':
      return (
        // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
        <video src={source} controls onError={fail} className="max-h-[70vh] w-full rounded-md bg-black" />
      );
    case 'audio':
      // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
      return <audio src={source} controls onError={fail} className="w-full" />;
    case 'pdf':
      return (
        <iframe
          src={source}
          title={file.name}
          referrerPolicy="no-referrer"
          className="h-[70vh] w-full rounded-md border"
        />
      );
    default:
      return (
        // biome-ignore lint/performance/noImgElement: any file, as it is
        <img
          src={source}
          alt={file.name}
          onError={fail}
          className="mx-auto max-h-[70vh] max-w-full rounded-md object-contain"
        />
      );
  }
}
