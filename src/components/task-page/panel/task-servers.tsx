'use client';

import { AppServer } from '@/src/components/apps/running/app-server';
import { ErrorNote, SegmentedTabs, Spinner, useChosen } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';

/** What the servers of a task's apps print on this computer, one app at a time, the main one first. */
export function TaskServers({ projectId, appIds }: { projectId: string; appIds: readonly string[] }) {
  const { apps, loading, error, reload } = useProjectApps(projectId);
  // Walks the ids, not the apps, to keep the order of the task. Ids without a known app drop out:
  // ['b', 'x', 'a'] with apps a and b gives b, then a.
  const own = appIds.flatMap((id) => apps.find((app) => app.id === id) ?? []);
  const [app, choose] = useChosen(own, ({ id }) => id);
  // Loading and errors count only while there is no app to show, so a failed reload doesn't take
  // away a server already on screen.
  if (!app) {
    if (loading) return <Spinner label="Opening…" className="p-4" />;
    return error ? (
      <ErrorNote className="m-4" reason={error.message || 'The apps couldn’t be read.'} onRetry={reload} />
    ) : (
      <p className="p-4 text-muted-foreground">This task is not about an app that runs on this computer.</p>
    );
  }
  // The key gives each app its own AppServer, so switching doesn't mix the state of two apps.
  return (
    <div className="flex h-full min-h-0 flex-col gap-3 p-4">
      {own.length > 1 ? (
        <SegmentedTabs
          size="sm"
          label="App"
          className="self-start"
          value={app.id}
          onChange={choose}
          options={own.map(({ id, name }) => ({ value: id, label: name }))}
        />
      ) : null}
      <div className="min-h-0 flex-1">
        <AppServer key={app.id} projectId={projectId} app={app} />
      </div>
    </div>
  );
}
