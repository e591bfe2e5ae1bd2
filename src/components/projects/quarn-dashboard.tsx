'use client';

import { AppWindow, Plus } from 'lucide-react';
import dynamic from 'next/dynamic';
import { useRouter } from 'next/navigation';
import { type ComponentType, useEffect, useState } from 'react';
import type { AppRecord } from '@/common/records/app';
import { AppEnvPanel } from '@/src/components/apps/app-env-panel';
import { AppTargetPicker } from '@/src/components/apps/app-target-picker';
import { AppsTable } from '@/src/components/apps/apps-table';
import { DomainsPanel } from '@/src/components/apps/domains-panel';
import { NewApp } from '@/src/components/apps/new-app';
import { FilterDropdown } from '@/src/components/apps/published/filter-dropdown';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { AiGatewayPanel } from '@/src/components/cloud/ai-gateway-panel';
import { CloudAuthPanel } from '@/src/components/cloud/auth';
import { CloudDatabasePanel } from '@/src/components/cloud/database';
import { DeployActions } from '@/src/components/cloud/deploy-actions';
import { DeployStatus } from '@/src/components/cloud/deploy-status';
import { DeploymentHistoryPanel } from '@/src/components/cloud/deployment-history-panel';
import { CloudFunctionsPanel } from '@/src/components/cloud/functions-panel';
import { LocalEnvPanel } from '@/src/components/cloud/local-env-panel';
import { AgentAccessBadge, NeonObjectStoragePanel } from '@/src/components/cloud/object-storage-panel';
import { PaymentsPanel } from '@/src/components/cloud/payments';
import { AuthCard, DatabaseCard, EnvCard, StorageCard } from '@/src/components/cloud/resource-cards';
import { CloudStoragePanel } from '@/src/components/cloud/storage';
import { NoProject } from '@/src/components/common/no-project';
import { memoryHref, projectHref } from '@/src/components/common/page-links.pure';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import { ChatChannelsPanel } from '@/src/components/connections/chat-channels-panel';
import { CloudConnectionsPanel } from '@/src/components/connections/cloud-connections-panel';
import {
  Button,
  EmptyState,
  ErrorNote,
  PageSkeleton,
  SegmentedChoice,
  Spinner,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  useChosen,
} from '@/src/components/kit';
import { QUARN_RESOURCES, resourceLabel } from '@/src/constants/project-resources';
import { useAppFolders } from '@/src/quarn-client/use-app-folders';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useProjectStore } from '@/src/stores/project';

/**
 * This code is loaded only when AskForChange renders it, which takes at least one app. No loading
 * state is given, so nothing stands in its place until it arrives.
 */
const ProjectComposer = dynamic(() => import('./project-composer').then((module) => module.ProjectComposer));

/**
 * Partial, because each table holds only some of the resources. Used with `satisfies`, it rejects
 * a key that QUARN_RESOURCES doesn’t know and a component with the wrong props, yet leaves each
 * table its exact keys, from which SectionId is built.
 */
type Sections<Props> = Partial<Record<keyof typeof QUARN_RESOURCES, ComponentType<Props>>>;

/**
 * Each section of the project is given both, but may take less: Extras reads only `projectId`.
 */
interface ProjectSectionProps {
  projectId: string;
  onNewApp: () => void;
}

/**
 * `app` is required, so Dashboard renders these sections only once it has one and shows NoApps in
 * their place until then.
 */
interface AppSectionProps {
  projectId: string;
  app: AppRecord;
  /** Chooses another one. */
  onApp: (id: string) => void;
}

/** Sections about one app, which is chosen above them. A new panel needs one line here, or with the project's. */
const OF_APP = {
  deploy: Publish,
  // The key makes another app mount a new panel, so nothing typed or loaded for the previous one
  // is carried over.
  domains: ({ projectId, app }: AppSectionProps) => (
    <DomainsPanel key={app.id} projectId={projectId} appId={app.id} />
  ),
  env: Keys,
} satisfies Sections<AppSectionProps>;

