'use client';

import { Code, FolderDown, FolderOpen } from 'lucide-react';
import { Button, cn, IconButton, Mono, useTry } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { shortPath } from './publishRoutes.pure';

/** Where the app's code lies on this computer, or the way to get it here. */
export function AppFolderRow({
  path,
  onOpenFiles,
  onSync,
  onSetup,
  className,
}: {
  /**
   * Decides which of the two rows appears. Null means that there is no code here.
   */
  path: string | null;
  onOpenFiles?: () => void;
  /** Brings the code here. Answers why it couldn't. */
  onSync?: () => Promise<string | undefined>;
  /** Does so elsewhere, in place of `onSync`. */
  onSetup?: () => void;
  className?: string;
}) {
  // A returned text is shown as the error, and `undefined` means that nothing went wrong. Success
  // isn't shown by this row itself: it changes only when the parent passes a `path`.
  const [busy, bring, error] = useTry('App folder', async () => {
    // `onSetup` wins if both are given, and `onSync` is then never called. With neither of them
    // the button isn't drawn at all.
    if (!onSetup) return onSync?.();
    onSetup();
  });
  // Once there is a path, an error from an earlier attempt is no longer shown.
  if (path) {
    return (
      <div className={cn('flex min-w-0 items-center gap-1', className)}>
        <Mono title={path} className="min-w-0 truncate text-muted-foreground">
          {shortPath(path)}
        </Mono>
        {onOpenFiles ? (
          <IconButton size="xs" label="Open the Files tab" onClick={onOpenFiles}>
            <Code aria-hidden="true" />
          </IconButton>
        ) : null}
        <IconButton
          size="xs"
          label="Show it on this computer"
          onClick={() => void desktopApi()?.openLocalFolder(path)}
        >
          <FolderOpen aria-hidden="true" />
        </IconButton>
      </div>
    );
  }
  // An error goes before the busy text, and that before the plain "No code here yet". After an
  // error the same button offers to try again.
  return (
    <div
      className={cn('flex items-center gap-3 rounded-md border border-dashed px-3 py-2 text-sm', className)}
    >
      <span className={cn('min-w-0 flex-1', error ? 'text-danger' : 'text-muted-foreground')}>
        {error ?? (busy ? 'Getting the code…' : 'No code here yet')}
      </span>
      {onSync || onSetup ? (
        <Button
          size="xs"
          variant="outline"
          onClick={bring}
          loading={busy}
          icon={<FolderDown aria-hidden="true" />}
        >
          {error ? 'Try again' : 'Set up'}
        </Button>
      ) : null}
    </div>
  );
}
