'use client';

import { ArrowLeft, ArrowUpRight, X } from 'lucide-react';
import { useRef } from 'react';
import type { HandoverItem } from '@/common/daemon/console';
import { AppThumb } from '@/src/components/common/app-thumb';
import { openExternalUrl } from '@/src/components/common/open-links';
import { SectionLabel } from '@/src/components/console/rows/marks';
import { useOpenTask } from '@/src/components/console/use-open-task';
import { Button, IconButton } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { DeckSheet } from './deck-sheet';
import { TaskDeliverables } from './task-deliverables';

/** A look at finished work without leaving what one was doing. */
export function DeckReviewPanel({
  projectId,
  item,
  fill,
  onBack,
  onClose,
  onHeight,
  navigate,
}: {
  /**
   * Null is allowed: the hook below then gets an empty string, as hooks have to be called on every
   * render and can't be skipped.
   */
  projectId: string | null;
  item: HandoverItem;
  fill: boolean;
  /**
   * Runs for the arrow in the header and for Escape, which DeckSheet listens for on the whole
   * window. Escape therefore leads back and doesn't close the panel, even when onClose is given.
   */
  onBack: () => void;
  /**
   * Without it the header has no hide button, and going back is the way out.
   */
  onClose?: () => void;
  /**
   * Called by DeckSheet on mount and whenever the content changes its size, with at least 560.
   * With 100 px around the list and 600 px of content it gets 724; with 300 px of content the sum
   * is 424, so 560 is reported.
   */
  onHeight: (height: number) => void;
  /** Opens a page of the app in the main window. */
  navigate: (href: string) => void;
}) {
  // An empty targets list makes the subtitle fall back to “Handed over”, and without a previewUrl
  // the whole preview block is left out.
  const { taskId, channelId, title, targets, previewUrl } = item;
  const { openTask, routing } = useOpenTask(projectId ?? '', undefined, navigate);
  // Created here but attached by DeckSheet to its scrolling section, which it measures and focuses
  // on mount.
  const list = useRef<HTMLDivElement>(null);
  // Shared by the header button and by the deliverables that can't open in the browser, so both
  // take the same way to the task.
  const openInApp = () => void openTask({ taskId, channelId, title });
  return (
    <DeckSheet
      label={`Preview of ${title}`}
      fill={fill}
      list={list}
      onHeight={onHeight}
      onEscape={onBack}
      header={
        <header className="drag shrink-0 border-b px-3 py-2.5">
          <div className="flex items-center gap-2">
            <IconButton size="sm" label="Back to the command center" onClick={onBack}>
              <ArrowLeft />
            </IconButton>
            <BrimletMark size={18} className="shrink-0" />
            <span className="flex-1 truncate text-faint text-xs">Brimlet Code · Review</span>
            <Button size="xs" variant="outline" disabled={routing !== null} onClick={openInApp}>
              Open in Brimlet <ArrowUpRight aria-hidden="true" />
            </Button>
            {onClose ? (
              <IconButton
                size="sm"
                label="Close"
                title="Hide — reopen from the Brimlet tray icon"
                onClick={onClose}
              >
                <X />
              </IconButton>
            ) : null}
          </div>
          <h1 className="mt-1 truncate px-1 font-semibold text-lg">{title}</h1>
          <p className="truncate px-1 text-muted-foreground">{targets.join(' · ') || 'Handed over'}</p>
        </header>
      }
    >
      <div className="space-y-4 p-4">
        {previewUrl ? (
          <div className="space-y-2">
            <AppThumb address={previewUrl} name={title} className="aspect-16/10 w-full" />
            <Button size="sm" variant="outline" onClick={() => openExternalUrl(previewUrl)}>
              Open the preview <ArrowUpRight aria-hidden="true" />
            </Button>
          </div>
        ) : null}
        <section aria-label="What came with it" className="space-y-1.5">
          <SectionLabel variant="deck">What came with it</SectionLabel>
          <TaskDeliverables taskId={taskId} reading="Reading the handover…" onOpenInApp={openInApp} />
        </section>
      </div>
    </DeckSheet>
  );
}
