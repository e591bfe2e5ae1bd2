'use client';

import { Download, ExternalLink } from 'lucide-react';
import { useMemo, useState } from 'react';
import { toast } from 'sonner';
import { referenceType } from '@/common/files/file-reference.pure';
import { pathOfFileAddress } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import type { ConversationArtifact } from '@/common/records/conversation';
import { formatArtifactSize } from '@/common/text/byte-size.pure';
import { downloadFile, openExternalUrl } from '@/src/components/common/open-links';
import { cn, IconButton } from '@/src/components/kit';
import { ArtifactContent, previewFor } from './artifact-content';
import { artifactGlyph } from './artifact-glyph';
import { openArtifact } from './artifact-open';
import { getFileIcon } from './file-icons';
import { getSubtitle, isFolderArtifact, openLocalArtifact } from './local-artifacts';
import { PreviewCard } from './preview-card';
import { localPathOf } from './preview-content';
import { AskForPreview } from './preview-state';
import { useArtifactChoice } from './use-artifact-choice';

/**
 * metadata may be missing here, unlike in the full record, which is why Place fills it in before
 * handing the artifact on.
 */
export type TaskFile = Pick<TaskArtifact, 'id' | 'name' | 'url' | 'type' | 'mime_type' | 'file_size'> &
  Partial<Pick<TaskArtifact, 'metadata'>> & {
    /** Where the cloud has it, for a file that may be gone here. */
    copy?: string;
  };

/**
 * Empty parts are dropped before joining, so a missing fact leaves no stray dot behind.
 */
const factsOf = ({ name, type, file_size }: TaskFile) =>
  [referenceType(name, type), formatArtifactSize(file_size)].filter(Boolean).join(' · ');

/** A file that a task made: as a line of a list, as a card, or `embedded` as nothing but what is in it. */
export function ArtifactItem({
  artifact,
  viewMode = 'list',
  height,
  embedded = false,
  className,
}: {
  artifact: TaskFile;
  viewMode?: 'list' | 'grid';
  /** Of the frame that an embedded file fills. */
  height?: string | number;
  embedded?: boolean;
  className?: string;
}) {
  // This has to come first: addresses, terminals and folders go to Place even when embedded is
  // set, because the branches below treat the artifact as a file with contents.
  if (NO_FILES.includes(artifact.type) || isFolderArtifact(artifact)) {
    return <Place artifact={artifact} viewMode={viewMode} className={className} />;
  }
  // Stands before the test for a preview, so an embedded file without one still goes to
  // ArtifactContent and doesn't turn into a row.
  if (embedded) return <Embedded artifact={artifact} height={height} className={className} />;
  // Without a preview it is a row even in a grid. No onOpen is passed, so the name can't be
  // pressed and only the buttons that lead outside remain.
  if (!previewFor(artifact)) return <GenericFileRow artifact={artifact} className={className} />;
  return <Opening artifact={artifact} viewMode={viewMode} className={className} />;
}

/**
 * Typed as plain strings so that includes accepts any artifact type. It is read only while
 * ArtifactItem renders, after the module has loaded, so it may stand below its use.
 */
const NO_FILES: readonly string[] = ['url', 'terminal_session'];

/** A folder, a served page or a terminal: there is nothing in it to show, but it can be opened. */
function Place({
  artifact,
  viewMode,
  className,
}: {
  artifact: TaskFile;
  viewMode: 'list' | 'grid';
  className?: string;
}) {
  // The null comes before the spread, so it fills in only where the artifact has no metadata key.
  const place = { metadata: null, ...artifact };
  const open = async () => {
    // Only http and https addresses go to the browser. An address of another scheme takes the same
    // way as folders and terminals, through openLocalArtifact, whose answer carries success or an
    // error to show.
    if (artifact.type === 'url' && /^https?:/i.test(artifact.url)) return openExternalUrl(artifact.url);
    const answer = await openLocalArtifact(place);
    if (!answer.success) toast.error(answer.error || 'It couldn’t be opened.');
  };
  return (
    <button
      type="button"
      onClick={() => void open()}
      className={cn(
        'bm-focus w-full overflow-hidden rounded-lg border bg-surface text-left hover:border-input',
        className,
      )}
    >
      {viewMode === 'grid' ? (
        <span className="grid h-36 place-items-center border-b [&>svg]:size-10">
          {artifactGlyph(artifact)}
        </span>
      ) : null}
      <span className="flex items-center gap-3 px-3 py-2">
        {artifactGlyph(artifact)}
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">
            <span className="sr-only">Open </span>
            {artifact.name}
          </span>
          <span className="block truncate text-faint text-xs">{getSubtitle(place)}</span>
        </span>
      </span>
    </button>
  );
}

