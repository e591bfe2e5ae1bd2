'use client';

import { Maximize2, Pause } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useRef, useState } from 'react';
import type { DeckLayout } from '@/common/channels/shell';
import type { CommandActivity, ConsoleAsk } from '@/common/daemon/console';
import { useApprovalCenter } from '@/src/components/approvals/approval-center';
import { OwnDecision } from '@/src/components/approvals/own-decision';
import { DeckLayoutControls } from '@/src/components/command-deck/deck-layout-controls';
import { openExternalUrl } from '@/src/components/common/open-links';
import { aiTaskHref, projectHref, quarnAppHref } from '@/src/components/common/page-links.pure';
import { AgentUsageSection } from '@/src/components/console/agent-usage-section';
import { CommandRows, useFocusAfterRows } from '@/src/components/console/command-rows';
import {
  actOnGuidance,
  type ConsoleSession,
  commandCenterGuidance,
  type GuidanceTarget,
  type WorkPlace,
} from '@/src/components/console/guidance.pure';
import { FlowGuidance } from '@/src/components/console/rows/flow-guidance';
import { useOpenTask } from '@/src/components/console/use-open-task';
import { useStops } from '@/src/components/console/use-stops';
import { Button } from '@/src/components/kit';
import { Popover, PopoverContent, PopoverTrigger } from '@/src/components/kit/popover';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import type { ConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { TeamActivity } from './team-activity';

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
  /**
   * Held by the caller, so the strip and this panel work from the same data, and a reload from
   * here refreshes both.
   */
  feed: ConsoleFeed;
  sessions: ConsoleSession[];
  now: number;
  /**
   * Called before a page is opened from here; the strip uses it to note that the user left for a
   * page, not just shut the panel.
   */
  onClose: () => void;
  /** Shows all agents at work, where work has no task of its own to open. */
  onConsole: (runKey?: string) => void;
}) {
  const router = useRouter();
  const { data, error, loading, reload } = feed;
  // Takes `onClose` along, because opening a task leaves the panel behind just as `go` does.
  const { openTask, routing, currentChannel } = useOpenTask(projectId, onClose);
  const { stopping, stop, pausing, pauseAll } = useStops(projectId, sessions.length, reload);
  // True while a pause is under way or when no agent runs. The footer button then loses its click
  // handler, yet stays focusable because only `aria-disabled` is set.
  const idle = pausing || sessions.length === 0;
  const { decisions } = useApprovalCenter();
  // Built the same way as in CommandStrip, so that the guidance here and the words in the strip
  // come from equal input.
  const state = { error: error !== null, loading, decisions: decisions.length };
  const guidance = commandCenterGuidance(data, sessions, state);

  // Closing comes first: the strip marks the departure in `onClose`, and reads that mark when the
  // popover gives up the focus. Every jump to a page in this component that isn't a task goes
  // through here.
  const go = (href: string) => {
    onClose();
    router.push(href);
  };
  // Work with a task opens that task. Work without one, such as `{ runKey: 'r1' }`, shows the
  // console at that run, and without a run key the console opens with no run singled out.
  const openWork = (work: WorkPlace) =>
    work.taskId
      ? void openTask({ taskId: work.taskId, channelId: work.channelId, title: work.taskTitle })
      : onConsole(work.runKey);

  /** An agent that works on an AI task asks on its page. */
  const openAsk = ({ href, taskId, runKey }: ConsoleAsk) => {
    // An address given by the ask wins over one built from its task. With neither, `page` is empty
    // and the console takes over, at the run that asked.
    const page = href ?? (taskId && aiTaskHref(taskId));
    if (page) go(page);
    else onConsole(runKey);
  };

  // What no task asked for is about an app, and that has a page of its own.
  const openActivity = ({ taskId, taskTitle, title, appId }: CommandActivity) =>
    appId && !taskId
      ? go(quarnAppHref(appId, { projectId }))
      : openWork({ taskId, taskTitle: taskTitle || title });

  // Leads the guidance card's button to the same openers that the rows below use, so a press on
  // the card and one on the matching row end in the same place.
  const act = (target: GuidanceTarget) =>
    actOnGuidance(data, target, {
      retry: reload,
      openAsk,
      openActivity,
      openWork,
      // Writing a prompt happens on the project's own page, so this target navigates there instead
      // of showing a field in the panel.
      prompt: () => go(projectHref(projectId)),
    });

  // The scroll area has `tabIndex={-1}`, so script can focus it although Tab skips it.
  // `useFocusAfterRows` gets it together with the data, since a row that holds the focus can
  // disappear when the data changes.
  const list = useRef<HTMLDivElement>(null);
  useFocusAfterRows(list, data);

  return (
    <>
      <div ref={list} tabIndex={-1} className="min-h-0 flex-1 space-y-4 overflow-y-auto p-3 outline-none">
        <FlowGuidance
          guidance={guidance}
          onAction={guidance.target ? () => act(guidance.target!) : undefined}
        />
        <CommandRows
          projectId={projectId}
          data={data}
          sessions={sessions}
          now={now}
          reload={reload}
          routing={routing}
          stopping={stopping}
          decisions={
            decisions.length > 0
              ? decisions.map((decision, place) => (
                  <OwnDecision
                    key={decision.id}
                    decision={decision}
                    place={place}
                    surface="command-center"
                    className="rounded-lg border"
                  />
                ))
              : null
          }
          onStop={(session) => void stop(session)}
          onOpenAsk={openAsk}
          onOpenWork={openWork}
          onOpenActivity={openActivity}
          onPreview={({ previewUrl }) => openExternalUrl(previewUrl)}
        />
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
          // It keeps the focus when there is nothing left to pause.
          aria-disabled={idle || undefined}
          onClick={idle ? undefined : () => void pauseAll()}
        >
          <Pause /> Pause all
        </Button>
      </footer>
    </>
  );
}

/** Where the floating window of the command center stands, and how much of the screen it takes. */
function DeckPlacement() {
  // Controlled here and not left to the popover, because `change` has to close it after a choice.
  const [open, setOpen] = useState(false);
  // Null until the settings have been read. Until then, and where there is no desktop API or the
  // read fails, the controls show top-right and compact.
  const [layout, setLayout] = useState<DeckLayout | null>(null);

  // Reads the layout at each opening, so a window that was moved elsewhere in the meantime is
  // shown where it stands now. If a later read fails, the rejection is swallowed and the last
  // known layout stays.
  const show = (next: boolean) => {
    setOpen(next);
    if (next)
      desktopApi()
        ?.deckGetConfig()
        .then(setLayout, () => {});
  };
  // Gets only the part that was changed, an anchor or a size for instance, and sends just that.
  // `layout` isn't touched here: the next opening reads it afresh.
  const change = async (choice: Partial<DeckLayout>) => {
    // Closes without waiting for the desktop's answer.
    setOpen(false);
    // The window itself moves at once; from here it finds its place when it opens next.
    await desktopApi()?.deckSetConfig(choice);
  };
  return (
    <Popover open={open} onOpenChange={show}>
      <PopoverTrigger asChild>
        <Button size="xs" variant="ghost">
          <Maximize2 /> Move or resize
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" className="w-auto">
        <DeckLayoutControls
          anchor={layout?.anchor ?? 'top-right'}
          size={layout?.size ?? 'compact'}
          onChange={(choice) => void change(choice)}
        />
      </PopoverContent>
    </Popover>
  );
}
