'use client';

import { AppWindow, FolderOpen } from 'lucide-react';
import Link from 'next/link';
import { type ComponentType, useState } from 'react';
import { appTypeMeta, statusBadge } from '@/common/apps/app-types.pure';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import { listOf } from '@/common/records/schema';
import { Ago } from '@/src/components/common/ago';

import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  EmptyState,
  ErrorNote,
  IconButton,
  Modal,
  PathText,
  SegmentedTabs,
  Spinner,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AppEnvPanel } from './app-env-panel';
import { AppTaskNotes } from './app-task-notes';
import { DomainsPanel } from './domains-panel';
import { Fact } from './fact';
import { ProductionHealthBadge } from './production-health-badge';
import { AppLogs } from './published/app-logs';
import { AddressLink, ShipLadder } from './ship-ladder';
import { VersionsPanel } from './versions-panel';

interface PartProps {
  projectId: string;
  appId: string;
  app: AppRecord;
}

const PARTS = {
  overview: { label: 'Overview', Part: Overview },
  versions: { label: 'Versions', Part: VersionsPanel },
  domains: { label: 'Domains', Part: DomainsPanel },
  keys: {
    label: 'Keys & secrets',
    Part: ({ projectId, appId }: PartProps) => <AppEnvPanel projectId={projectId} webAppId={appId} />,
  },
  logs: { label: 'Logs', Part: AppLogs },
  notes: { label: 'Notes', Part: AppTaskNotes },
} satisfies Record<string, { label: string; Part: ComponentType<PartProps> }>;

type PartId = keyof typeof PARTS;
const OPTIONS = (Object.keys(PARTS) as PartId[]).map((value) => ({ value, label: PARTS[value].label }));

/** All about one app, without leaving the page one is on. */
export function AppInspectorDialog({
  appId,
  projectId,
  open,
  onOpenChange,
}: {
  appId?: string | null;
  projectId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}) {
  return open && appId ? (
    <Inspector appId={appId} projectId={projectId} onClose={() => onOpenChange(false)} />
  ) : null;
}

function Inspector({ appId, projectId, onClose }: { appId: string; projectId: string; onClose: () => void }) {
  const { apps, loading, error, reload } = useProjectApps(projectId);
  const [part, setPart] = useState<PartId>('overview');
  const app = apps.find(({ id }) => id === appId);
  const { Part } = PARTS[part];
  return (
    <Modal
      width="wide"
      title={
        app ? (
          <span className="flex items-center gap-2">
            <AppTypeIcon type={app.type} framework={app.framework} />
            {app.name}
          </span>
        ) : (
          'App'
        )
      }
      onClose={onClose}
      footer={
        app ? (
          <Button asChild size="sm" variant="outline">
            <Link href={quarnAppHref(appId, { projectId })} onClick={onClose}>
              Open app
            </Link>
          </Button>
        ) : null
      }
    >
      {app ? (
        <div className="flex h-[min(30rem,60vh)] flex-col gap-4">
          <SegmentedTabs size="sm" label="About the app" value={part} onChange={setPart} options={OPTIONS} />
          <div className="min-h-0 flex-1 overflow-y-auto">
            <Part projectId={projectId} appId={appId} app={app} />
          </div>
        </div>
      ) : error ? (
        <ErrorNote reason={error.message || 'This app couldn’t be read.'} onRetry={reload} />
      ) : loading ? (
        <Spinner label="Opening…" />
      ) : (
        <EmptyState icon={<AppWindow />} title="This app is gone">
          It was removed from the project.
        </EmptyState>
      )}
    </Modal>
  );
}

function Overview({ projectId, appId, app }: PartProps) {
  const { data: folders } = useQuarnFetch('/app-folders', {
    reads: listOf(AppFolder),
    query: { project: projectId, webAppId: appId },
  });
  const folder = folders?.find(({ web_app_id, exists }) => exists && web_app_id === appId)?.local_path;
  const { data: ship } = useQuarnFetch(folders && to('/projects/:projectId/git/ship-status', { projectId }), {
    query: { webAppId: appId, cwd: folder ?? undefined },
  });
  const { previewUrl, productionUrl } = app;
  return (
    <div className="space-y-6">
      {app.description ? <p className="text-muted-foreground">{app.description}</p> : null}
      <dl className="divide-y border-y text-sm">
        <Fact label="Kind">
          {appTypeMeta(app.type, app.framework).label}
          {app.isPrimary ? ' · primary' : null}
        </Fact>
        <Fact label="State">
          {statusBadge(app.status).label}
          {productionUrl ? <ProductionHealthBadge appId={appId} /> : null}
        </Fact>
        {previewUrl ? (
          <Fact label="Test site">
            <AddressLink url={previewUrl} />
          </Fact>
        ) : null}
        {productionUrl ? (
          <Fact label="Live site">
            <AddressLink url={productionUrl} />
          </Fact>
        ) : null}
        <Fact label="On this computer">
          {folder ? (
            <>
              <PathText className="font-mono text-xs" title={folder}>
                {folder}
              </PathText>
              <IconButton
                size="sm"
                label="Show the folder"
                onClick={() => void desktopApi()?.openLocalFolder(folder)}
              >
                <FolderOpen aria-hidden="true" />
              </IconButton>
            </>
          ) : (
            'Its code isn’t here yet'
          )}
        </Fact>
        {app.updatedAt ? (
          <Fact label="Last changed">
            <Ago at={app.updatedAt} />
          </Fact>
        ) : null}
      </dl>
      {ship ? <ShipLadder ship={ship} /> : null}
    </div>
  );
}
