'use client';

import { AppWindow } from 'lucide-react';
import Link from 'next/link';
import { useRouter } from 'next/navigation';
import { NoProject } from '@/src/components/common/no-project';
import { projectHref } from '@/src/components/common/page-links.pure';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import {
  EmptyState,
  ErrorNote,
  PageHeading,
  PageSkeleton,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useProjectStore } from '@/src/stores/project';
import { WORKSPACE_TABS, type WorkspaceTab, WorkspaceTabContent } from './workspace-tab-content';

/** A project's main app with all that belongs to it, one tab for each concern. */
export function WorkspacePage({ projectId, tab }: { projectId?: string; tab?: string }) {
  const open = useProjectStore(({ id }) => id);
  // The project that was passed in wins over the one in the store. With `||`, an empty id also
  // falls back to the store.
  const id = projectId || open;
  if (!id) return <NoProject />;
  // The tab arrives as free text, so an unknown or missing one lands on the first entry, the
  // preview.
  const known = WORKSPACE_TABS.find((one) => one.id === tab) ?? WORKSPACE_TABS[0];
  // The key remounts `MainApp` when the project changes, so no state inside it is carried from one
  // project to the next.
  return (
    <ProjectOfPath projectId={id}>
      <MainApp key={id} projectId={id} tab={known.id} />
    </ProjectOfPath>
  );
}

function MainApp({ projectId, tab }: { projectId: string; tab: WorkspaceTab }) {
  const router = useRouter();
  const { apps, loading, error, reload } = useProjectApps(projectId);
  // Which is the main one may have changed since this page last knew, and the preview starts what it is given.
  const [app] = loading && apps.length > 1 ? [] : apps;
  // With two apps known and a load under way, `app` is undefined and the skeleton shows until the
  // answer names the first. A single known app is shown at once, even while loading. An error
  // skips the skeleton, so that it can be read and retried.
  if (!app && loading && !error) return <PageSkeleton />;
  // An error matters only without an app: if one is at hand, the page goes on showing it. No app
  // and no error, once loading is over, means the project has none.
  if (!app) {
    return (
      <div className="grid h-full place-items-center">
        {error ? (
          <ErrorNote reason={error.message || 'Your apps couldn’t be read.'} onRetry={reload} />
        ) : (
          <EmptyState
            isPage
            icon={<AppWindow />}
            title="No apps in this project yet"
            action={
              <Link href={projectHref(projectId)} className={buttonVariants({ size: 'sm' })}>
                Ask your team
              </Link>
            }
          >
            Ask your team for one. Everything about it then comes together here.
          </EmptyState>
        )}
      </div>
    );
  }
  // The open tab isn't kept in state here. It comes from the `tab` prop, and only the content of
  // that one tab is rendered.
  return (
    <Tabs
      value={tab}
      onValueChange={(next) => {
        // Replacing the address instead of pushing it keeps tab changes out of the history, so
        // Back leaves the workspace rather than stepping through tabs. The query is built anew
        // from project and tab; other parameters are dropped.
        router.replace(`/quarn/workspace?${new URLSearchParams({ project: projectId, tab: next })}`);
      }}
      activationMode="manual"
      className="h-full"
    >
      <div className="bm-middle -mb-1 shrink-0 pb-1">
        <PageHeading title={app.name} className="pb-2" />
        <TabsList aria-label="Workspace">
          {WORKSPACE_TABS.map(({ id, label }) => (
            <TabsTrigger key={id} value={id}>
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
      </div>
      <TabsContent value={tab} className="bm-middle -outline-offset-2 pt-5 pb-8">
        <WorkspaceTabContent tab={tab} projectId={projectId} appId={app.id} />
      </TabsContent>
    </Tabs>
  );
}
