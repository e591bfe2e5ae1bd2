'use client';

import { Maximize2, Pause } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { DeckLayout } from '@/common/channels/shell';
import type { CommandActivity, ConsoleAsk, ConsolePayload } from '@/common/daemon/console';
import {
  ANCHOR_LABEL,
  commandCenterGuidance,
  DECK_ANCHORS,
  DECK_SIZES,
  type GuidanceTarget,
  recentHandovers,
  type Session,
  SIZE_LABEL,
} from '@/src/components/command-deck/guidance.pure';
import { ActiveTaskRow } from '@/src/components/command-deck/rows/active-task-row';
import { ActivityRow } from '@/src/components/command-deck/rows/activity-row';
import { AskRow } from '@/src/components/command-deck/rows/ask-row';
import { FlowGuidance } from '@/src/components/command-deck/rows/flow-guidance';
import { HandoverRow } from '@/src/components/command-deck/rows/handover-row';
import { SectionLabel } from '@/src/components/command-deck/rows/marks';
import { SessionRow } from '@/src/components/command-deck/rows/session-row';
import { TaskAttentionRow } from '@/src/components/command-deck/rows/task-attention-row';
import { track } from '@/src/components/common/analytics';
import { openExternalUrl } from '@/src/components/common/open-links';
import { cloudTaskHref, projectHref, quarnAppHref } from '@/src/components/common/page-links.pure';
import { Button, SegmentedTabs } from '@/src/components/kit';
import { Popover, PopoverContent, PopoverTrigger } from '@/src/components/kit/popover';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import type { ConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { AgentUsageSection } from './agent-usage-section';
import { TeamActivity } from './team-activity';
import { useOpenTask } from './use-open-task';

/** Everything the open project's team is doing and needs, under the strip. */
export function CommandCenterPanel({
  projectId,
  feed,
  sessions,
  now,
  onClose,
  onConsole,
}: {
  projectId: string;
  feed: ConsoleFeed;
  sessions: Session[];
  now: number;
  onClose: () => void;
  /** Shows all agents at work, where work has no task of its own to open. */
  onConsole: () => void;
}) {
  const router = useRouter();
  const call = useQuarnAction();
  const { data, error, loading, reload } = feed;
  const { openTask, routing, currentChannel } = useOpenTask(projectId, onClose);
  const { stopping, stop, pausing, pauseAll } = useStops(projectId, sessions, reload);
  const guidance = commandCenterGuidance(data, sessions, { error: error !== null, loading });

  const go = (href: string) => {
    onClose();
    router.push(href);
  };
  const openWork = (work: { taskId?: string; channelId?: string; taskTitle?: string }) =>
    work.taskId
      ? void openTask({ taskId: work.taskId, channelId: work.channelId, title: work.taskTitle })
      : onConsole();

  /** An agent that works on a cloud task asks on its page. */
  const openAsk = ({ taskId }: ConsoleAsk) => (taskId ? go(cloudTaskHref(taskId)) : onConsole());

  // What no task asked for is about an app, and that has a page of its own.
  const openActivity = ({ taskId, taskTitle, title, appId }: CommandActivity) =>
    appId && !taskId
      ? go(quarnAppHref(appId, { projectId }))
      : openWork({ taskId, taskTitle: taskTitle || title });

  const act = ({ kind, id }: GuidanceTarget) => {
    if (kind === 'retry') return reload();
    if (kind === 'prompt') return go(projectHref(projectId));
    const activity = kind === 'activity' ? data?.activities.find((other) => other.id === id) : undefined;
    if (activity) return openActivity(activity);
    const ask = kind === 'ask' ? data?.asks.find((other) => other.id === id) : undefined;
    if (ask) return openAsk(ask);
    const found = findTarget(data, kind, id);
    if (found) openWork(found);
  };

  const list = useRef<HTMLDivElement>(null);
  // What was pressed may be gone with its row; the keyboard then goes on from the list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows come and go with the data
  useEffect(() => {
    if (document.activeElement === document.body) list.current?.focus({ preventScroll: true });
  }, [data]);

  const handedOver = recentHandovers(data?.handedOver ?? [], now);
  const waiting = (data?.asks.length ?? 0) + (data?.attention.length ?? 0);
  return (
    <>
      <div ref={list} tabIndex={-1} className="min-h-0 flex-1 space-y-4 overflow-y-auto p-3 outline-none">
        <FlowGuidance
          guidance={guidance}
          onAction={guidance.target ? () => act(guidance.target!) : undefined}
        />
        <Group title="Needs you" shown={waiting > 0}>
          {data?.asks.map((ask) => (
            <AskRow key={ask.id} ask={ask} call={call} onAnswered={reload} onOpen={() => openAsk(ask)} />
          ))}
          {data?.attention.map((item) => (
            <TaskAttentionRow
              key={item.id}
              item={item}
              projectId={projectId}
              onChanged={reload}
              routing={routing === item.taskId}
              onOpen={() => openWork({ ...item, taskTitle: item.title })}
            />
          ))}
        </Group>
        <Group title="Working now" shown={sessions.length > 0}>
          {sessions.map((session) => (
            <SessionRow
              key={session.runKey}
              session={session}
              now={now}
              stopping={stopping === session.runKey}
              onOpen={() => openWork(session)}
              onStop={() => void stop(session)}
            />
          ))}
        </Group>
        <Group title="In the background" shown={Boolean(data?.activities.length)}>
          {data?.activities.slice(0, 5).map((activity) => (
            <ActivityRow
              key={activity.id}
              activity={activity}
              onOpen={activity.taskId || activity.appId ? () => openActivity(activity) : undefined}
            />
          ))}
        </Group>
        <Group title="Under way" shown={Boolean(data?.activeTasks.length)}>
          {data?.activeTasks.map((task) => (
            <ActiveTaskRow
              key={task.taskId}
              task={task}
              sessions={sessions}
              projectId={projectId}
              canContinue
              onChanged={reload}
              routing={routing === task.taskId}
              onOpen={() => openWork({ ...task, taskTitle: task.title })}
            />
          ))}
        </Group>
        <Group title="Handed over" shown={handedOver.length > 0}>
          {handedOver.map((item) => (
            <HandoverRow
              key={item.taskId}
              variant="notch"
              item={item}
              now={now}
              onPreview={() => openExternalUrl(item.previewUrl)}
              onOpen={() => openWork({ ...item, taskTitle: item.title })}
            />
          ))}
        </Group>
        <div className="border-t pt-2">
          <AgentUsageSection enabled />
          <TeamActivity
            projectId={projectId}
            enabled
            onOpenTask={({ taskId, title }) => void openTask({ taskId, title, channelId: currentChannel })}
          />
        </div>
      </div>
      <footer className="flex items-center justify-between border-t bg-surface px-3 py-2">
        <DeckPlacement />
        <Button
          size="xs"
          variant="outline"
          disabled={pausing || sessions.length === 0}
          onClick={() => void pauseAll()}
        >
          <Pause /> Pause all
        </Button>
      </footer>
    </>
  );
}

function Group({ title, shown, children }: { title: string; shown: boolean; children: ReactNode }) {
  if (!shown) return null;
  return (
    <section className="space-y-1">
      <SectionLabel>{title}</SectionLabel>
      {children}
    </section>
  );
}

function findTarget(feed: ConsolePayload | null, kind: GuidanceTarget['kind'], id?: string) {
  if (kind === 'attention') {
    const item = feed?.attention.find((other) => other.id === id);
    return item && { ...item, taskTitle: item.title };
  }
  const task = feed?.activeTasks.find(({ taskId }) => taskId === id);
  return task && { ...task, taskTitle: task.title };
}

/** Stopping one run, or every run of the project. */
function useStops(projectId: string, sessions: Session[], reload: () => void) {
  const call = useQuarnAction();
  const [stopping, setStopping] = useState<string | null>(null);
  const [pausing, setPausing] = useState(false);

  const stop = async ({ runKey, subtaskId, conversationId, startedAt }: Session) => {
    let path: string | null = null;
    if (subtaskId) path = `/project-tasks/${encodeURIComponent(subtaskId)}/stop`;
    else if (conversationId) path = `/conversations/${encodeURIComponent(conversationId)}/turn/stop`;
    if (!path) return;
    setStopping(runKey);
    const reply = await call({ path, method: 'POST' });
    if (!reply.ok) toast.error(reply.error.message);
    track('run_stopped', { surface: 'in-app', elapsed_ms: Math.max(0, Date.now() - startedAt) });
    setStopping(null);
    reload();
  };

  const pauseAll = async () => {
    setPausing(true);
    const path = `/projects/${encodeURIComponent(projectId)}/console/pause`;
    const reply = await call({ path, method: 'POST' });
    if (!reply.ok) toast.error(reply.error.message);
    track('runs_paused', { count: sessions.length });
    setPausing(false);
    reload();
  };

  return { stopping, stop, pausing, pauseAll };
}

/** Where the floating window of the command centre stands, and how much of the screen it takes. */
function DeckPlacement() {
  const [open, setOpen] = useState(false);
  const [layout, setLayout] = useState<DeckLayout | null>(null);

  const show = (next: boolean) => {
    setOpen(next);
    if (next)
      desktopApi()
        ?.deckGetConfig()
        .then(setLayout, () => {});
  };
  const change = async (choice: Partial<DeckLayout>) => {
    setOpen(false);
    await desktopApi()?.deckSetLayout(choice);
  };
  return (
    <Popover open={open} onOpenChange={show}>
      <PopoverTrigger asChild>
        <Button size="xs" variant="ghost">
          <Maximize2 /> Move or resize
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" className="w-auto space-y-3">
        <p className="font-medium">Floating window</p>
        <div className="space-y-1.5">
          <p className="text-faint text-xs">Position</p>
          <SegmentedTabs
            size="sm"
            label="Position"
            value={layout?.anchor ?? 'top-center'}
            onChange={(anchor) => void change({ anchor })}
            options={DECK_ANCHORS.map((value) => ({ value, label: ANCHOR_LABEL[value] }))}
          />
        </div>
        <div className="space-y-1.5">
          <p className="text-faint text-xs">Size</p>
          <SegmentedTabs
            size="sm"
            label="Size"
            value={layout?.size ?? 'compact'}
            onChange={(size) => void change({ size })}
            options={DECK_SIZES.map((value) => ({ value, label: SIZE_LABEL[value] }))}
          />
        </div>
      </PopoverContent>
    </Popover>
  );
}