/**
 * The order of the keys is the order of the tabs. Overview and Extras can be named here, ahead of
 * where they are written, because function declarations are hoisted; as `const` arrow functions
 * they would not be ready yet.
 */
const OF_PROJECT = {
  overview: Overview,
  database: CloudDatabasePanel,
  auth: CloudAuthPanel,
  storage: CloudStoragePanel,
  connections: CloudConnectionsPanel,
  'chat-channels': ChatChannelsPanel,
  payments: PaymentsPanel,
  'ai-gateway': AiGatewayPanel,
  functions: Extras,
} satisfies Sections<ProjectSectionProps>;

/**
 * A line added to either table extends this type, the tabs and the names that links may use. An id
 * belongs in one table only, since Dashboard looks in both and renders what it finds in each.
 */
type SectionId = keyof typeof OF_APP | keyof typeof OF_PROJECT;
/**
 * The project’s sections come first, then those about one app, so `deploy` follows `functions`.
 * The cast is needed because Object.keys gives plain strings.
 */
const IDS = [...Object.keys(OF_PROJECT), ...Object.keys(OF_APP)] as SectionId[];

/** Links also name what is a part of a section here, or has another name. */
const PARTS: Partial<Record<string, SectionId>> = {
  webapps: 'overview',
  versions: 'deploy',
  billing: 'payments',
};

/** And what has a page of its own. */
const PAGES: Partial<Record<string, (projectId: string) => string>> = {
  design: (id) => projectHref(id, 'design'),
  // Documents are a view of the memory page, not a page by themselves.
  docs: (id) => memoryHref(id, { view: 'documents' }),
  // These addresses carry no project, so the id that is passed in goes unused. Both spellings,
  // with and without the s, lead to the same page.
  workflow: () => '/quarn/workflow',
  workflows: () => '/quarn/workflow',
  business: () => '/quarn/business',
};

/**
 * A section’s own id wins, then its other names, then the overview: `env` stays `env`, `versions`
 * gives `deploy`, and an unknown or missing name gives `overview`. Object.hasOwn matters because a
 * plain object also answers to inherited names; `constructor` would otherwise yield a function in
 * place of an id.
 */
const sectionOf = (name = ''): SectionId =>
  IDS.find((id) => id === name) ?? (Object.hasOwn(PARTS, name) ? PARTS[name]! : 'overview');

/** What a project has in the cloud: its apps, what was published of them, and what they share. */
export function QuarnDashboardPage({ projectId, section }: { projectId?: string; section?: string }) {
  const open = useProjectStore(({ id }) => id);
  // The project in the address goes before the one that is open. With `||`, an empty id also falls
  // through to the open one.
  const id = projectId || open;
  if (!id) return <NoProject />;
  // This has to be looked up before `sectionOf`, which would turn a name such as `design` into the
  // overview. The Dashboard below is keyed by project, so the chosen app and an open dialog don’t
  // outlive a change of project.
  const page = section && Object.hasOwn(PAGES, section) ? PAGES[section] : undefined;
  return (
    <ProjectOfPath projectId={id}>
      {page ? <Onward href={page(id)} /> : <Dashboard key={id} projectId={id} section={sectionOf(section)} />}
    </ProjectOfPath>
  );
}

function Onward({ href }: { href: string }) {
  const router = useRouter();
  // Replacing keeps this address out of the history. If it were pushed, the Back button would
  // return here and be sent onward again.
  useEffect(() => router.replace(href), [router, href]);
  return <PageSkeleton />;
}

