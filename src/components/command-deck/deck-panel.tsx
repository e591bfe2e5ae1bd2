'use client';

import { X } from 'lucide-react';
import { type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { DeckLayout } from '@/common/channels/shell';
import type { CommandActivity, ConsoleAsk, HandoverItem } from '@/common/daemon/console';
import { plural } from '@/common/text/title-case.pure';
import { ApprovalPrompts } from '@/src/components/approvals/approval-prompts';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { channelHref, consoleHref, quarnAppHref } from '@/src/components/common/page-links.pure';
import { useTick } from '@/src/components/common/use-tick';
import { CommandRows, useFocusAfterRows } from '@/src/components/console/command-rows';
import { quarnDashboardHref } from '@/src/components/console/deck-tools.pure';
import {
  actOnGuidance,
  commandCenterGuidance,
  needsYouCount,
  sessionsOf,
  type WorkPlace,
} from '@/src/components/console/guidance.pure';
import { FlowGuidance } from '@/src/components/console/rows/flow-guidance';
import { DeckStatusPill } from '@/src/components/console/rows/marks';
import { useOpenTask } from '@/src/components/console/use-open-task';
import { useStops } from '@/src/components/console/use-stops';
import { IconButton, Tabs, TabsList, TabsTrigger } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { shortcutLabel } from '@/src/components/kit/shortcut';
import { SpeakRegion } from '@/src/components/kit/speak';
import { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { DeckOverview } from './deck-overview';
import { DeckSheet } from './deck-sheet';
import { DeckAppsView } from './views/apps-view';
import { DeckChatView } from './views/chat-view';
import { DeckCloudView } from './views/cloud-view';
import { DeckTasksView } from './views/tasks-view';
import { DeckTeamView } from './views/team-view';
import { DeckToolsView } from './views/tools-view';
import { DeckUsageView } from './views/usage-view';

/**
 * The order here is the order of the tabs. The keys also make up DeckView, so a new entry fails
 * the type check until it has a function in `drawn` below.
 */
const VIEWS = {
  overview: 'Overview',
  chat: 'Channels',
  tasks: 'Tasks',
  apps: 'Apps',
  team: 'Team',
  tools: 'All tools',
  cloud: 'Cloud',
  usage: 'Usage',
};
export type DeckView = keyof typeof VIEWS;

/** The command center of the open project, over whatever application the owner is in. */
export function DeckPanel({
  projectId,
  projectName,
  view,
  layout,
  fill,
  onView,
  onLayout,
  onReview,
  onHide,
  onHeight,
  navigate,
}: {
  /**
   * Null while no project is open. The deck page also uses it as this component's key, so another
   * project starts with fresh state.
   */
  projectId: string | null;
  projectName: string | null;
  view: DeckView;
  layout: DeckLayout;
  /**
   * The deck page sets this for every size but 'compact'.
   */
  fill: boolean;
  onView: (view: DeckView) => void;
  onLayout: (choice: Partial<DeckLayout>) => void;
  /**
   * The page keeps the item and switches to 'peek', which replaces this panel with the review.
   */
  onReview: (item: HandoverItem) => void;
  onHide: () => void;
  onHeight: (height: number) => void;
  /** Opens a page of the app in the main window. */
  navigate: (href: string) => void;
}) {
  // Ties the tabs to the one tab panel through aria-controls.
  const panel = useId();
  const { data, error, loading, reload, setExpanded } = useConsoleFeed(projectId);
  // The same array is kept until the feed changes, so renders caused by the clock or by typing
  // don't derive it again.
  const sessions = useMemo(() => sessionsOf(data), [data]);
  // The clock is asked for only while there are sessions.
  const now = useTick(sessions.length > 0);
  const { openTask, routing } = useOpenTask(projectId ?? '', undefined, navigate);
  const { stopping, stop } = useStops(projectId, sessions.length, reload, 'deck');
  // These requests come apart from the project's feed, so they are added by hand wherever
  // something is counted: in the guidance, the status pill and the overview.
  const { requests, respond } = useApprovalRequests();
  // Id of the question being answered inside its row, or null.
  const [answering, setAnswering] = useState<string | null>(null);
  // The window goes away with every look into another application; what is being written stays.
  const place = `deck ${projectId}`;
  // Read once on mount. That is enough because another project mounts a new panel; if this one
  // were kept, the old project's text would be stored under the new place.
  const [draft, setDraft] = useState(() => readDraft(place));
  useEffect(() => keepDraft(place, draft), [place, draft]);
  // The scrolling box of the sheet, shared with the focus hook and the jump to the top below.
  const list = useRef<HTMLDivElement>(null);
  useFocusAfterRows(list, data);

  useEffect(() => {
    // Held only while the panel is mounted; the cleanup takes it back when the window hides or a
    // review opens.
    setExpanded(true);
    return () => setExpanded(false);
  }, [setExpanded]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another view begins at its top
  useEffect(() => {
    // All views share one scrolling box, so a new view would otherwise open at the depth where the
    // last one was left.
    list.current?.scrollTo(0, 0);
  }, [view]);

  const state = { error: error !== null, loading, decisions: requests.length };
  const guidance = commandCenterGuidance(data, sessions, state);
  // With 2 in the feed and 1 request the pill says '3 waiting for you'.
  const waiting = needsYouCount(data) + requests.length;
  // The most exact place wins: the task, then the channel, then the console page with the run.
  // Without a task and without a project nothing opens.
  const openWork = ({ taskId, taskTitle: title, channelId, runKey }: WorkPlace) => {
    if (taskId) void openTask({ taskId, channelId, title });
    else if (projectId) {
      navigate(channelId ? channelHref(projectId, channelId) : consoleHref(projectId, runKey));
    }
  };
  // An app's page opens only for an activity without a task; a task goes first even when an app is
  // named too. An activity that has no task title lends its own.
  const openActivity = ({ taskId, taskTitle, title, appId }: CommandActivity) =>
    appId && !taskId && projectId
      ? navigate(quarnAppHref(appId, { projectId }))
      : openWork({ taskId, taskTitle: taskTitle || title });
  // Adds to what is already written instead of replacing it, and sends nothing. A draft 'Hello'
  // and the suggestion 'Plan a new feature' become two lines. Blank parts are dropped, so an empty
  // text leaves a written draft as it is and just shows the chat.
  const ask = (text: string) => {
    setDraft((written) => [written, text].filter((part) => part.trim()).join('\n'));
    onView('chat');
  };
  // A question with a page of its own opens there in the main window; any other is answered in its
  // row, by way of `answering`.
  const openAsk = ({ id, href }: ConsoleAsk) => (href ? navigate(href) : setAnswering(id));

  // Functions, so that only the current view is built. Leaving a view unmounts it and its local
  // state is lost, which is why the draft is held up here and not in the chat view.
  const drawn: Record<DeckView, () => ReactNode> = {
    overview: () => (
      <div className="space-y-4">
        <FlowGuidance
          variant="deck"
          guidance={guidance}
          onAction={() =>
            guidance.target &&
            actOnGuidance(data, guidance.target, {
              retry: reload,
              openAsk,
              openActivity,
              openWork,
              // Opens the chat with the draft untouched.
              prompt: () => ask(''),
            })
          }
        />
        <DeckOverview
          feed={data}
          decisions={requests.length}
          sessions={sessions}
          now={now}
          onView={onView}
          onSuggest={ask}
        >
          {projectId ? (
            <CommandRows
              variant="deck"
              surface="deck"
              projectId={projectId}
              data={data}
              sessions={sessions}
              now={now}
              reload={reload}
              routing={routing}
              stopping={stopping}
              answering={answering}
              decisions={
                requests.length > 0 ? <ApprovalPrompts requests={requests} respond={respond} /> : null
              }
              onStop={(session) => void stop(session)}
              onOpenAsk={openAsk}
              onOpenWork={openWork}
              onOpenActivity={openActivity}
              onPreview={onReview}
            />
          ) : null}
        </DeckOverview>
      </div>
    ),
    // The text is owned by the panel, so suggestions from the overview and typing here change the
    // same draft.
    chat: () => <DeckChatView projectId={projectId} draft={draft} onDraft={setDraft} navigate={navigate} />,
    // The list calls the task's id `id`, while openTask expects `taskId`.
    tasks: () => (
      <DeckTasksView
        projectId={projectId}
        onOpenInApp={({ id, channelId, title }) => void openTask({ taskId: id, channelId, title })}
      />
    ),
    // Retry is offered only when there is an error and nothing has been read. Apps from an earlier
    // reading stay listed when a later one fails.
    apps: () => (
      <DeckAppsView
        apps={data?.apps ?? []}
        loading={loading}
        onRetry={error && !data ? reload : undefined}
        onOpen={({ appId }) => projectId && navigate(quarnAppHref(appId, { projectId }))}
        onOpenInApp={() => navigate(quarnDashboardHref(projectId, 'overview'))}
      />
    ),
    team: () => <DeckTeamView projectId={projectId} sessions={sessions} navigate={navigate} />,
    // The layout only passes through: the deck page holds it and takes over a change once the
    // desktop process has confirmed it.
    tools: () => (
      <DeckToolsView projectId={projectId} navigate={navigate} layout={layout} onLayout={onLayout} />
    ),
    cloud: () => <DeckCloudView projectId={projectId} navigate={navigate} />,
    usage: () => <DeckUsageView navigate={navigate} />,
  };

  // The pill names the first thing that holds: loading, something waiting, agents at work, an
  // unreadable feed, then all clear. With 1 waiting and 2 agents it says '1 waiting for you' in
  // the attention tone. An error is named only while there is no data, so a failed refresh doesn't
  // hide what was read before. Escape does the same as the hide button.
  return (
    <DeckSheet
      label="Command center"
      fill={fill}
      list={list}
      onHeight={onHeight}
      onEscape={onHide}
      header={
        <header className="shrink-0 border-b">
          <div className="drag flex h-12 items-center gap-2.5 pr-2 pl-4">
            <BrimletMark size={20} className="shrink-0" />
            <h1 className="min-w-0 truncate font-semibold text-base">{projectName || 'Brimlet Code'}</h1>
            <span className="flex-1" />
            <DeckStatusPill
              tone={waiting > 0 ? 'attention' : sessions.length > 0 ? 'working' : 'idle'}
              loading={loading}
            >
              {loading
                ? 'Reading…'
                : waiting > 0
                  ? `${waiting} waiting for you`
                  : sessions.length > 0
                    ? `${plural(sessions.length, 'agent')} working`
                    : error && !data
                      ? 'Not readable now'
                      : 'All clear'}
            </DeckStatusPill>
            <IconButton
              size="sm"
              label={`Hide — ${shortcutLabel('Shift+W')} brings it back`}
              onClick={onHide}
            >
              <X />
            </IconButton>
          </div>
          <SpeakRegion />
          <Tabs value={view} onValueChange={(next) => onView(next as DeckView)}>
            <TabsList aria-label="Views" className="gap-4 border-b-0 px-4">
              {Object.entries(VIEWS).map(([id, label]) => (
                <TabsTrigger key={id} value={id} aria-controls={panel}>
                  {label}
                </TabsTrigger>
              ))}
            </TabsList>
          </Tabs>
        </header>
      }
    >
      <div id={panel} role="tabpanel" aria-label={VIEWS[view]} className="flex flex-1 flex-col p-4">
        {drawn[view]()}
      </div>
    </DeckSheet>
  );
}
