'use client';

import { appServesAPage, appTypeMeta, resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { AppThumb, pictureHint } from '@/src/components/common/app-thumb';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { cn } from '@/src/components/kit';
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
  const { name, type, framework, projectId, screenshotUrl } = app;
  if (projectId && hasSummary(type)) {
    return <Summary app={app} projectId={projectId} className={className} />;
  }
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

function Summary({ app, projectId, className }: { app: AppRecord; projectId: string; className: string }) {
  const { id: appId, type, framework, status, description } = app;
  const summary = useAppSummary(projectId, { appId, type, status });
  return (
    <div
      className={cn(
        '@container flex flex-col items-center justify-center gap-2 overflow-hidden rounded-md px-4 text-center text-muted-foreground',
        className,
      )}
      style={{ background: appTypeMeta(type, framework).accent.tint }}
    >
      <AppTypeIcon type={type} framework={framework} size={26} strokeWidth={1.5} />
      {summary ? (
        <>
          <p className="line-clamp-2 max-w-sm @max-xs:hidden">{description || summary.description}</p>
          <div className="@max-xs:hidden empty:hidden">
            <SummaryChips chips={summary.chips} />
          </div>
          <p className="text-xs">{summary.facts}</p>
        </>
      ) : null}
    </div>
  );
}
