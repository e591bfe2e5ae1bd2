'use client';

import { Copy, Ellipsis, ExternalLink, FolderCode, FolderOpen, SquareArrowOutUpRight } from 'lucide-react';
import { usePathname, useRouter } from 'next/navigation';
import { memo } from 'react';
import { toast } from 'sonner';
import { fileNameOf, isAbsolutePath, parentPathOf, toSlashes } from '@/common/files/path-text.pure';
import { getAppIcon } from '@/src/components/common/app-icons';
import { openExternalUrl } from '@/src/components/common/open-links';
import { artifactGlyph } from '@/src/components/files/artifact-glyph';
import {
  copyLocationToClipboard,
  getActionButtonLabel,
  getLocationPath,
  getStatusInfo,
  isFolderArtifact,
  type LocalArtifact,
  type OpenResult,
  openArtifactInFolder,
  openLocalArtifact,
} from '@/src/components/files/local-artifacts';
import {
  Button,
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
  PathText,
  StatusPill,
  useBusy,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useOpenCollabFile } from './collab-files';
import { openCollabFolder } from './folders';

interface CardProps {
  artifact: LocalArtifact;
  /** Where the cloud has a copy. */
  copy?: string;
  /** Shows it here. */
  onClick?: (artifact: LocalArtifact, copy?: string) => void;
}

/** What a task left on this computer, a row each. */
export const LocalArtifactGrid = memo(function LocalArtifactGrid({
  artifacts,
  onArtifactClick,
}: {
  /**
   * `r2Url` is handed to the row as `copy`; a row without it offers no "View Online".
   */
  artifacts: readonly { artifact: LocalArtifact; r2Url?: string }[];
  onArtifactClick?: CardProps['onClick'];
}) {
  if (artifacts.length === 0) return null;
  return (
    <div className="space-y-2">
      {artifacts.map(({ artifact, r2Url }) => (
        <LocalArtifactCard key={artifact.id} artifact={artifact} copy={r2Url} onClick={onArtifactClick} />
      ))}
    </div>
  );
});

/**
 * Turns an answer without success into a toast. The fallback also covers an error that is an empty
 * string.
 */
const tellFailure = (answer: OpenResult, otherwise: string) => {
  if (!answer.success) toast.error(answer.error || otherwise);
};

