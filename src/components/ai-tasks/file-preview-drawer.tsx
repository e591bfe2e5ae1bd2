'use client';

import { ArrowLeft, Download, ExternalLink, FolderOpen, Play, X } from 'lucide-react';
import { type ReactNode, useCallback, useState } from 'react';
import { toast } from 'sonner';
import { type ArtifactViewer, artifactViewer, viewerRenders } from '@/common/files/open-rules.pure';
import {
  fileAddressOf,
  fileNameOf,
  localArtifactPath,
  pathOfFileAddress,
} from '@/common/files/path-text.pure';
import { previewKindOf } from '@/common/files/preview-kind.pure';
import type { AiAgentTask, TaskArtifact } from '@/common/records/ai-agent-task';
import { LocalPagePreview } from '@/src/components/apps/local-page-preview';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import { downloadFile, openExternalUrl } from '@/src/components/common/open-links';
import { ArtifactContent } from '@/src/components/files/artifact-content';
import {
  isFolderHere,
  openArtifact,
  revealArtifact,
  typeOfViewer,
} from '@/src/components/files/artifact-open';
import { getFileIcon } from '@/src/components/files/file-icons';
import { openLocalArtifact } from '@/src/components/files/local-artifacts';
import { ownNameOf } from '@/src/components/files/merge-artifacts.pure';
import type { PreviewedFile as PreviewContent } from '@/src/components/files/preview-content';
import { InsteadOfPreview } from '@/src/components/files/preview-state';
import { Button, cn, IconButton, OverlayDrawer } from '@/src/components/kit';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';

/**
 * Small enough that a file known by its path alone fits: openLinked builds one from an id, a name
 * and an address.
 */
export type DrawerFile = Pick<TaskArtifact, 'id' | 'name' | 'url'> &
  Partial<Pick<TaskArtifact, 'kind' | 'type'>> &
  Pick<PreviewContent, 'copy'>;

/** Which of the viewers shows a file; what a task calls "other" is told by its name. */
export function viewerOf(file: DrawerFile): ArtifactViewer {
  const { url, kind, type } = file;
  const name = ownNameOf(file);
  // The words "other" and "url" say nothing about the content, so the first of kind and type that
  // says more is taken, or undefined if neither does.
  const said = [kind, type].find((word) => word && word !== 'other' && word !== 'url');
  const byAddress = artifactViewer(said, url);
  // The address is tried first, and the name when the address leads to no viewer that renders, as
  // can happen with an address without a file ending. If the name doesn't help either, the result
  // for the address stands.
  const byName = viewerRenders(byAddress) ? byAddress : artifactViewer(said, name);
  const viewer = viewerRenders(byName) ? byName : byAddress;
  // Markdown is read as such, whatever else a task calls it.
  return viewerRenders(viewer) && /\.md$/i.test(name) ? 'text' : viewer;
}

/**
 * Name and viewer come from the same rules as elsewhere here, so the drawer and its content agree
 * on what the file is.
 */
const previewed = (file: DrawerFile): PreviewContent => ({
  name: ownNameOf(file),
  url: file.url,
  copy: file.copy,
  ...typeOfViewer(viewerOf(file)),
});

/** Whether a press on it leads out of the app: there is nothing of it to show here, or it is a page of the web. */
const isLink = (file: DrawerFile) =>
  pathOfFileAddress(file.url) === null &&
  !viewerRenders(viewerOf(file)) &&
  ['generic', 'html'].includes(previewKindOf({ name: file.name }));

/** Opens what a thread made, and what its texts link to: beside it, or with `within` in place of all that is there. */
export function FilePreviews({
  task,
  within,
  children,
}: {
  task: Pick<AiAgentTask, 'project_id' | 'directory'> | null | undefined;
  within?: HTMLElement | null;
  /**
   * The children get the function that opens a file, and the id of the one that is open so that
   * they can mark it.
   */
  children: (open: (file: DrawerFile) => void, activeId: string | undefined) => ReactNode;
}) {
  // The task's own directory wins, so the hook is given a project just when the task has none.
  const { path: projectFolder } = useEnsureProjectFolder(task?.directory ? null : task?.project_id);
  const folder = task?.directory ?? projectFolder;
  const [file, setFile] = useState<DrawerFile | null>(null);
  // Links leave for the browser and don't touch the state, so a preview that is already open
  // stays.
  const open = (chosen: DrawerFile) => (isLink(chosen) ? openExternalUrl(chosen.url) : setFile(chosen));
  // Handed down through LinkedFiles, so it keeps its identity until the folder changes; without
  // the folder as a dependency, links would be resolved against an old one.
  const openLinked = useCallback(
    async (linked: string) => {
      // A relative link needs the folder. Without a path neither of the first two branches
      // applies, and the message below is shown.
      const path = localArtifactPath(linked, folder);
      // Folders are asked for first, since the drawer has nothing to show of them; they open
      // outside. For a file the path serves as the id too, so the same link pressed twice is the
      // same preview.
      if (await isFolderHere(path)) await openArtifact({ href: path, local: true });
      else if (path) setFile({ id: path, name: fileNameOf(path), url: fileAddressOf(path) });
      else toast.error('This file lies in the project’s folder, which couldn’t be opened. Try again.');
    },
    [folder],
  );
  // The file's id is the drawer's key: another file mounts a new drawer, so the choice to run one
  // page doesn't carry over to the next.
  return (
    <LinkedFiles value={openLinked}>
      {children(open, file?.id)}
      {file ? (
        <FilePreviewDrawer key={file.id} file={file} onClose={() => setFile(null)} within={within} />
      ) : null}
    </LinkedFiles>
  );
}

