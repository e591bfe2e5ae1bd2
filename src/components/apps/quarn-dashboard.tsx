'use client';

import { AppWindow } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { type ComponentType, useState } from 'react';
import type { AppFolder } from '@/common/apps/app-folder';
import type { AppRecord } from '@/common/apps/app-record';
import { DeployActions } from '@/src/components/cloud/deploy-actions';
import { DeployStatus } from '@/src/components/cloud/deploy-status';
import { DeploymentHistoryPanel } from '@/src/components/cloud/deployment-history-panel';
import { LocalEnvPanel } from '@/src/components/cloud/local-env-panel';
import { AuthCard, DatabaseCard, EnvCard, StorageCard } from '@/src/components/cloud/resource-cards';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  EmptyState,
  ErrorNote,
  SegmentedTabs,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@/src/components/kit';
import { ProjectOfPath } from '@/src/components/shell/project-of-path';
import { QUARN_RESOURCES, resourceLabel } from '@/src/constants/project-resources';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { AppEnvPanel } from './app-env-panel';
import { AppsTable } from './apps-table';
import { DomainsPanel } from './domains-panel';
import { NewApp } from './new-app';
import { FilterDropdown } from './published/filter-dropdown';

/**
 * Dashboard hands the same three props to whichever section is shown, and a section takes from
 * them what it needs.
 */
interface SectionProps {
  projectId: string;
  apps: readonly AppRecord[];
  /** The one that sections about a single app show. */
  app: AppRecord;
}

/** Each section that has a panel, in the order of the tabs. A new panel needs one line here. */
const SECTIONS = {
  overview: Overview,
  deploy: Publish,
  // Wrapped because DomainsPanel takes the app's id, not its record.
  domains: ({ projectId, app }: SectionProps) => <DomainsPanel projectId={projectId} appId={app.id} />,
  env: Keys,
} satisfies Partial<Record<keyof typeof QUARN_RESOURCES, ComponentType<SectionProps>>>;

type SectionId = keyof typeof SECTIONS;
/**
 * Object.keys keeps the order in which SECTIONS was written, which is how that object sets the
 * order of the tabs. The cast is needed because Object.keys is typed as plain strings.
 */
const IDS = Object.keys(SECTIONS) as SectionId[];

/** Links also name what is a part of a section here. */
const PARTS: Partial<Record<string, SectionId>> = { versions: 'deploy' };

/**
 * Tries a section's own id, then a part, then falls back to the overview: "env" stays "env",
 * "versions" becomes "deploy", and a missing or unknown name gives "overview". Object.hasOwn keeps
 * inherited names such as "constructor" from being taken for a part.
 */
const sectionOf = (name = ''): SectionId =>
  IDS.find((id) => id === name) ?? (Object.hasOwn(PARTS, name) ? PARTS[name]! : 'overview');

/** What a project has in the cloud: its apps, what was published of them, and what they share. */
export function QuarnDashboardPage({ projectId, section }: { projectId?: string; section?: string }) {
  const open = useProjectStore(({ id }) => id);
  // An id from the props wins over the project open in the store; an empty string counts as none.
  const id = projectId || open;
  if (!id) return <EmptyState title="No project is open">Choose one at the top left.</EmptyState>;
  // The key remounts Dashboard when the project changes, so the chosen app and a half-open New app
  // dialog don't carry over to another project.
  return (
    <ProjectOfPath projectId={id}>
      <Dashboard key={id} projectId={id} section={sectionOf(section)} />
    </ProjectOfPath>
  );
}

