'use client';

import { MessageCircle, X } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AppRecord } from '@/common/records/app';
import { unansweredRequest } from '@/common/steps/talk.pure';
import { track } from '@/src/analytics/analytics';
import { type AreaId, areaOf, type StudioPlace } from '@/src/components/apps/lifecycle.pure';
import { StudioPreview } from '@/src/components/apps/running/studio-preview';
import { useAppFolder, useArrivingCode } from '@/src/components/apps/running/use-app-folder';
import { withWaitingFiles } from '@/src/components/composer/unsent';
import type { TaskThreadHandle } from '@/src/components/conversation/thread/types';
import { cn, IconButton, OverlayDrawer, PaneEdge, useResizablePane } from '@/src/components/kit';
import { LifecycleNav } from './lifecycle-nav';
import { PublishPanel } from './publish-panel';
import type { PublishStep } from './publish-state.pure';
import { StudioAssistant } from './studio-assistant';
import { StudioComposer } from './studio-composer';
import { StudioPanelArea } from './studio-panel-area';
import { UnsentWork } from './unsent-work';
import type { AppPublishing } from './use-app-publishing';
import { useStudioTalk } from './use-studio-talk';

/**
 * The name under which `useResizablePane` is asked for this pane. The app's id isn't part of it,
 * so the studios of different apps ask for the same one.
 */
const PANE = 'brimlet-studio-assistant';
/** In such a window the conversation lies over the preview. */
export const NARROW = 1000;
/** From here on there is room for the names of the areas. */
const ROOMY = 1280;

