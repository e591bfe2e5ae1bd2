'use client';

import { Folder, Globe, SquareTerminal } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { plural } from '@/common/text/title-case.pure';
import { getAppIcon } from '@/src/components/common/app-icons';
import { openExternalUrl } from '@/src/components/common/open-links';
import { type ThreadEntry, useAiTask } from '@/src/components/conversation/use-ai-task';
import { getFileIcon } from '@/src/components/files/file-icons';
import {
  deduplicateArtifacts,
  getActionButtonLabel,
  getSubtitle,
  isLocalArtifact,
  loadResolvedApps,
  openLocalArtifact,
} from '@/src/components/files/local-artifacts';
import { filesOfTask, type MergedArtifact, ownNameOf } from '@/src/components/files/merge-artifacts.pure';
import { TaskArtifactsDialog } from '@/src/components/files/task-artifacts-dialog';
import { useCollabStore } from '@/src/components/folders/collab-store';
import { ToolButton } from '@/src/components/folders/tool-button';
import { Button, cn, EmptyState, ErrorNote, FoldMark, Spinner } from '@/src/components/kit';

/** What came of the shown task and of those that followed on it. */
export function PreviewSummaryPanel() {
  const taskId = useCollabStore(({ selectedCollabTaskId }) => selectedCollabTaskId);
  // The value itself isn't read. Setting it draws the panel once more after `loadResolvedApps` is
  // done, so that the rows ask again for their labels and subtitles.
  const [, setAppsKnown] = useState(false);
  useEffect(() => {
    void loadResolvedApps().then(() => setAppsKnown(true));
  }, []);
  if (taskId) return <Groups taskId={taskId} />;
  return (
    <EmptyState icon={<Folder />} title="Nothing to look at yet">
      The files and pages that a task makes are listed here.
    </EmptyState>
  );
}

/**
 * Shows one group for each entry of the thread, under a count of the files of all of them.
 * `filesOfTask` works on all artifacts together, while each group removes duplicates among its
 * own, so the numbers at the groups need not add up to the one on top.
 */
function Groups({ taskId }: { taskId: string }) {
  const { task, entries, error, reload } = useAiTask(taskId);
  const [showsAll, setShowsAll] = useState(false);
  // Kept until `entries` changes, so that opening or closing the dialog doesn't gather the files
  // again.
  const all = useMemo(() => filesOfTask(entries.flatMap((entry) => entry.artifacts)), [entries]);
  // The error shows only while there is no task. Once one has been loaded, a later failure leaves
  // the groups in view.
  if (!task)
    return error ? <ErrorNote reason={error.message} onRetry={reload} /> : <Spinner className="m-4" />;
  return (
    <div className="h-full space-y-1 overflow-y-auto p-2">
      {all.length > 0 ? (
        <div className="flex items-center justify-between pl-2 text-faint text-xs">
          {plural(all.length, 'file')}
          <Button size="xs" variant="ghost" onClick={() => setShowsAll(true)}>
            View all
          </Button>
        </div>
      ) : null}
      {showsAll ? <TaskArtifactsDialog artifacts={all} onClose={() => setShowsAll(false)} /> : null}
      {entries.map((entry) => (
        <Group key={entry.task.id} {...entry} />
      ))}
    </div>
  );
}

/**
 * Colours of the dot by task status. A status that isn't listed gets a neutral dot from the
 * fallback in `Group`, so a new one needs an entry here only if it should stand out.
 */
const DOT: Readonly<Record<string, string>> = {
  completed: 'bg-(--bm-success-dot)',
  in_progress: 'animate-brimlet-blink bg-primary',
  failed: 'bg-(--bm-danger-dot)',
};

function Group({ task, artifacts }: Pick<ThreadEntry, 'task' | 'artifacts'>) {
  // Every group starts unfolded and folds on its own. As groups are keyed by task id, a refresh of
  // the entries leaves them as they were.
  const [open, setOpen] = useState(true);
  // The number in the heading counts these and not the raw artifacts, so it agrees with the rows
  // below, and it stays visible while the group is folded.
  const items = deduplicateArtifacts(artifacts);
  return (
    <section>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex h-8 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-accent"
      >
        <FoldMark open={open} className="size-3.5 shrink-0 text-faint" />
        <span
          aria-hidden="true"
          className={cn('size-2 shrink-0 rounded-full', DOT[task.status] ?? 'bg-(--bm-border-control)')}
        />
        <span className="min-w-0 flex-1 truncate font-medium">{taskTitle(task)}</span>
        <span className="text-faint text-xs">{items.length}</span>
      </button>
      {open && items.length === 0 ? <p className="py-1 pl-9 text-faint text-xs">No artifacts</p> : null}
      {open && items.map((item) => <Item key={item.artifact.id} {...item} />)}
    </section>
  );
}

/**
 * The order decides. Terminal sessions, web pages and directories go by their type, even if their
 * metadata names an app. For the rest the icon of the app comes first, and the file icon by
 * `ownNameOf` is the fallback.
 */
function iconOf(artifact: TaskArtifact): ReactNode {
  const { type, name, metadata } = artifact;
  const look = 'size-4 shrink-0 text-muted-foreground';
  if (type === 'terminal_session') return <SquareTerminal aria-hidden="true" className={look} />;
  if (type === 'url') return <Globe aria-hidden="true" className={look} />;
  if (type === 'directory') return getFileIcon(name, true);
  return appIcon(metadata) ?? getFileIcon(ownNameOf(artifact));
}

/**
 * Metadata may be missing and `app_type` need not be text, hence the check. Null suits both
 * callers: `iconOf` goes on to the file icon, and the button in `Item` draws nothing before its
 * label.
 */
const appIcon = (metadata: TaskArtifact['metadata'], size?: number) =>
  typeof metadata?.app_type === 'string' ? getAppIcon(metadata.app_type, size) : null;

/**
 * Where the artifact lies decides how the main button opens it and what it says: a local one goes
 * through `openLocalArtifact` with a label of its own, any other through its address as "Open". An
 * `r2Url` adds a second button for the online copy, whichever of the two it is.
 */
function Item({ artifact, r2Url }: MergedArtifact) {
  const local = isLocalArtifact(artifact);
  const open = async () => {
    if (!local) return openExternalUrl(artifact.url);
    // A failure comes back as part of the answer. It has to be shown here, because the click
    // handler drops the promise and nobody else would hear of it.
    const answer = await openLocalArtifact(artifact);
    if (!answer.success) toast.error(answer.error);
  };
  return (
    <div className="group flex items-center gap-2.5 rounded-md py-1.5 pr-2 pl-9 hover:bg-accent">
      {iconOf(artifact)}
      <div className="min-w-0 flex-1">
        <p className="truncate" title={artifact.name}>
          {artifact.name}
        </p>
        <p className="truncate text-faint text-xs">{getSubtitle(artifact)}</p>
      </div>
      {r2Url ? (
        <ToolButton
          label="View Online"
          className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
          onClick={() => openExternalUrl(r2Url)}
        >
          <Globe aria-hidden="true" />
        </ToolButton>
      ) : null}
      <Button size="xs" variant="outline" onClick={() => void open()}>
        {local ? appIcon(artifact.metadata, 13) : null}
        {local ? getActionButtonLabel(artifact) : 'Open'}
      </Button>
    </div>
  );
}
