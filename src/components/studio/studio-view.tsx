'use client';

import { AppWindow } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { AppRecord } from '@/common/records/app';
import { track } from '@/src/analytics/analytics';
import { placeOfPanel, type StudioPlace } from '@/src/components/apps/lifecycle.pure';
import { NewApp } from '@/src/components/apps/new-app';
import { useAppFolder } from '@/src/components/apps/running/use-app-folder';
import { NoProject } from '@/src/components/common/no-project';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import { CanvasSelectionProvider } from '@/src/components/composer/canvas-selection';
import { Button, EmptyState, ErrorNote } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { AppStudio, NARROW } from './app-studio';
import { NextStep } from './publish-panel';
import type { PublishStep } from './publish-state.pure';
import { ReleaseDialog } from './release-dialog';
import { StudioHeader } from './studio-header';
import { useAdvanced } from './use-advanced';
import { useAppPublishing } from './use-app-publishing';

/** One app of a project at a time: how it looks, and the agent that works on it. */
export function StudioPage({
  projectId,
  webAppId,
  panel,
}: {
  projectId?: string;
  webAppId?: string;
  /**
   * Plain text from the address; placeOfPanel decides whether it names a panel.
   */
  panel?: string;
}) {
  // The project that is open in the store, used when the address names none.
  const open = useProjectStore(({ id }) => id);
  const id = projectId || open;
  if (!id) return <NoProject />;
  // The key starts StudioView afresh for another project, so the chosen place, the open dialog for
  // a new app and the id remembered as gone don't carry over.
  return (
    <ProjectOfPath projectId={id}>
      <StudioView key={id} projectId={id} webAppId={webAppId} panel={panel} />
    </ProjectOfPath>
  );
}