/** One app: how it looks, what becomes of it, and the agent that works on it. */
export function AppStudio({
  projectId,
  app,
  apps,
  publishing,
  place,
  onPlace,
  isAdvanced,
  assistantOpen,
  setAssistantOpen,
}: {
  projectId: string;
  app: AppRecord;
  /** All of the project's. */
  apps: readonly AppRecord[];
  publishing: AppPublishing;
  place: StudioPlace;
  /**
   * The place is held by the caller. Area and panel go out together, as a panel belongs to its
   * area: `openArea` sets both, and a change of panel keeps the area.
   */
  onPlace: (place: StudioPlace) => void;
  isAdvanced: boolean;
  assistantOpen: boolean;
  /**
   * Besides the person's own closing, this is called from here when a message was sent, when a
   * question is to be shown, and when the page is reached with something waiting.
   */
  setAssistantOpen: (open: boolean) => void;
}) {
  // Kept whole because `useArrivingCode` takes it as it is, while the rest of the page needs just
  // the folder and its reload.
  const known = useAppFolder(projectId, app.id);
  const { folder, reload: reloadFolder } = known;
  const code = useArrivingCode(projectId, app, known);
  const { reload: reloadOnline } = publishing;
  // A change to the code can alter both what lies in the folder and how that compares with what is
  // online, so the two are read again together. It hangs on the two functions rather than on their
  // objects, so its identity lasts as long as theirs.
  const onChange = useCallback(() => {
    reloadFolder();
    reloadOnline();
  }, [reloadFolder, reloadOnline]);
  const studio = useStudioTalk({
    projectId,
    app,
    apps,
    folder,
    onChange,
    // A message can be sent from the composer under the preview while the conversation is closed;
    // opening it lets one follow the answer.
    onSent: () => setAssistantOpen(true),
  });
  const { talk, say } = studio;
  // Shared by two children: the assistant receives it for its thread, and the composer's
  // `onShowQuestion` scrolls through it.
  const thread = useRef<TaskThreadHandle>(null);
  // Whoever is led here by a question, or by a request that failed, finds it also in a small window.
  const isRead = !talk.loading && studio.asks.isRead;
  // Either is enough: a question that still awaits its answer, or a request among the messages
  // that has none.
  const isWaiting = studio.asks.pendingAsks.length > 0 || unansweredRequest(talk.messages) !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only as one arrives; later it would come over what one writes
  useEffect(() => {
    // Both the messages and the questions are loaded once `isRead` turns true, so `isWaiting` can
    // be relied on in this run. A question that comes in later changes `isWaiting` alone and
    // doesn't start the effect.
    if (isRead && isWaiting) setAssistantOpen(true);
  }, [isRead]);
  // Its parts belong together: `containerRef` goes on the outer row, `width` on the aside, and
  // `PaneEdge` takes the whole. The drawer of a narrow window has its own fixed width instead.
  const pane = useResizablePane(PANE);
  // Two thresholds give three layouts. At 900 pixels both hold: a drawer and bare icons. At 1100
  // just `compact` does: the conversation stands beside the preview, the icons still without
  // names. At 1280 neither does, as the comparison is strict.
  const narrow = useNarrowerThan(NARROW);
  const compact = useNarrowerThan(ROOMY);
  // Null as long as the folder isn't known or has no path here. The note on unsent work needs it
  // and stays away until then.
  const cwd = folder?.local_path ?? null;
  // Names this app as the sole subject, for words that come from the preview, a panel or a failed
  // publication. What is said in the conversation goes through `say` without a subject given here.
  const sendAboutShown = (text: string) => void say(text, { app, others: [] });
  // One element for two places: inside the assistant, or under the preview while that is closed.
  // React mounts it anew when it moves, so whatever has to outlast the move must be kept outside
  // it and not in its local state.
  const composer = (
    <StudioComposer
      projectId={projectId}
      app={app}
      apps={apps}
      folder={cwd}
      studio={studio}
      onShowQuestion={() => {
        setAssistantOpen(true);
        thread.current?.scrollToBottom();
      }}
    />
  );
  // Serves the drawer as well as the aside. Crossing `NARROW` with the conversation open moves it
  // from one to the other, which mounts it anew.
  const assistant = (
    <StudioAssistant
      thread={thread}
      projectId={projectId}
      app={app}
      cwd={cwd}
      talk={talk}
      asks={studio.asks}
      runOn={studio.runOn}
      composer={composer}
      onSay={withWaitingFiles(studio.composer, (text) => say(text))}
      onRestored={onChange}
    />
  );

  // The three steps differ in how far one click goes: 'publish' sends to the test site at once,
  // 'release' goes through `review()`, and 'repair' sends nothing online but asks the agent, with
  // the reason of the failure added to the words.
  const onStep = (step: PublishStep) => {
    if (step === 'release') publishing.review();
    else if (step === 'publish') void publishing.send('preview');
    else sendAboutShown(repairWish(publishing.state?.failure?.reason));
  };
  // A click on the area that is already open isn't counted as a change, yet still goes through
  // `onPlace`: with its second panel open, it leads back to the first. Which panels there are
  // depends on the kind of app and on `isAdvanced`, and `panels[0]!` relies on there being at
  // least one.
  const openArea = (id: AreaId) => {
    if (id !== place.area) track('lifecycle_area_changed', { area: id });
    onPlace({ area: id, panel: areaOf(id, app.type, isAdvanced).panels[0]!.id });
  };

  // With its own panel open the preview may shrink to the room there is; above another panel it
  // keeps a minimum height, so that it isn't squeezed away. It is told to be `quiet` while the
  // agent works, outside the build area, or when a next step of publishing is offered.
  return (
    <div ref={pane.containerRef} className="flex min-h-0 flex-1">
      <LifecycleNav active={place.area} compact={compact} onSelect={openArea} />
      <div className="flex min-w-0 flex-1 flex-col">
        {cwd && publishing.ship?.unsent ? (
          <UnsentWork
            projectId={projectId}
            app={app}
            cwd={cwd}
            reason={publishing.ship.unsent}
            onSent={reloadOnline}
          />
        ) : null}
        <div
          className={cn(
            'group/preview relative flex flex-1 flex-col',
            place.panel === 'preview' ? 'min-h-0' : 'min-h-70',
          )}
        >
          <StudioPreview
            projectId={projectId}
            app={app}
            folder={folder}
            code={code}
            area={place.area}
            deployments={publishing.deployments}
            working={talk.running}
            quiet={talk.running || place.area !== 'build' || Boolean(publishing.state?.next)}
            onAsk={sendAboutShown}
            onRestored={onChange}
          />
          {assistantOpen ? null : (
            // Over an app's page, which scrolls below it. What else is shown there has its own buttons and fields.
            <div className="pointer-events-none inset-x-0 bottom-0 flex shrink-0 justify-center p-4 group-has-[iframe]/preview:absolute">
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
        <StudioPanelArea
          projectId={projectId}
          app={app}
          cwd={cwd}
          isAdvanced={isAdvanced}
          onBring={code.retry}
          onRestored={onChange}
          onAsk={sendAboutShown}
          area={areaOf(place.area, app.type, isAdvanced, place.panel)}
          panel={place.panel}
          onPanel={(panel) => onPlace({ ...place, panel })}
          step={publishing.state?.next}
          publish={
            <PublishPanel
              projectId={projectId}
              app={app}
              folder={cwd}
              publishing={publishing}
              onStep={onStep}
            />
          }
        />
      </div>
      {narrow ? (
        <OverlayDrawer
          open={assistantOpen}
          onClose={() => setAssistantOpen(false)}
          label="Brimlet assistant"
          width={380}
        >
          <header className="flex h-11 shrink-0 items-center border-b pr-2 pl-4">
            <h2 className="flex-1 font-medium">Brimlet</h2>
            <IconButton size="tool" label="Close" onClick={() => setAssistantOpen(false)}>
              <X aria-hidden="true" />
            </IconButton>
          </header>
          <div className="min-h-0 flex-1">{assistant}</div>
        </OverlayDrawer>
      ) : assistantOpen ? (
        <aside
          aria-label="Brimlet assistant"
          className="relative shrink-0 border-l"
          style={{ width: pane.width }}
        >
          <PaneEdge pane={pane} />
          {assistant}
        </aside>
      ) : null}
    </div>
  );
}

/** What an agent needs to know to mend a build. */
const repairWish = (reason = '') =>
  `Publishing this app failed. Find out why and fix it, so that it can be published.\n\n${reason}`.trim();

/**
 * True while the window is narrower than `width`; exactly `width` counts as wide enough.
 */
function useNarrowerThan(width: number): boolean {
  // There is no window to measure on the server, so the first render assumes a wide one there and
  // in the browser alike, and the two agree. The effect corrects it after mounting.
  const [narrower, setNarrower] = useState(false);
  useEffect(() => {
    // React skips the render when the boolean stays the same, so dragging the window's edge costs
    // one just where the threshold is crossed.
    const measure = () => setNarrower(window.innerWidth < width);
    measure();
    window.addEventListener('resize', measure);
    // Takes the very function that was added; without this, a listener would stay behind after
    // leaving the page or changing `width`.
    return () => window.removeEventListener('resize', measure);
  }, [width]);
  return narrower;
}