/** The address says which section is shown, so that links from anywhere lead to theirs. */
function Dashboard({ projectId, section }: { projectId: string; section: SectionId }) {
  const router = useRouter();
  const { apps, loading, error, reload } = useProjectApps(projectId);
  // Keeps the id instead of the record, so a reloaded list supplies the current record of the same
  // app.
  const [chosen, choose] = useState<string | null>(null);
  const [adding, setAdding] = useState(false);
  // Falls back to the first app when none was chosen or the chosen one has left the list. It is
  // undefined for an empty list, which the next branch handles; below that branch an app is
  // certain.
  const app = apps.find(({ id }) => id === chosen) ?? apps[0];

  // An error goes first, then loading, which stays blank, and only then the claim that there are
  // no apps. NewApp is rendered in this branch alone, so it unmounts as soon as the list has an
  // app.
  if (!app) {
    return (
      <div className="grid h-full place-items-center">
        {error ? (
          <ErrorNote reason={error.message || 'Your apps couldn’t be read.'} onRetry={reload} />
        ) : loading ? null : (
          <EmptyState
            icon={<AppWindow />}
            title="No apps in this project yet"
            action={
              <Button size="sm" onClick={() => setAdding(true)}>
                New app
              </Button>
            }
          >
            Once there is one, you publish it here and see what it uses in the cloud.
          </EmptyState>
        )}
        {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
      </div>
    );
  }
  // The capital letter matters: JSX would take a lower-case name for an HTML element.
  const Content = SECTIONS[section];
  // The tabs hold no state of their own. Choosing one rewrites the address, and the new section
  // comes back through the props, so the address and the visible panel agree. The app filter
  // appears only for sections whose scope is one app, and only when there are at least two to
  // choose from.
  return (
    <Tabs
      value={section}
      onValueChange={(next) => {
        // The query is built afresh, so other parameters in the address are dropped. Naming the
        // project keeps a copied link independent of which project is open in the store.
        const query = new URLSearchParams({ project: projectId, panel: next });
        // Replacing instead of pushing adds no history entry, so the back button leaves the
        // dashboard instead of stepping through its tabs.
        router.replace(`/quarn/dashboard?${query}`);
      }}
      activationMode="manual"
      className="mx-auto h-full w-full max-w-[80rem] px-8 pt-5"
    >
      <div className="flex shrink-0 items-center border-b">
        <TabsList aria-label="Sections" className="flex-1 border-b-0">
          {IDS.map((id) => (
            <TabsTrigger key={id} value={id} title={QUARN_RESOURCES[id].description}>
              {resourceLabel(id)}
            </TabsTrigger>
          ))}
        </TabsList>
        {QUARN_RESOURCES[section].scope === 'app' && apps.length > 1 ? (
          <FilterDropdown
            label="App"
            value={app.id}
            options={apps.map(({ id, name }) => ({ value: id, label: name }))}
            onSelect={choose}
          />
        ) : null}
      </div>
      <TabsContent value={section} className="-mx-2 overflow-y-auto px-2 pt-5 pb-8">
        <Content {...{ projectId, apps, app }} />
      </TabsContent>
    </Tabs>
  );
}

/**
 * Shows all the project's apps, so it leaves the chosen one unused. The table's loading flag is
 * fixed at false because Dashboard mounts a section only once it has an app.
 */
function Overview({ projectId, apps }: SectionProps) {
  const router = useRouter();
  // Until the folders are read this is undefined, and folderFor then returns undefined for each
  // app; the table doesn't wait for it.
  const { data: folders } = useQuarnFetch<AppFolder[]>('/app-folders', { query: { project: projectId } });
  return (
    <div className="space-y-6">
      <AppsTable
        apps={apps}
        loading={false}
        folderFor={({ id }) => folders?.find(({ web_app_id }) => web_app_id === id)?.local_path}
        onOpenApp={({ id }) => router.push(quarnAppHref(id, { projectId }))}
      />
      <section aria-label="In the cloud">
        <h2 className="mb-2 font-medium text-faint text-xs">In the cloud</h2>
        <div className="grid items-start gap-4 lg:grid-cols-2">
          <DatabaseCard projectId={projectId} />
          <AuthCard projectId={projectId} />
          <StorageCard projectId={projectId} />
          <EnvCard projectId={projectId} />
        </div>
      </section>
    </div>
  );
}

/**
 * The const assertion keeps each value a literal, so that onChange fits setMode, which takes just
 * these two words.
 */
const MODES = [
  { value: 'simple', label: 'Simple' },
  { value: 'advanced', label: 'Advanced' },
] as const;

function Publish({ projectId, app }: SectionProps) {
  // Affects the history panel alone. The mode survives a change of app, because nothing here is
  // keyed by it, but returns to simple when the section is left and opened again.
  const [mode, setMode] = useState<'simple' | 'advanced'>('simple');
  return (
    <div className="space-y-4">
      <div className="grid items-start gap-4 lg:grid-cols-2">
        <DeployActions projectId={projectId} webAppId={app.id} />
        <DeployStatus projectId={projectId} webAppId={app.id} />
      </div>
      <DeploymentHistoryPanel
        projectId={projectId}
        webAppId={app.id}
        mode={mode}
        controls={<SegmentedTabs size="sm" label="Details" value={mode} onChange={setMode} options={MODES} />}
      />
    </div>
  );
}

function Keys({ projectId, app }: SectionProps) {
  // Keyed by app, so both panels start anew when another one is chosen and local state from one
  // app's keys can't show up under the next.
  return (
    <div key={app.id} className="grid items-start gap-4 lg:grid-cols-2">
      <AppEnvPanel projectId={projectId} webAppId={app.id} />
      <LocalEnvPanel webAppId={app.id} />
    </div>
  );
}
