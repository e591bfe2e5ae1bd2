'use client';

import { Plus } from 'lucide-react';
import Link from 'next/link';
import { useState } from 'react';
import { appServesAPage } from '@/common/apps/app-types.pure';
import { AppThumbnail } from '@/src/components/apps/app-thumbnail';
import { NewApp } from '@/src/components/apps/new-app';
import { buildItem, useRecentWork } from '@/src/components/common/recent-work';
import { Button, cn, PageHeading, Skeleton, StatusDot } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { DeliverablesSection } from './deliverables-section';
import { LibrarySectionCard } from './library-card';
import { useAutomationsSummary, useFilesSummary, useTablesSummary } from './resource-summaries';
import { useDeliverableGroups } from './use-deliverable-groups';

/**
 * At most this many app thumbnails on the page are allowed to run live.
 */
const LIVE_PREVIEWS = 2;

/** Everything the open project has built, on one page. */
export function LibraryPage() {
  const projectId = useProjectStore(({ id }) => id);
  // The key makes React build the page anew when another project is opened, so a search, unfolded
  // tasks or an open "New app" dialog don't carry over from the last one.
  return <Library key={projectId} projectId={projectId} />;
}

function Library({ projectId }: { projectId: string }) {
  const name = useProjectStore((project) => project.name);
  const { quarnAvailable } = useRecentWork();
  // Hooks can't be called conditionally, so the three summaries are told by null that there is
  // nothing to ask for. An empty project id becomes null as well.
  const readable = quarnAvailable && projectId ? projectId : null;
  const tables = useTablesSummary(readable);
  const files = useFilesSummary(readable);
  const automations = useAutomationsSummary(readable);
  // Takes the project id without regard to `quarnAvailable`, so the deliverables don't depend on
  // the connection that the cards and the web apps need.
  const deliverables = useDeliverableGroups(projectId || null);
  // Each `key` serves three times: as React's key, as the card's `resource` and as the `panel` in
  // its address. `as const` keeps them literal, which the type of `resource` asks for. `noun` is
  // used only in the sentence that stands in a card while the connection is missing.
  const cards = [
    { key: 'database', hint: 'Tables and records behind your apps', summary: tables, noun: 'tables' },
    { key: 'storage', hint: 'Uploads, documents and media', summary: files, noun: 'files' },
    { key: 'workflow', hint: 'Work your apps do on their own', summary: automations, noun: 'automations' },
  ] as const;

  return (
    <div className="mx-auto w-full max-w-5xl space-y-9 px-8 pb-16">
      <PageHeading title="Library" description={`Everything ${name || 'this project'} has built.`} />
      <WebApps projectId={projectId} />
      <section aria-label="Data and automation" className="@container">
        <h2 className="mb-3 font-medium text-base">Data and automation</h2>
        <div className="grid gap-4 @3xl:grid-cols-3">
          {cards.map(({ key, hint, summary, noun }) => (
            <LibrarySectionCard
              key={key}
              resource={key}
              hint={hint}
              count={quarnAvailable ? summary.count : undefined}
              href={
                projectId
                  ? `/quarn/dashboard?project=${encodeURIComponent(projectId)}&panel=${key}`
                  : '/quarn'
              }
              disabled={!quarnAvailable}
            >
              {quarnAvailable ? summary.body : `Open the desktop app to see your ${noun}.`}
            </LibrarySectionCard>
          ))}
        </div>
      </section>
      <DeliverablesSection {...deliverables} />
    </div>
  );
}

/**
 * Picks one of four bodies, and the order matters: no connection comes first, then a placeholder
 * while loading, then the sentence for an empty list, then the apps. The placeholder needs an
 * empty list too, so apps that are already known stay in view while they are read again.
 */
function WebApps({ projectId }: { projectId: string }) {
  const { apps, loading, incomplete, quarnAvailable } = useRecentWork();
  // The app itself is kept beside what `buildItem` makes of it, because the filter below and the
  // thumbnail both need it.
  const items = apps.map((app) => ({ ...buildItem(app, projectId), app }));
  // Only apps that serve a page, have no picture and do have a preview address come into question,
  // and the first two of them in list order win. With four such apps the last two get
  // `allowLive={false}`. The list below asks `running.includes(item)`, which compares objects, so
  // this has to be filtered from the same `items` and not from copies.
  const running = items
    .filter(({ app, imageUrl, previewUrl }) => appServesAPage(app.type) && !imageUrl && previewUrl)
    .slice(0, LIVE_PREVIEWS);
  // `NewApp` is mounted only while this is true, so it starts afresh each time it is opened.
  const [adding, setAdding] = useState(false);
  // A lone app gets a 16:9 picture in a column of limited width; from two on they are 16:10 and
  // stand in two columns where there is room.
  const single = items.length === 1;
  const shape = cn('w-full', single ? 'aspect-video' : 'aspect-[16/10]');
  return (
    <section aria-label="Web apps">
      <header className="mb-3 flex h-8 items-center justify-between">
        <h2 className="font-medium text-base">Web apps</h2>
        {quarnAvailable && projectId ? (
          <Button size="sm" variant="outline" onClick={() => setAdding(true)}>
            <Plus aria-hidden="true" />
            New app
          </Button>
        ) : null}
      </header>
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
      {!quarnAvailable ? (
        <p className="text-muted-foreground">
          Build isn't connected on this computer, so apps can't be listed yet.
        </p>
      ) : items.length === 0 && loading ? (
        <Skeleton className="aspect-video w-full max-w-lg rounded-lg" />
      ) : items.length === 0 ? (
        <p className="text-muted-foreground">
          {incomplete
            ? 'Apps can’t be read at the moment.'
            : 'No apps yet. Ask Brimlet to build one from Home.'}
        </p>
      ) : (
        <div className={cn('grid gap-4', single ? 'max-w-lg' : 'sm:grid-cols-2')}>
          {items.map((item) => (
            <Link
              key={item.id}
              href={item.href}
              className="bm-focus group overflow-hidden rounded-lg border bg-raised transition-colors hover:border-input"
            >
              {/* To be looked at: the link is called by the app’s name. */}
              <div aria-hidden="true">
                <AppThumbnail
                  app={item.app}
                  allowLive={running.includes(item)}
                  className={cn(shape, 'rounded-none border-0')}
                />
              </div>
              <span className="flex items-center gap-2 border-t px-4 py-3">
                <span className="min-w-0 flex-1">
                  <span className="flex items-center gap-2">
                    <span className="truncate font-medium">{item.title}</span>
                    {item.status === 'idle' ? null : <StatusDot status={item.status} size={6} />}
                  </span>
                  {item.subtitle ? (
                    <span className="block truncate text-muted-foreground text-xs">{item.subtitle}</span>
                  ) : null}
                </span>
              </span>
            </Link>
          ))}
        </div>
      )}
    </section>
  );
}
