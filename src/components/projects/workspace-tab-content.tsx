/*
 * Defines the tabs of the workspace and chooses the panels behind each. The list of tabs is the
 * one source for their order, their labels and the type of their ids, and the switch turns such an
 * id into content. Nothing is loaded or kept here: the ids of project and app are passed down, and
 * a panel gets the app's id only where it works on that app rather than on the project.
 */
import { Workflow } from 'lucide-react';
import Link from 'next/link';
import { AppPreviewPanel } from '@/src/components/apps/app-preview-panel';
import { DomainsPanel } from '@/src/components/apps/domains-panel';
import { VersionsPanel } from '@/src/components/apps/versions-panel';
import { DeployActions } from '@/src/components/cloud/deploy-actions';
import { DeployStatus } from '@/src/components/cloud/deploy-status';
import { PaymentsPanel } from '@/src/components/cloud/payments';
import { AuthCard, DatabaseCard, EnvCard, StorageCard } from '@/src/components/cloud/resource-cards';
import { EmptyState } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';

/**
 * The order is that of the tab bar, and `WorkspacePage` falls back to the first entry. The ids
 * stand in the page's address, so renaming one sends saved links to that fallback. `as const`
 * keeps them literal, which `WorkspaceTab` is derived from.
 */
export const WORKSPACE_TABS = [
  { id: 'preview', label: 'Preview' },
  { id: 'deploy', label: 'Publish' },
  { id: 'cloud', label: 'Cloud' },
  { id: 'env', label: 'Keys & secrets' },
  { id: 'domains', label: 'Domains' },
  { id: 'workflow', label: 'Workflows' },
  { id: 'payment', label: 'Payments' },
] as const;
export type WorkspaceTab = (typeof WORKSPACE_TABS)[number]['id'];

/** What one tab of the main app shows of a project and its main app. */
export function WorkspaceTabContent({
  tab,
  projectId,
  appId,
}: {
  tab: WorkspaceTab;
  projectId: string;
  appId: string;
}) {
  // There is no default: a tab added to the list needs a case here, or the function ends without
  // returning any content.
  switch (tab) {
    case 'preview':
      return <AppPreviewPanel projectId={projectId} appId={appId} />;
    case 'deploy':
      return (
        <div className="flex flex-col gap-4">
          <DeployActions projectId={projectId} webAppId={appId} />
          <DeployStatus projectId={projectId} />
          <VersionsPanel projectId={projectId} appId={appId} />
        </div>
      );
    case 'cloud':
      return (
        <div className="grid gap-4 lg:grid-cols-2">
          <DatabaseCard projectId={projectId} />
          <AuthCard projectId={projectId} />
          <StorageCard projectId={projectId} />
        </div>
      );
    case 'env':
      return <EnvCard projectId={projectId} />;
    case 'domains':
      return <DomainsPanel projectId={projectId} appId={appId} />;
    case 'payment':
      return <PaymentsPanel projectId={projectId} />;
    case 'workflow':
      // The link names no project, unlike the address of the workspace tabs.
      return (
        <EmptyState
          icon={<Workflow />}
          title="Workflows have a page of their own"
          action={
            <Link href="/quarn/workflow" className={buttonVariants({ size: 'sm' })}>
              Open the workflows
            </Link>
          }
        >
          What this project does by itself, on a schedule or when something happens, is drawn and run there.
        </EmptyState>
      );
  }
}
