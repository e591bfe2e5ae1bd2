'use client';

import { AppWindow, MessageCircle } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { AppRecord } from '@/common/apps/app-record';
import { NewApp } from '@/src/components/apps/new-app';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { Button, EmptyState, ErrorNote, OverlayDrawer, useResizablePane } from '@/src/components/kit';
import { ProjectOfPath } from '@/src/components/shell/project-of-path';
import { CanvasSelectionProvider } from '@/src/components/tasks/composer/canvas-selection';
import { WaitingMessages } from '@/src/components/tasks/composer/composer-notices';
import { answerTo, type ComposedMessage } from '@/src/components/tasks/composer/send-target.pure';
import { type ComposerHandle, TaskComposer } from '@/src/components/tasks/composer/task-composer';
import { useWaitingMessages } from '@/src/components/tasks/message-queue';
import { conversationTurnPath } from '@/src/components/tasks/task-send';
import { useAsks } from '@/src/components/tasks/use-asks';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { type AppAutonomy, AppAutonomyPicker } from './app-autonomy-picker';
import { StudioAssistant } from './studio-assistant';
import { StudioHeader } from './studio-header';
import { StudioPreview } from './studio-preview';
import { useAppConversation } from './use-app-conversation';
import { useAppFolder, useArrivingCode } from './use-app-folder';

const PANE = 'brimlet-studio-assistant';
/** In such a window the conversation lies over the preview. */
const NARROW = 1000;

/** One app of a project at a time: how it looks, and the agent that works on it. */
export function StudioPage({ projectId, webAppId }: { projectId?: string; webAppId?: string }) {
  const open = useProjectStore(({ id }) => id);
  const id = projectId || open;
  if (!id) {
    return (
      <p className="grid h-full place-items-center p-8 text-muted-foreground">
        No project selected. Pick one from the project switcher to open the Studio.
      </p>
    );
  }
  return (
    <ProjectOfPath projectId={id}>
      <StudioView key={id} projectId={id} webAppId={webAppId} />
    </ProjectOfPath>
  );
}