function FilePreviewDrawer({
  file,
  onClose,
  within,
}: {
  file: DrawerFile;
  onClose: () => void;
  within?: HTMLElement | null;
}) {
  // Null means that the file isn't on this computer. That decides how it is opened outside, and
  // whether the header offers its folder or a download.
  const path = pathOfFileAddress(file.url);
  // A page first appears without its scripts; they run after a press on "Run the page", until the
  // drawer is closed or shows another file.
  const [runs, setRuns] = useState(false);
  // The check for null keeps pages of the web out, and lets TypeScript treat the path as text
  // where the page is run.
  const isPage = path !== null && previewKindOf(previewed(file)) === 'html';
  const openOutside = async () => {
    if (path === null) return openExternalUrl(file.url);
    // The type "other" stands first so that the file's own type, if it has one, replaces it.
    const answer = await openLocalArtifact({ type: 'other', ...file });
    // A failure comes back as a value, so it has to be told here.
    if (!answer.success) toast.error(answer.error);
  };
  // With an element to lie within, the drawer fills its whole width and gets a Back button;
  // otherwise it is 640 pixels wide.
  return (
    <OverlayDrawer
      open
      onClose={onClose}
      label={`Preview of ${file.name}`}
      width={within ? '100%' : 640}
      within={within}
    >
      <header
        className={cn(
          'sticky top-0 z-10 flex h-11 shrink-0 items-center gap-1 border-b bg-surface pr-2',
          within ? 'pl-2' : 'pl-4',
        )}
      >
        {within ? <HeaderButton label="Back" icon={ArrowLeft} onClick={onClose} /> : null}
        {getFileIcon(ownNameOf(file))}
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
      {isPage && runs ? (
        <div className="min-h-0 flex-1">
          <LocalPagePreview path={path} title={file.name} />
        </div>
      ) : (
        // A table that ended above the bottom would seem to be all there is.
        <div className={cn('space-y-3 p-4', !within && '[--sheet-height:calc(100vh-4.75rem)]')}>
          {isPage ? (
            <p className="flex items-center gap-3 text-muted-foreground">
              <span className="min-w-0 flex-1">This is how the page looks while its scripts don’t run.</span>
              <Button size="sm" variant="outline" onClick={() => setRuns(true)}>
                <Play aria-hidden="true" />
                Run the page
              </Button>
            </p>
          ) : null}
          <InsteadOfPreview value={(reason) => <Unshown reason={reason} onOpenOutside={openOutside} />}>
            <ArtifactContent artifact={previewed(file)} asked />
          </InsteadOfPreview>
        </div>
      )}
    </OverlayDrawer>
  );
}

/**
 * Stands in for the content when a preview gives a reason why it can't be shown, and offers the
 * same way out as the header.
 */
const Unshown = ({ reason, onOpenOutside }: { reason: string; onOpenOutside: () => void }) => (
  <div className="space-y-1 py-16 text-center text-muted-foreground">
    <p>This file couldn’t be previewed here.</p>
    <p className="text-faint text-xs">{reason}</p>
    <button type="button" onClick={onOpenOutside} className="bm-focus rounded-sm text-link hover:underline">
      Open it externally
    </button>
  </div>
);

function HeaderButton({
  label,
  icon: Icon,
  onClick,
}: {
  label: string;
  /**
   * The type of one icon serves for all of them, as the icons of the library share it.
   */
  icon: typeof X;
  onClick: () => void;
}) {
  // The prop is renamed to a capital letter because JSX takes a lowercase name for an HTML tag.
  // The icon is hidden from screen readers, so the label has to name the button.
  return (
    <IconButton size="tool" label={label} onClick={onClick}>
      <Icon aria-hidden="true" />
    </IconButton>
  );
}
