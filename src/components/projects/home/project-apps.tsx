'use client';

import { LayoutGrid, Plus } from 'lucide-react';
import { useState } from 'react';
import type { AppRecord } from '@/common/records/app';
import { AppCard } from '@/src/components/apps/app-preview-card';
import { NewApp } from '@/src/components/apps/new-app';
import { useRecentWork } from '@/src/components/common/recent-work';
import { ProjectSection } from '@/src/components/common/section';
import { Button, Skeleton, useScrolledTo } from '@/src/components/kit';

/** Each page that is shown alive runs. */
const MOST_LIVE = 4;

/**
 * The number appears only when there is something to count: linksTo(7) ends in `All 7`, while
 * linksTo(0), which AppRow asks for as long as it shows placeholders, ends in plain `All`.
 */
const linksTo = (count: number) => [
  { href: '/quarn/workspace', label: 'Main app' },
  { href: '/quarn/dashboard', label: count > 0 ? `All ${count}` : 'All' },
];

/** The project's apps; a press asks the team about one. */
export function ProjectApps({ projectId, onPick }: { projectId: string; onPick: (app: AppRecord) => void }) {
  // An empty list has two meanings. While it is loading it goes to AppRow, which draws
  // placeholders; only once it has settled does it count as having no apps. Without the check of
  // `loading`, NoApps could appear before the list has arrived.
  const { apps, loading } = useRecentWork();
  const [adding, setAdding] = useState(false);
  return (
    <>
      {apps.length === 0 && !loading ? (
        <NoApps onNewApp={() => setAdding(true)} />
      ) : (
        <AppRow apps={apps} onPick={onPick} />
      )}
      {/* Here, because what offers it goes as soon as there is an app, while its code and first request are still to come. */}
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </>
  );
}

function NoApps({ onNewApp }: { onNewApp: () => void }) {
  // `incomplete` keeps a list that couldn’t be read apart from one that is really empty, so a
  // failed read is not told as a project without apps. The button depends on `quarnAvailable`
  // alone and can therefore stand beside either text.
  const { incomplete, quarnAvailable } = useRecentWork();
  return (
    <ProjectSection title="Apps">
      <div className="flex items-center gap-3 rounded-lg border border-dashed px-4 py-3.5">
        <LayoutGrid aria-hidden="true" className="size-5 shrink-0 text-faint" strokeWidth={1.6} />
        <div className="min-w-0 flex-1">
          <p className="font-medium">
            {incomplete ? 'Apps can’t be read at the moment' : 'No apps in this project yet'}
          </p>
          <p className="text-muted-foreground">
            {incomplete
              ? 'They come back by themselves once the cloud answers.'
              : 'Add your first app in #general, or tell the AI agent what you need in the prompt box.'}
          </p>
        </div>
        {quarnAvailable ? (
          <Button size="sm" variant="outline" onClick={onNewApp}>
            <Plus aria-hidden="true" />
            New app
          </Button>
        ) : null}
      </div>
    </ProjectSection>
  );
}

/**
 * An empty list gets here only while it is loading, so it means placeholders and not a message.
 * The two skeletons are as wide as a card (`w-62`).
 */
function AppRow({ apps, onPick }: { apps: readonly AppRecord[]; onPick: (app: AppRecord) => void }) {
  // The second argument is 2 * 4 = 8. Of the cards that are shown, those at index 0 to 3 may run
  // live and those from index 4 on may not, however long the row gets. `end` is rendered after the
  // last card, inside the element that scrolls.
  const [shown, end] = useScrolledTo(apps, 2 * MOST_LIVE);
  return (
    <ProjectSection title="Apps" links={linksTo(apps.length)}>
      {/* What lies further right fades out: the row scrolls. */}
      <div className="-m-1 flex gap-3 overflow-x-auto p-1 pr-8 [mask-image:linear-gradient(to_left,transparent,black_2rem)] [scrollbar-width:thin]">
        {apps.length === 0
          ? [1, 2].map((place) => <Skeleton key={place} className="h-49 w-62 shrink-0 rounded-lg" />)
          : shown.map((app, index) => (
              <AppCard
                key={app.id}
                app={app}
                allowLive={index < MOST_LIVE}
                verb="Ask about"
                onSelect={() => onPick(app)}
                className="w-62 shrink-0"
              />
            ))}
        {end}
      </div>
    </ProjectSection>
  );
}