/** The address says which section is shown, so that links from anywhere lead to theirs. */
function Dashboard({ projectId, section }: { projectId: string; section: SectionId }) {
  const router = useRouter();
  const { apps } = useProjectApps(projectId);
  const [adding, setAdding] = useState(false);
  const onNewApp = () => setAdding(true);
  // The choice is held above the sections, so it stays the same when moving between publishing,
  // domains and keys. There may be no app to choose, which is why what follows checks for it. The
  // dropdown appears only from two apps on.
  const [app, choose] = useChosen(apps, ({ id }) => id);
  // Only one of the two lookups finds a component, as the tables share no id. The casts widen the
  // tables so that an id of the other one may be looked up and gives undefined.
  const OfApp = (OF_APP as Sections<AppSectionProps>)[section];
  const OfProject = (OF_PROJECT as Sections<ProjectSectionProps>)[section];
  return (
    <Tabs
      value={section}
      onValueChange={(next) => {
        // For project `p1` and the tab `env` this leads to
        // `/quarn/dashboard?project=p1&panel=env`. The project is written out even if it came from
        // the store, so the address names it from then on.
        const query = new URLSearchParams({ project: projectId, panel: next });
        // No state is set here: the tab changes when the new address comes back as `section`. With
        // manual activation the arrow keys only move the focus, so passing over tabs doesn’t load
        // each of them.
        router.replace(`/quarn/dashboard?${query}`);
      }}
      activationMode="manual"
      className="h-full"
    >
      <h1 className="sr-only">Build</h1>
      <div className="bm-middle -mb-1 shrink-0 pt-5 pb-1">
        <TabsList aria-label="Sections">
          {IDS.map((id) => (
            <TabsTrigger key={id} value={id} title={QUARN_RESOURCES[id].description}>
              {resourceLabel(id)}
            </TabsTrigger>
          ))}
        </TabsList>
      </div>
      <TabsContent value={section} className="bm-middle -outline-offset-2 pt-5 pb-8">
        {OfApp && app && apps.length > 1 ? (
          <div className="mb-4">
            <FilterDropdown
              label="App"
              value={app.id}
              options={apps.map(({ id, name }) => ({ value: id, label: name }))}
              onSelect={choose}
            />
          </div>
        ) : null}
        {OfProject ? <OfProject projectId={projectId} onNewApp={onNewApp} /> : null}
        {OfApp && app ? <OfApp projectId={projectId} app={app} onApp={choose} /> : null}
        {OfApp && !app ? <NoApps projectId={projectId} onNewApp={onNewApp} /> : null}
      </TabsContent>
      {/* Here, because what offers it goes as soon as there is an app, also one whose code is still to come. */}
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </Tabs>
  );
}

/** Why there is no app to show, and the way to one. */
function NoApps({ projectId, onNewApp }: ProjectSectionProps) {
  // The order of the checks matters: that there are no apps is said only after a read that has
  // finished without an error.
  const { loading, error, reload } = useProjectApps(projectId);
  if (loading) return <Spinner label="Loading apps…" />;
  // With `||`, an error whose message is empty still gets a sentence to show.
  if (error) return <ErrorNote reason={error.message || 'Your apps couldn’t be read.'} onRetry={reload} />;
  return (
    <EmptyState
      icon={<AppWindow />}
      title="No apps in this project yet"
      action={<NewAppButton onClick={onNewApp} />}
    >
      Once there is one, you look after it here.
    </EmptyState>
  );
}

function NewAppButton({ variant, onClick }: { variant?: 'outline'; onClick: () => void }) {
  return (
    <Button size="sm" variant={variant} onClick={onClick}>
      <Plus aria-hidden="true" />
      New app
    </Button>
  );
}

/**
 * An empty list goes to NoApps, which sorts out by itself whether it is loading, failed or really
 * empty. The card for keys appears only with at least one app, while the database, auth and
 * storage cards don’t depend on apps.
 */
