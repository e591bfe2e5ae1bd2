'use client';

import { AppWindow } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { toast } from 'sonner';
import { buildQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import type { AppRecord } from '@/common/records/app';
import type { MessageMention } from '@/common/records/mention';
import { messageOf } from '@/common/text/error-message.pure';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { EmptyState, PanelFailed, panelFailure, SegmentedTabs, Spinner } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useDeployments } from '@/src/quarn-client/use-publishing';
import { AppServer } from './running/app-server';
import { StudioPreview } from './running/studio-preview';
import { useAppFolder, useArrivingCode } from './running/use-app-folder';

/** The mention names the app, with its code here. */
export type AskAboutApp = (text: string, mention: MessageMention) => unknown;

/**
 * The two ids choose the app, and the app itself is looked up in the project's list, so callers
 * need no record at hand.
 */
export interface AppPreviewPanelProps {
  projectId: string;
  appId: string;
  /** Where somebody works on the app already. Without it, what is wrong goes to the project's channel. */
  onAsk?: AskAboutApp;
}

/** An app as it is now: on its test site, or as it runs on this computer where that is newer. */
export function AppPreviewPanel({ projectId, appId, onAsk }: AppPreviewPanelProps) {
  // The order of the checks below matters: an app that was found is shown even while the list
  // loads again or after that failed. Failure comes next, then loading, and only a list read
  // without the app means that it is gone.
  const { apps, loading, error, reload } = useProjectApps(projectId);
  const app = apps.find(({ id }) => id === appId);
  // The key makes a new RunningApp for another app, so the chosen view and the other state inside
  // don't carry over from the one before.
  if (app) return <RunningApp key={app.id} projectId={projectId} app={app} onAsk={onAsk} />;
  // Only an error that panelFailure turns into something ends here. Otherwise the checks for
  // loading and for a missing app still follow.
  const failure = panelFailure(error);
  if (failure) return <PanelFailed failure={failure} onRetry={reload} />;
  if (loading) return <Spinner label="Opening…" className="p-4" />;
  return (
    <EmptyState icon={<AppWindow />} title="This app is gone">
      It was removed from the project.
    </EmptyState>
  );
}

/**
 * An app without a known folder is mentioned with an empty one, so the value can be built before
 * the folder has been read.
 */
const mentionOf = ({ id, name, type, framework }: AppRecord, folder?: string | null): MessageMention => ({
  type: 'quarn_app',
  label: name,
  value: buildQuarnAppMentionValue(id, folder ?? '', type, framework),
});

/**
 * The literal types from "as const" become the type of the view state below, so a new entry here
 * widens it without a second list to keep in step.
 */
const VIEWS = [
  { value: 'preview', label: 'Preview' },
  { value: 'server', label: 'Server' },
] as const;

function RunningApp({
  projectId,
  app,
  onAsk,
}: Pick<AppPreviewPanelProps, 'projectId' | 'onAsk'> & { app: AppRecord }) {
  // The whole result goes to useArrivingCode as well, while the folder and its reload are used
  // directly by the preview.
  const known = useAppFolder(projectId, app.id);
  const { folder, reload } = known;
  const code = useArrivingCode(projectId, app, known);
  const { data: published } = useDeployments(projectId, app.id);
  // Opens on the preview. The preview stays mounted in either view, and "server" adds a pane below
  // it that takes two fifths of the height.
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('preview');
  const router = useRouter();
  // Used when no onAsk was given. It starts a conversation about the app and goes to the address
  // that comes back.
  const askInChannel = async (task: string) => {
    try {
      router.push(await startAppConversation({ projectId, app, task }));
    } catch (reason) {
      // The caller discards the promise with void, so a failure has to be told here or nobody
      // would hear of it. The page stays where it is.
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
          deployments={published?.deployments ?? null}
          quiet={false}
          onAsk={(text) =>
            void (onAsk ? onAsk(text, mentionOf(app, folder?.local_path)) : askInChannel(text))
          }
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
