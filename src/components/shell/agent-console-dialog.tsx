'use client';

import dynamic from 'next/dynamic';
import { Dialog, DialogContent, DialogTitle, LIGHT_DIALOG, Spinner } from '@/src/components/kit';

/** A file of its own: the frame stands without it. */
const SubagentConsole = dynamic(
  () => import('@/src/components/console/subagent-console').then((module) => module.SubagentConsole),
  { loading: () => <Spinner label="Looking at what’s running…" className="m-6" /> },
);

/** Every agent at work, over whatever page is open: for work that belongs to no task which could be opened. */
export function AgentConsoleDialog({
  projectId,
  first,
  onClose,
  onCloseAutoFocus,
}: {
  projectId: string;
  /** The run to look at from the start. */
  first?: string;
  onClose: () => void;
  onCloseAutoFocus: (event: Event) => void;
}) {
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        {...LIGHT_DIALOG}
        aria-describedby={undefined}
        onOpenAutoFocus={(event) => {
          // Its first button ends all work, and whoever opens it may be typing an answer already.
          event.preventDefault();
          (event.currentTarget as HTMLElement).focus();
        }}
        onCloseAutoFocus={onCloseAutoFocus}
        // A link leads to the page under it.
        onClick={({ target }) => (target as Element).closest('a') && onClose()}
        className="block h-[86vh] overflow-hidden rounded-xl p-0 sm:w-[min(1600px,90vw)] sm:max-w-none"
      >
        <DialogTitle className="sr-only">Agent console</DialogTitle>
        <SubagentConsole projectId={projectId} first={first} embedded />
      </DialogContent>
    </Dialog>
  );
}