/** The address says which app is shown, so that links from anywhere lead to theirs. */
function StudioView({ projectId, webAppId }: { projectId: string; webAppId?: string }) {
  const router = useRouter();
  const connected = useQuarnAvailable();
  const { apps, loading, error, reload } = useProjectApps(projectId);
  const [assistantOpen, setAssistantOpen] = useState(true);
  const [adding, setAdding] = useState(false);
  useEffect(() => {
    if (window.innerWidth < NARROW) setAssistantOpen(false);
  }, []);
  const app = apps.find(({ id }) => id === webAppId) ?? apps[0] ?? null;
  const { folder } = useAppFolder(projectId, app?.id ?? null);

  if (!connected) {
    return (
      <p className="grid h-full place-items-center p-8 text-muted-foreground">
        Build isn't connected on this computer yet. Open Build from the sidebar to set it up.
      </p>
    );
  }
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      <StudioHeader
        {...{ projectId, apps, selected: app, assistantOpen }}
        folder={folder?.exists ? (folder.local_path ?? null) : null}
        onChanged={reload}
        onSelect={({ id }) => router.replace(quarnAppHref(id, { projectId }))}
        onToggleAssistant={() => setAssistantOpen(!assistantOpen)}
      />
      {app ? (
        <CanvasSelectionProvider key={app.id}>
          <AppStudio {...{ projectId, app, assistantOpen, setAssistantOpen }} />
        </CanvasSelectionProvider>
      ) : error ? (
        <ErrorNote
          className="m-6"
          reason={error.message || "Couldn't load this project's apps, so nothing is selected."}
          onRetry={reload}
        />
      ) : loading ? null : (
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
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </div>
  );
}

function AppStudio({
  projectId,
  app,
  assistantOpen,
  setAssistantOpen,
}: {
  projectId: string;
  app: AppRecord;
  assistantOpen: boolean;
  setAssistantOpen: (open: boolean) => void;
}) {
  const { folder, isWithoutCode, reload: reloadFolder } = useAppFolder(projectId, app.id);
  const code = useArrivingCode(projectId, app, isWithoutCode, reloadFolder);
  const runOn = usePmRunOn(projectId);
  const teammates = useTeammates(projectId, runOn.config);
  // Hosted employees don't reach the folder in which the app lies.
  const here = useMemo(() => ({ ...teammates, cloudAgents: [] }), [teammates]);
  const [autonomy, setAutonomy] = useState<AppAutonomy>('auto');
  const talk = useAppConversation({ projectId, app, folder, runOn, autonomy, onChange: reloadFolder });
  const waiting = useWaitingMessages(talk.id && conversationTurnPath(talk.id));
  const asks = useAsks({
    place: talk.id ? { conversationId: talk.id } : null,
    live: talk.running,
    projectId,
    appId: app.id,
    onSend: (text, replies) => {
      const asked = talk.messages.find(({ id }) => id === replies[0]?.sourceMessageId);
      return talk.send({ text, ...answerTo(asked?.agent_role, here) });
    },
  });
  const pane = useResizablePane(PANE);
  const narrow = useNarrow();
  const cwd = folder?.local_path ?? null;
  const composerRef = useRef<ComposerHandle>(null);
  // Whoever comes to an app that nothing was said about yet has something to say.
  const isUnspoken = !talk.loading && talk.messages.length === 0;
  useEffect(() => {
    if (isUnspoken) composerRef.current?.focus();
  }, [isUnspoken]);

  const send = useCallback(
    async (message: ComposedMessage) => {
      await talk.send(message);
      setAssistantOpen(true);
    },
    [talk.send, setAssistantOpen],
  );
  const composer = (
    <TaskComposer
      ref={composerRef}
      draft={`app:${app.id}`}
      {...{ projectId, teammates: here, runOn, running: talk.running }}
      folder={cwd}
      artifacts={talk.artifacts}
      placeholder={`What should change in ${app.name}?`}
      onRunOnChange={runOn.setControl}
      onStop={talk.stop}
      onSend={send}
      controls={<AppAutonomyPicker value={autonomy} onChange={setAutonomy} />}
      notices={<WaitingMessages messages={waiting} />}
    />
  );
  const assistant = <StudioAssistant {...{ projectId, app, cwd, talk, asks, runOn, composer }} />;

  return (
    <div ref={pane.containerRef} className="flex min-h-0 flex-1">
      <div className="relative min-w-0 flex-1">
        <StudioPreview {...{ projectId, app, folder, code }} working={talk.running} />
        {assistantOpen ? null : (
          <div className="pointer-events-none absolute inset-x-0 bottom-0 flex justify-center p-4">
            <div className="pointer-events-auto w-full max-w-[45rem] rounded-xl border bg-raised p-2 shadow-lg">
              <p className="flex items-center gap-1.5 px-1 pb-1.5 text-muted-foreground text-xs">
                <MessageCircle aria-hidden="true" className="size-3.5" />
                Ask Brimlet to change this app
              </p>
              {composer}
            </div>
          </div>
        )}
      </div>
      {narrow ? (
        <OverlayDrawer
          open={assistantOpen}
          onClose={() => setAssistantOpen(false)}
          label="Brimlet assistant"
          width={380}
        >
          {assistant}
        </OverlayDrawer>
      ) : assistantOpen ? (
        <aside
          aria-label="Brimlet assistant"
          className="relative shrink-0 border-l"
          style={{ width: pane.width }}
        >
          <div
            aria-hidden="true"
            onPointerDown={pane.onPointerDown}
            className="-left-1 absolute inset-y-0 z-10 w-2 cursor-col-resize hover:bg-primary/15"
          />
          {assistant}
        </aside>
      ) : null}
    </div>
  );
}

function useNarrow(): boolean {
  const [narrow, setNarrow] = useState(false);
  useEffect(() => {
    const measure = () => setNarrow(window.innerWidth < NARROW);
    measure();
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, []);
  return narrow;
}
