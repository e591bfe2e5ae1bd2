'use client';

import { AppWindow, Ellipsis, ExternalLink, FolderOpen, FolderSearch, PanelRight } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { DefaultApplication } from '@/common/channels/files';
import { cn, Modal } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * The handlers say what can be done: a choice appears only when its handler is given. local and
 * folder pick the wording of the outside choice, and showing in the folder also needs a local
 * thing that isn't a folder itself.
 */
export interface ArtifactOpenDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  onPreview?: () => void;
  previewLabel?: string;
  previewDescription?: string;
  onOpenFile?: () => void;
  /** Where the file lies on this computer. */
  desktopPath?: string | null;
  onReveal?: () => void;
  local: boolean;
  folder?: boolean;
}

/** Nothing an agent made opens blindly: the person says whether it stays with the task or goes to this computer. */
export function ArtifactOpenDialog({
  open,
  onOpenChange,
  title,
  onPreview,
  previewLabel = 'Preview in Brimlet',
  previewDescription = 'Opens in a new tab beside this task',
  onOpenFile,
  desktopPath,
  onReveal,
  local,
  folder = false,
}: ArtifactOpenDialogProps) {
  // Stands before the early return because hooks have to run in every render. The null keeps it
  // from asking while the dialog is closed, and for folders and web addresses.
  const program = useDefaultApplication(open && local && !folder ? desktopPath : null);
  if (!open) return null;

  // Wraps an action into a press handler that asks for the dialog to close before the action runs,
  // so whatever the action opens comes after this dialog was dismissed.
  const choose = (action: () => void) => () => {
    onOpenChange(false);
    action();
  };
  // The last wording is for onOpenFile alone. It would also appear with neither handler, a case
  // that ArtifactActions keeps out by rendering nothing.
  const description =
    onPreview && onOpenFile
      ? 'Choose whether to keep it with your Brimlet task or open it on this computer.'
      : onPreview
        ? 'Open this artifact with your Brimlet task.'
        : 'Open this artifact on your computer.';
  const outside = outsideChoice({ local, folder, program });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the presses inside from the row behind
    // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps the presses inside from the row behind
    <div className="contents" onClick={(event) => event.stopPropagation()}>
      <Modal
        title={`Open ${title}`}
        description={description}
        width="narrow"
        onClose={() => onOpenChange(false)}
      >
        <div className="-mx-2 flex flex-col gap-0.5">
          {onPreview ? (
            <Choice
              icon={<PanelRight />}
              label={previewLabel}
              note={previewDescription}
              onClick={choose(onPreview)}
            />
          ) : null}
          {onOpenFile ? <Choice {...outside} onClick={choose(onOpenFile)} /> : null}
          {onReveal && local && !folder ? (
            <Choice icon={<FolderSearch />} label="Show in folder" onClick={choose(onReveal)} />
          ) : null}
        </div>
      </Modal>
    </div>
  );
}

/**
 * The order of the tests matters. A folder is named as one whatever local says, and the program is
 * asked about last because it is looked up only for local files.
 */
function outsideChoice({
  local,
  folder,
  program,
}: {
  local: boolean;
  folder: boolean;
  program: DefaultApplication | null;
}): { icon: ReactNode; label: string; note: string } {
  if (folder) {
    return {
      icon: <FolderOpen />,
      label: 'Open folder on this computer',
      note: 'Uses Finder or your system file manager',
    };
  }
  if (!local) {
    return {
      icon: <ExternalLink />,
      label: 'Open in browser',
      note: 'Uses your regular browser and its signed-in session',
    };
  }
  // This wording also stands while the lookup is still running, and gives way to the program's
  // name once that is found.
  if (!program) {
    return {
      icon: <AppWindow />,
      label: 'Open in desktop app',
      note: 'Uses the default app for this file type',
    };
  }
  return {
    // biome-ignore lint/performance/noImgElement: a data address
    icon: <img src={program.iconDataUrl} alt="" className="size-5" />,
    label: `Open in ${program.name}`,
    note: 'Default app for this file type on this Mac',
  };
}

function Choice({
  icon,
  label,
  note,
  onClick,
}: {
  icon: ReactNode;
  label: string;
  note?: string;
  onClick: () => void;
}) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="bm-focus flex items-center gap-3 rounded-md px-2 py-2 text-left hover:bg-accent"
    >
      <span className="grid size-8 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground [&>svg]:size-4">
        {icon}
      </span>
      <span className="min-w-0">
        <span className="block font-medium">{label}</span>
        {note ? <span className="block text-faint text-xs">{note}</span> : null}
      </span>
    </button>
  );
}

/**
 * Answers null while the lookup runs, without a path, without a desktop API and when the lookup
 * fails, so callers need just one fallback.
 */
function useDefaultApplication(path: string | null | undefined): DefaultApplication | null {
  const [program, setProgram] = useState<DefaultApplication | null>(null);
  useEffect(() => {
    // Drops the former path's program at once; otherwise its name would stand beside the new file
    // until the next answer.
    setProgram(null);
    if (!path) return;
    // Each run of the effect has its own flag, set by its cleanup. If the path changes from a.pdf
    // to b.csv before the first answer arrives, the late answer for a.pdf is ignored.
    let overtaken = false;
    // Without a desktop API the whole chain is skipped, then included. An answer that lacks a name
    // or an icon is dropped, as outsideChoice shows both, and a rejection is swallowed so that the
    // general wording stays.
    desktopApi()
      ?.getDefaultApplicationForFile(path)
      .then(
        (found) => !overtaken && found?.name && found.iconDataUrl && setProgram(found),
        () => {},
      );
    return () => {
      overtaken = true;
    };
  }, [path]);
  return program;
}

/** The button to that dialog, for rows that have an action of their own. */
export function ArtifactActions({
  open: givenOpen,
  onOpenChange,
  className,
  ...dialog
}: Omit<ArtifactOpenDialogProps, 'open' | 'onOpenChange'> &
  Partial<Pick<ArtifactOpenDialogProps, 'open' | 'onOpenChange'>> & { className?: string }) {
  // Used where the caller doesn't steer the dialog. open and onOpenChange fall back separately, so
  // a caller should give both or neither.
  const [ownOpen, setOwnOpen] = useState(false);
  // onReveal alone doesn't bring up the button; there has to be something to open.
  if (!dialog.onPreview && !dialog.onOpenFile) return null;
  const open = givenOpen ?? ownOpen;
  const change = onOpenChange ?? setOwnOpen;
  return (
    <>
      <button
        type="button"
        aria-label={`Choose how to open ${dialog.title}`}
        title={`Open ${dialog.title}`}
        onClick={(event) => {
          // Keeps the press from also setting off the action of the row around the button.
          event.stopPropagation();
          change(true);
        }}
        className={cn(
          'bm-focus grid size-6 shrink-0 place-items-center rounded-sm text-faint hover:bg-accent hover:text-foreground',
          className,
        )}
      >
        <Ellipsis aria-hidden="true" className="size-4" />
      </button>
      <ArtifactOpenDialog open={open} onOpenChange={change} {...dialog} />
    </>
  );
}