function Overview({ projectId, onNewApp }: ProjectSectionProps) {
  const openApp = useOpenApp(projectId);
  // `reload` goes to the table as `onChanged`, so a change made there is followed by a new read of
  // the list.
  const { apps, reload } = useProjectApps(projectId);
  const folderFor = useAppFolders(projectId);
  return (
    <div className="space-y-6">
      {apps.length > 0 ? (
        <section aria-label="Apps">
          <header className="mb-2 flex h-8 items-center justify-between">
            <h2 className="font-medium text-faint text-xs">Apps</h2>
            <NewAppButton variant="outline" onClick={onNewApp} />
          </header>
          <AppsTable
            apps={apps}
            folderFor={folderFor}
            onOpenApp={({ id }) => openApp(id)}
            onChanged={reload}
          />
        </section>
      ) : (
        <NoApps projectId={projectId} onNewApp={onNewApp} />
      )}
      <AskForChange projectId={projectId} apps={apps} />
      <section aria-label="In the cloud">
        <h2 className="mb-2 font-medium text-faint text-xs">In the cloud</h2>
        <div className="grid gap-4 lg:grid-cols-2">
          <DatabaseCard projectId={projectId} />
          <AuthCard projectId={projectId} />
          <StorageCard projectId={projectId} />
          {apps.length > 0 ? <EnvCard projectId={projectId} /> : null}
        </div>
      </section>
    </div>
  );
}

/** Asks the project's team for something about one of its apps. */
function AskForChange({ projectId, apps }: { projectId: string; apps: readonly AppRecord[] }) {
  // Unlike the dialog in Dashboard, this one can live beside what opens it: the section is there
  // only while there is an app, so adding another doesn’t take it away.
  const [adding, setAdding] = useState(false);
  // The primary one comes first.
  const [app, choose] = useChosen(apps, ({ id }) => id);
  // Without an app the whole section goes, so the composer below has one to name in its
  // placeholder and in `about`. The draft is named after the project and not the app: choosing
  // another app changes what the message is about, but not which draft is used.
  if (!app) return null;
  return (
    <section aria-label="Ask for a change">
      <header className="mb-2 flex h-8 items-center gap-2">
        <h2 className="font-medium text-faint text-xs">Ask for a change in</h2>
        <AppTargetPicker apps={apps} value={app.id} onChange={choose} onCreateApp={() => setAdding(true)} />
      </header>
      <ProjectComposer
        projectId={projectId}
        draft={`apps:${projectId}`}
        placeholder={`What should change in ${app.name}?`}
        about={[{ type: 'app', label: app.name, value: app.id }]}
      />
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </section>
  );
}

function Extras({ projectId }: { projectId: string }) {
  return (
    <div className="space-y-4">
      <AgentAccessBadge />
      <CloudFunctionsPanel projectId={projectId} />
      <NeonObjectStoragePanel projectId={projectId} />
    </div>
  );
}

/**
 * `as const` keeps the values as the literals `simple` and `advanced`, which is what the state in
 * Publish accepts; as plain strings they would not fit `setMode`.
 */
const MODES = [
  { value: 'simple', label: 'Simple' },
  { value: 'advanced', label: 'Advanced' },
] as const;

/**
 * Only the upper grid is keyed by app, so its actions and status start afresh for another one. The
 * history stays mounted and is given the new id; through `onApp` it can also change the app for
 * the whole dashboard.
 */
function Publish({ projectId, app, onApp }: AppSectionProps) {
  // This sits outside the keyed grid, so it survives a change of app. Leaving the section unmounts
  // it, and the next visit starts with `simple`.
  const [mode, setMode] = useState<'simple' | 'advanced'>('simple');
  return (
    <div className="space-y-4">
      <div key={app.id} className="grid items-start gap-4 lg:grid-cols-2">
        <DeployActions projectId={projectId} webAppId={app.id} />
        <DeployStatus projectId={projectId} webAppId={app.id} />
      </div>
      <DeploymentHistoryPanel
        projectId={projectId}
        webAppId={app.id}
        onApp={onApp}
        mode={mode}
        controls={
          <SegmentedChoice size="sm" label="Details" value={mode} onChange={setMode} options={MODES} />
        }
      />
    </div>
  );
}

/**
 * The key covers both panels, so what was entered for one app can’t stay on screen under another.
 * The local panel is given only the app, the other one the project as well.
 */
function Keys({ projectId, app }: AppSectionProps) {
  return (
    <div key={app.id} className="grid items-start gap-4 lg:grid-cols-2">
      <AppEnvPanel projectId={projectId} webAppId={app.id} />
      <LocalEnvPanel webAppId={app.id} />
    </div>
  );
}