/** One thing on this computer, with the program that opens it and the other ways to it. */
const LocalArtifactCard = memo(function LocalArtifactCard({ artifact, copy, onClick }: CardProps) {
  const { name, type, metadata } = artifact;
  const status = getStatusInfo(artifact);
  const place = getLocationPath(artifact);
  // Told by exclusion, so folders count as files here too. Whatever needs a real file has to rule
  // them out as well, as `shows` does.
  const isFile = type !== 'url' && type !== 'terminal_session';
  // Only an explicit false counts as ended. A page or session that doesn't say whether it runs can
  // still be opened.
  const isOver = !isFile && metadata?.is_running === false;
  // There is nothing in a folder, a session or a served page that could be shown here.
  const shows = isFile && !isFolderArtifact(artifact);
  // Metadata holds values of unknown type, so this one is checked before it is used as a name.
  const app = typeof metadata?.app_type === 'string' ? getAppIcon(metadata.app_type, 14) : null;

  const [opening, open] = useBusy(async () => {
    // The menu item isn't disabled while something is opening, so a second pick has to be turned
    // away here.
    if (opening) return;
    tellFailure(await openLocalArtifact(artifact), 'Failed to open');
  });
  // Kept apart from its frame because the same content sits in a button when the row can be
  // clicked, and in a plain div when it can't.
  const words = (
    <>
      {artifactGlyph(artifact)}
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium">{name}</span>
          {status.show ? (
            <StatusPill label={status.label} tone={status.running ? 'success' : 'neutral'} />
          ) : null}
        </span>
        {place ? (
          <PathText title={place} className="font-mono text-2xs text-faint">
            {place}
          </PathText>
        ) : null}
      </span>
    </>
  );
  const look = 'flex min-w-0 flex-1 items-center gap-2.5 text-left';
  return (
    <div className="flex items-center gap-1 rounded-lg border bg-surface py-2 pr-2 pl-3">
      {onClick ? (
        <button
          type="button"
          disabled={isOver}
          onClick={() => (shows ? onClick(artifact, copy) : void open())}
          className={`${look} bm-focus rounded-sm`}
        >
          {words}
        </button>
      ) : (
        <div className={look}>{words}</div>
      )}
      <Menu>
        <MenuTrigger asChild>
          <IconButton size="xs" label={`More about ${name}`}>
            <Ellipsis aria-hidden="true" />
          </IconButton>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuItem onSelect={() => void open()}>
            <SquareArrowOutUpRight aria-hidden="true" />
            Open
          </MenuItem>
          {isFile ? (
            <MenuItem
              onSelect={async () =>
                tellFailure(await openArtifactInFolder(artifact), 'Failed to open folder')
              }
            >
              <FolderOpen aria-hidden="true" />
              Show in Folder
            </MenuItem>
          ) : null}
          {place ? (
            <MenuItem
              onSelect={() =>
                copyLocationToClipboard(artifact).then(
                  () => toast.success('Path copied'),
                  () => toast.error('The path couldn’t be copied. Try again.'),
                )
              }
            >
              <Copy aria-hidden="true" />
              Copy Path
            </MenuItem>
          ) : null}
          {isFile && isAbsolutePath(place) ? <OpenInCollab artifact={artifact} /> : null}
          {copy ? (
            <>
              <MenuSeparator />
              <MenuItem onSelect={() => openExternalUrl(copy)}>
                <ExternalLink aria-hidden="true" />
                View Online
              </MenuItem>
            </>
          ) : null}
        </MenuContent>
      </Menu>
      <Button size="xs" variant="outline" disabled={opening || isOver} onClick={() => void open()}>
        {app}
        {getActionButtonLabel(artifact)}
      </Button>
    </div>
  );
});

/** The folder that it is, was made in, or lies in. */
function folderOf(artifact: LocalArtifact): string {
  // A folder answers with its own path. Otherwise a working directory wins if it is a non-empty
  // string, and then comes the parent: `/work/out/bill.pdf` gives `/work/out`. For `/bill.pdf` no
  // parent is left, so the answer falls back to `/`.
  const place = getLocationPath(artifact);
  if (isFolderArtifact(artifact)) return place;
  const { working_directory: folder } = artifact.metadata ?? {};
  return typeof folder === 'string' && folder ? folder : parentPathOf(place) || '/';
}

function OpenInCollab({ artifact }: { artifact: LocalArtifact }) {
  const router = useRouter();
  const openFile = useOpenCollabFile();
  // On the Collab pages the item is left out together with its separator.
  if (usePathname().startsWith('/collab')) return null;
  const show = async () => {
    const folder = folderOf(artifact);
    // Whoever says "no" to the question has changed their mind.
    const answer = await desktopApi()
      ?.collabApproveDirectory(folder)
      .catch(() => ({ success: false }));
    // Stops on a refusal, and on a failed call, which is turned into one above. Without a desktop
    // API the answer is undefined and the way goes on.
    if (answer?.success === false) return;
    // The folder has to be opened before the file: entering a folder that isn't open yet starts
    // with no open files, so a file opened earlier would be lost.
    openCollabFolder(folder, fileNameOf(folder));
    router.push('/collab');
    // Ends in exactly one slash, so that `/work` doesn't match a file in `/workshop`. For the
    // root, `/` is first cut to nothing and then becomes `/` again.
    const root = `${toSlashes(folder).replace(/\/$/, '')}/`;
    const place = toSlashes(getLocationPath(artifact));
    // With the root `/work/`, `/work/out/bill.pdf` is cut to `out/bill.pdf`. A folder's own path
    // lacks the closing slash and so doesn't match; then, as for a file outside the working
    // directory, only the folder is opened.
    if (place.startsWith(root)) await openFile(place.slice(root.length));
  };
  return (
    <>
      <MenuSeparator />
      <MenuItem onSelect={() => void show()}>
        <FolderCode aria-hidden="true" />
        Open in Collab
      </MenuItem>
    </>
  );
}
