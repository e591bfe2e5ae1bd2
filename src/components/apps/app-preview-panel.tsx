'use client';

import { AppWindow } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { toast } from 'sonner';
import type { AppRecord } from '@/common/records/app';
import { messageOf } from '@/common/text/error-message.pure';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { EmptyState, PanelFailed, panelFailure, SegmentedTabs, Spinner } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { AppServer } from './running/app-server';
import { StudioPreview } from './running/studio-preview';
import { useAppFolder, useArrivingCode } from './running/use-app-folder';

/** An app as it is now: on its test site, or as it runs on this computer. */
export function AppPreviewPanel({ projectId, appId }: { projectId: string; appId: string }) {
  const { apps, loading, error, reload } = useProjectApps(projectId);
  const app = apps.find(({ id }) => id === appId);
  if (app) return <RunningApp key={app.id} projectId={projectId} app={app} />;
  const failure = panelFailure(error);
  if (failure) return <PanelFailed failure={failure} onRetry={reload} />;
  if (loading) return <Spinner label="Opening…" className="p-4" />;
  return (
    <EmptyState icon={<AppWindow />} title="This app is gone">
      It was removed from the project.
    </EmptyState>
  );
}

const VIEWS = [
  { value: 'preview', label: 'Preview' },
  { value: 'server', label: 'Server' },
] as const;

function RunningApp({ projectId, app }: { projectId: string; app: AppRecord }) {
  const known = useAppFolder(projectId, app.id);
  const { folder, reload } = known;
  const code = useArrivingCode(projectId, app, known);
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('preview');
  const router = useRouter();
  const ask = async (task: string) => {
    try {
      router.push(await startAppConversation({ projectId, app, task }));
    } catch (reason) {
      toast.error('That couldn’t be sent.', { description: messageOf(reason) });
    }
  };
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        <StudioPreview
          projectId={projectId}
          app={app}
          folder={folder}
          code={code}
          area="release"
          deployments={null}
          quiet={false}
          onAsk={(text) => void ask(text)}
          onRestored={reload}
        />
      </div>
      <div className="shrink-0 border-t bg-background px-3 py-2">
        <SegmentedTabs size="sm" label="What to show" value={view} onChange={setView} options={VIEWS} />
      </div>
      {view === 'server' ? (
        <div className="h-2/5 shrink-0 bg-background px-3 pb-3">
          <AppServer projectId={projectId} app={app} />
        </div>
      ) : null}
    </div>
  );
}
