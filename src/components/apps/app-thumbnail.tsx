'use client';

import { appServesAPage, appTypeMeta, resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { AppThumb, pictureHint } from '@/src/components/common/app-thumb';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { cn, InlineStatus } from '@/src/components/kit';
import { hasSummary, SummaryChips, useAppSummary } from './app-summary';

interface AppThumbnailProps {
  app: AppRecord;
  /** Its page may be loaded, which is work for the computer. */
  allowLive: boolean;
  /** Its size. */
  className: string;
}

/** An app on a card: how it looks, or what it does when it has no page. */
export function AppThumbnail({ app, allowLive, className }: AppThumbnailProps) {
  // Everything but the id, status and description is needed here. Those are taken by the summary
  // itself.
  const { name, type, framework, projectId, screenshotUrl } = app;
  // The summary is read by project, so an app without one gets the ordinary thumbnail even if its
  // kind has a summary. The reading sits in a component of its own because a hook can't be called
  // behind a condition.
  if (projectId && hasSummary(type)) {
    return <Summary app={app} projectId={projectId} className={className} />;
  }
  // Worked out even when allowLive is false, because the hint depends on it. An app that has a
  // page but may not load it gets neither an address nor a hint, while one without an address gets
  // the hint that explains the missing picture.
  const address = appServesAPage(type) ? resolveAppIframeUrl(app) : undefined;
  return (
    <AppThumb
      imageUrl={screenshotUrl}
      address={allowLive ? address : null}
      hint={address ? undefined : pictureHint(app)}
      name={name}
      type={type}
      framework={framework}
      className={className}
    />
  );
}

/**
 * Takes projectId apart from the app because the caller has already made sure that it is there,
 * which the record's own type doesn't promise.
 */
function Summary({ app, projectId, className }: { app: AppRecord; projectId: string; className: string }) {
  const { id: appId, type, framework, status, description } = app;
  // Null while reading. The box then keeps its size and tint and shows only the icon, so the card
  // doesn't jump when the words arrive.
  const summary = useAppSummary(projectId, { appId, type, status });
  // The app's own description goes before the one from the summary, and an empty one counts as
  // missing. The action at the bottom is plain text hidden from screen readers, since nothing here
  // can be pressed and the card around it has to supply the link or button.
  return (
    <div
      className={cn('@container flex flex-col overflow-hidden rounded-md text-muted-foreground', className)}
      style={{ background: appTypeMeta(type, framework).accent.tint }}
    >
      <div className="flex min-h-0 flex-1 flex-col gap-1.5 p-3 text-xs @sm:gap-2.5 @sm:p-5 @sm:text-sm">
        <p className="flex items-center justify-between gap-2">
          <AppTypeIcon type={type} framework={framework} size={18} strokeWidth={1.5} />
          {summary ? (
            <InlineStatus className="text-xs" status={summary.state.status} label={summary.state.label} />
          ) : null}
        </p>
        {summary ? (
          <>
            <p className="line-clamp-2 shrink-0">{description || summary.description}</p>
            {/* A small card has room for one row of them, and half of another. */}
            <div className="max-h-5.5 min-h-0 overflow-hidden @sm:max-h-none">
              <SummaryChips chips={summary.chips} />
            </div>
            <p className="mt-auto flex shrink-0 justify-between gap-2 text-xs">
              <span className="truncate">{summary.facts}</span>
              <span aria-hidden="true" className="shrink-0">
                {summary.action} →
              </span>
            </p>
          </>
        ) : null}
      </div>
    </div>
  );
}