function Embedded({
  artifact,
  height,
  className,
}: {
  artifact: TaskFile;
  height?: string | number;
  className?: string;
}) {
  // Turned true by the function that AskForPreview hands down. Nothing here turns it back, so it
  // outlasts a change of artifact for as long as this component stays mounted.
  const [asked, setAsked] = useState(false);
  return (
    <div className={cn('overflow-auto', className)} style={{ height }}>
      <AskForPreview value={() => setAsked(true)}>
        <ArtifactContent artifact={artifact} asked={asked} />
      </AskForPreview>
    </div>
  );
}

/**
 * Draws a file that has a preview as a card or a row, and holds the dialogs for opening it. The
 * choice hook works with conversation records, so the file is turned into one first, and both open
 * and choose get that same record.
 */
function Opening({
  artifact,
  viewMode,
  className,
}: {
  artifact: TaskFile;
  viewMode: 'list' | 'grid';
  className?: string;
}) {
  const { choose, open, dialogs } = useArtifactChoice({});
  // The record stays the same object for as long as the artifact does. A caller that builds a new
  // artifact on every render gets a new record every time as well.
  const record = useMemo((): ConversationArtifact => {
    const { id, name, url, type, mime_type, copy } = artifact;
    const record = { id, kind: type, title: name, mime_type };
    // With a copy, url is the address of the file on this computer and becomes local_path, while
    // the copy becomes cloud_url. Without one, url goes into cloud_url as it is.
    return copy
      ? { ...record, local_path: pathOfFileAddress(url), cloud_url: copy }
      : { ...record, cloud_url: url };
  }, [artifact]);
  // The dialogs stand outside the choice of view, so that whatever open or choose brings up
  // appears for cards and rows alike.
  return (
    <>
      {viewMode === 'grid' ? (
        <PreviewCard
          file={artifact}
          title={artifact.name}
          caption={factsOf(artifact)}
          place={localPathOf(artifact.url) ?? artifact.name}
          icon={getFileIcon(artifact.name, false, false, 18)}
          onOpen={() => open(record)}
          onChoose={() => choose(record)}
          className={className}
        />
      ) : (
        <GenericFileRow artifact={artifact} className={className} onOpen={() => open(record)} />
      )}
      {dialogs}
    </>
  );
}

/** A file by its name alone, with the ways out of Brimlet. */
function GenericFileRow({
  artifact,
  className,
  onOpen,
}: {
  artifact: TaskFile;
  className?: string;
  /** Shows it here, where that can be done. */
  onOpen?: () => void;
}) {
  const { name, url } = artifact;
  // Decides both ways out. With a path, the file opens in this computer's own program and there is
  // no Download button; without one, the url goes to openExternalUrl and can be downloaded.
  const path = localPathOf(url);
  const words = (
    <>
      {getFileIcon(name, false, false, 28)}
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-faint text-xs">{factsOf(artifact)}</span>
      </span>
    </>
  );
  // Shared by the button and the plain span, so a row keeps its layout whether or not it can be
  // pressed.
  const look = 'flex min-w-0 flex-1 items-center gap-3 text-left';
  return (
    <div className={cn('flex items-center gap-1 rounded-lg border bg-surface px-3 py-2', className)}>
      {onOpen ? (
        <button
          type="button"
          aria-label={`Open ${name}`}
          onClick={onOpen}
          className={cn(look, 'bm-focus rounded-sm')}
        >
          {words}
        </button>
      ) : (
        <span className={look}>{words}</span>
      )}
      <IconButton
        size="sm"
        label={`Open ${name} outside Brimlet`}
        title="Open outside Brimlet"
        onClick={() => (path ? void openArtifact({ href: path, local: true }) : openExternalUrl(url))}
      >
        <ExternalLink aria-hidden="true" />
      </IconButton>
      {path ? null : (
        <IconButton
          size="sm"
          label={`Download ${name}`}
          title="Download"
          onClick={() => void downloadFile(url, name)}
        >
          <Download aria-hidden="true" />
        </IconButton>
      )}
    </div>
  );
}