/** The address says which app is shown, and can say which panel, so that links from anywhere lead to theirs. */
function StudioView({
  projectId,
  webAppId,
  panel,
}: {
  projectId: string;
  webAppId?: string;
  panel?: string;
}) {
  const router = useRouter();
  const connected = useQuarnAvailable();
  const { apps, loading, refreshing, error, reload } = useProjectApps(projectId);
  const [assistantOpen, setAssistantOpen] = useState(true);
  const [adding, setAdding] = useState(false);
  const [isAdvanced, setAdvanced] = useAdvanced();
  // Where the studio stands until a link, a step or the user leads elsewhere. Area and panel are
  // set together, so that they fit each other.
  const [place, setPlace] = useState<StudioPlace>({ area: 'build', panel: 'preview' });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a link to another app names its panel anew
  useEffect(() => {
    // Without a panel that placeOfPanel recognises, the present place is kept. The effect also
    // depends on webAppId, so a link to another app with the same panel name opens that panel
    // again, even if the user had moved away from it.
    const named = placeOfPanel(panel);
    if (named) setPlace(named);
  }, [panel, webAppId]);
  // Before the app looks whether something in its talk is to be seen.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so a narrow window doesn't show the
    // assistant for a moment first. It runs once; later changes of the window's width don't touch
    // the choice.
    if (window.innerWidth < NARROW) setAssistantOpen(false);
  }, []);
  // The app the address asks for, or undefined if the list doesn't have it, or not yet.
  const named = apps.find(({ id }) => id === webAppId);
  // An app that was just made comes with the next list; another one in its place would get what is written for it.
  const [gone, setGone] = useState<string>();
  useEffect(() => {
    // An id counts as gone only once the list has come to rest without it. During a refresh the
    // answer is still open.
    if (!named && !refreshing) setGone(webAppId);
  }, [named, refreshing, webAppId]);
  // Suppose the address names an app that isn't listed. While the list refreshes, gone differs
  // from the id and app is null, so nothing is shown in its place. If the app arrives, named is
  // used; if the refresh ends without it, gone becomes that id and the first app is taken. With no
  // id in the address, gone is undefined as well and the first app is taken at once. An empty list
  // gives null.
  const app = named ?? (webAppId === gone ? (apps[0] ?? null) : null);
  const { folder } = useAppFolder(projectId, app?.id ?? null);
  const isKnown = connected && !loading;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, as soon as the apps are known
  useEffect(() => {
    // Waits for the list so that app_count is the real number, and leaves the other values out of
    // the dependencies so that adding an app or changing the mode doesn't count as another
    // opening.
    if (isKnown) track('studio_opened', { app_count: apps.length, advanced: isAdvanced });
  }, [isKnown]);

  // The selection lives in the address alone: this changes the address, and the new webAppId comes
  // back as a prop. Using replace keeps switching between apps from filling the browser's history.
  const show = (next?: AppRecord) => router.replace(quarnAppHref(next?.id, { projectId }));
  const publishing = useAppPublishing(projectId, app, folder, reload);
  const { state } = publishing;
  // A release is only opened for review here, and ReleaseDialog appears once publishing.releasing
  // is set. Any other step leads to the deploy panel, and publish also sends a preview at once
  // without waiting for the result.
  const onStep = (step: PublishStep) => {
    if (step === 'release') return publishing.review();
    // There one sees it happen, or what went wrong.
    setPlace({ area: 'release', panel: 'deploy' });
    if (step === 'publish') void publishing.send('preview');
  };

  // Stands after the hooks on purpose: returning earlier would change how many run between
  // renders.
  if (!connected) {
    return (
      <p className="grid h-full place-items-center p-8 text-muted-foreground">
        Build isn't connected on this computer yet. Open Build from the sidebar to set it up.
      </p>
    );
  }
  // An app that can be shown comes before an error, so a failed reload doesn't take the studio
  // away while the list still has the app. Nothing is drawn while loading, nor when there are apps
  // but the one in the address is still awaited; only a list known to be empty gives the offer to
  // add one. In the header, a missing deployable counts as deployable, since only false removes
  // the next step.
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      <StudioHeader
        projectId={projectId}
        apps={apps}
        hasNoApps={apps.length === 0 && !loading && !error}
        selected={app}
        state={state}
        isAdvanced={isAdvanced}
        assistantOpen={assistantOpen}
        action={
          app && app.deployable !== false ? (
            <NextStep
              short
              step={state?.next ?? 'publish'}
              resting={!state?.next}
              unseen={Boolean(state?.next) && place.panel === 'deploy'}
              onStep={onStep}
            />
          ) : null
        }
        folder={folder?.exists ? (folder.local_path ?? null) : null}
        onChanged={reload}
        onDeleted={() => {
          // The list held here still has the deleted app, so the next one is searched for among
          // the others. If there is none, show gets undefined and the address names no app.
          reload();
          show(apps.find(({ id }) => id !== app?.id));
        }}
        onOpenFiles={() => setPlace({ area: 'build', panel: 'code' })}
        onSelect={show}
        onAdvancedChange={setAdvanced}
        onToggleAssistant={() => setAssistantOpen(!assistantOpen)}
      />
      {app ? (
        <CanvasSelectionProvider key={app.id} place={`app:${app.id}`}>
          <AppStudio
            projectId={projectId}
            app={app}
            apps={apps}
            publishing={publishing}
            place={place}
            isAdvanced={isAdvanced}
            assistantOpen={assistantOpen}
            setAssistantOpen={setAssistantOpen}
            onPlace={setPlace}
          />
        </CanvasSelectionProvider>
      ) : error ? (
        <ErrorNote
          className="m-6"
          reason={error.message || "Couldn't load this project's apps, so nothing is selected."}
          onRetry={reload}
        />
      ) : loading || apps.length > 0 ? null : (
        <div className="grid flex-1 place-items-center">
          <EmptyState
            icon={<AppWindow />}
            title="No apps in this project yet"
            action={
              <Button size="sm" onClick={() => setAdding(true)}>
                New app
              </Button>
            }
          >
            Add one, and tell your agent what it should do.
          </EmptyState>
        </div>
      )}
      {app && publishing.releasing ? (
        <ReleaseDialog
          projectId={projectId}
          app={app}
          publishing={publishing}
          onClose={publishing.endReview}
          onConfirmed={() => track('release_submitted')}
          onViewLogs={() => {
            // Ends the review first, so that the dialog doesn't cover the logs it leads to.
            publishing.endReview();
            setPlace({ area: 'operate', panel: 'logs' });
          }}
        />
      ) : null}
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </div>
  );
}
