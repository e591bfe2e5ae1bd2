'use client';

import { LoaderCircle } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { agentProductName } from '@/common/agents/agent-catalogue';
import type { ConsolePayload } from '@/common/daemon/console';
import { track } from '@/src/analytics/analytics';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useApprovalCenter } from '@/src/components/approvals/approval-center';
import { COMMAND_CENTER } from '@/src/components/common/page-links.pure';
import { useTick } from '@/src/components/common/use-tick';
import {
  attentionTitle,
  type ConsoleSession,
  commandCenterGuidance,
  type HudSummary,
  hudElapsed,
  hudSummary,
  isLiveActivity,
  needsYouCount,
  runningApps,
  sessionsOf,
  sessionWorkLabel,
} from '@/src/components/console/guidance.pure';
import { DeckDot, type DeckTone, SessionMarks } from '@/src/components/console/rows/marks';
import { cn, FoldArrow } from '@/src/components/kit';
import { Popover, PopoverContent, PopoverTrigger } from '@/src/components/kit/popover';
import { passFocusToPage } from '@/src/components/kit/use-return-focus';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { AgentConsoleDialog } from './agent-console-dialog';
import { CommandCenterPanel } from './command-center-panel';

/** The strip's words: the runs, else what the status card would say about an idle project. */
export function stripSummary(
  feed: ConsolePayload | null,
  sessions: ConsoleSession[],
  state: { error: boolean; loading: boolean; decisions?: number },
): HudSummary {
  // Open decisions are added to what the feed says needs the user: 2 from the feed and 1 decision
  // make 3. A caller that leaves `decisions` out adds none.
  const summary = hudSummary(sessions, needsYouCount(feed) + (state.decisions ?? 0), runningApps(feed));
  // Anything but idle is final. The guidance below is only asked when the runs themselves have
  // nothing to tell.
  if (summary.kind !== 'idle') return summary;
  const { mode, title } = commandCenterGuidance(feed, sessions, state);
  if (mode === 'act' || mode === 'offline') {
    // At least 1, so the strip shows a badge even when nothing was counted, as when the state is
    // offline and the count is 0.
    return { kind: 'attention', label: title, attention: Math.max(1, summary.attention) };
  }
  if (feed?.activities.some(isLiveActivity)) {
    // Activity can be live without a run to list. It borrows the `many` form with no sessions,
    // which StripIcon draws as a spinner without agent marks.
    return { kind: 'many', label: title, attention: 0, sessions: [] };
  }
  // Truly idle: the words that `hudSummary` chose stay.
  return summary;
}

function toneOf({ kind, attention }: HudSummary): DeckTone {
  // Attention outranks work: three running agents with one question among them still colour the
  // strip as attention, not as working.
  if (attention > 0 || kind === 'attention') return 'attention';
  return kind === 'idle' ? 'idle' : 'working';
}

/** What the project's agents are doing, in one pill; a press opens the command center under it. */
export function CommandStrip() {
  const projectId = useProjectStore(({ id }) => id);
  const available = useQuarnAvailable();
  const [open, setOpen] = useState(false);
  // Null keeps the console closed. The object around `run` is needed because the console can also
  // be opened without a particular run, which a bare undefined couldn't be told from.
  const [consoleOf, setConsoleOf] = useState<{ run?: string } | null>(null);
  // Kept so the focus can come back here from the console, which opens after the popover is gone.
  const button = useRef<HTMLButtonElement>(null);
  /** Whoever went to a page from here wants to go on there, such as with an answer. */
  const hasLeft = useRef(false);
  // Lives here and not in the panel, as the strip needs its summary while the popover is closed.
  // The same feed is then handed down.
  const feed = useConsoleFeed(projectId);
  const { data, error, loading, setExpanded } = feed;
  // A new list only when the data changes, not at every tick of the clock below.
  const sessions = useMemo(() => sessionsOf(data), [data]);
  // The clock is asked to run only while there are sessions, whose elapsed time is what needs it.
  const now = useTick(sessions.length > 0);
  const { decisions } = useApprovalCenter();
  const state = { error: error !== null, loading, decisions: decisions.length };
  const summary = stripSummary(data, sessions, state);

  // Tells the feed whether the panel is being looked at.
  useEffect(() => setExpanded(open), [open, setExpanded]);
  // News that are shown over other applications lead here.
  useEffect(() => {
    // Matches the end of the path, so the same check serves both a full path from the desktop app
    // and the page's own hash.
    const follow = (path: string) => path.endsWith(COMMAND_CENTER) && setOpen(true);
    // Covers a page that was loaded with the hash already set; later calls come through
    // `onNavigate`.
    follow(location.hash);
    // What `onNavigate` returns becomes the effect's cleanup. Without the API it is undefined,
    // which React takes as nothing to clean up.
    return quarnApi()?.onNavigate(follow);
  }, []);

  // Has to stay below all the hooks: their order must be the same whether or not the strip is
  // drawn.
  if (!projectId || !available) return null;
  // Handles opening and closing by the popover itself, such as a press on the strip or Escape. The
  // panel's own callbacks call `setOpen` directly and bypass it, so a departure they have marked
  // isn't wiped.
  const toggle = (next: boolean) => {
    setOpen(next);
    // Forgets an earlier departure. Otherwise a plain Escape would send the focus to the page
    // instead of back to the strip.
    hasLeft.current = false;
    if (next) {
      // Counts presses on the strip only, since being led here by a path sets `open` without
      // passing through `toggle`.
      track('command_center_opened', { waiting: needsYouCount(data), running: sessions.length });
    }
  };
  return (
    <>
      <Popover open={open} onOpenChange={toggle}>
        <PopoverTrigger asChild ref={button}>
          <StripButton
            summary={summary}
            tone={toneOf(summary)}
            now={now}
            open={open}
            label={summary.label}
            loading={loading}
          />
        </PopoverTrigger>
        <PopoverContent
          align="center"
          sideOffset={8}
          aria-label="Command center"
          className="flex max-h-[min(42rem,calc(100vh-5rem))] w-[min(34rem,calc(100vw-2rem))] flex-col overflow-hidden p-0"
          onCloseAutoFocus={(event) => {
            // Dismissed without going anywhere: the popover's default return of the focus is left
            // to happen.
            if (!hasLeft.current) return;
            event.preventDefault();
            passFocusToPage();
          }}
        >
          <CommandCenterPanel
            projectId={projectId}
            feed={feed}
            sessions={sessions}
            now={now}
            onClose={() => {
              // Set before closing, because `onCloseAutoFocus` reads it to decide where the focus
              // goes.
              hasLeft.current = true;
              setOpen(false);
            }}
            onConsole={(run) => {
              // The popover makes way for the console, which is drawn outside it and therefore
              // survives its closing.
              setOpen(false);
              setConsoleOf({ run });
            }}
          />
        </PopoverContent>
      </Popover>
      {consoleOf ? (
        <AgentConsoleDialog
          projectId={projectId}
          first={consoleOf.run}
          onClose={() => setConsoleOf(null)}
          onCloseAutoFocus={(event) => {
            // The element that opened the console was inside the popover and no longer exists, so
            // the focus is put on the strip by hand.
            event.preventDefault();
            button.current?.focus();
          }}
        />
      ) : null}
    </>
  );
}

/**
 * Limit for agent marks in the strip: with 7 sessions the first 5 are considered and "+2" stands
 * for the rest.
 */
const MOST_MARKS = 5;

/**
 * `rest` is essential: `PopoverTrigger asChild` passes its click handler and `data-state` through
 * it, and without the spread a press would open nothing. It comes after `className`, so a class
 * passed in would replace the one built here.
 */
function StripButton({
  summary,
  tone,
  now,
  open,
  label,
  loading,
  variant = 'notch',
  ...rest
}: {
  summary: HudSummary;
  tone: DeckTone;
  now: number;
  open: boolean;
  label: string;
  loading: boolean;
  /**
   * Affects the height alone.
   */
  variant?: 'notch' | 'deck';
} & React.ComponentProps<'button'>) {
  // While loading, the content is hidden from screen readers and `aria-label` speaks for it.
  // Afterwards the label is undefined, so the button is named by its content, beginning with the
  // hidden "Open command center: ".
  return (
    <button
      type="button"
      aria-label={loading ? 'Command center is loading' : undefined}
      className={cn(
        'bm-focus flex max-w-96 items-center gap-2 rounded-full border bg-raised px-3 shadow-sm transition-colors hover:border-input data-[state=open]:border-input',
        variant === 'deck' ? 'h-9' : 'h-7.5',
      )}
      {...rest}
    >
      {loading ? (
        <>
          <LoaderCircle aria-hidden="true" className="size-3.5 animate-spin text-faint" />
          <span aria-hidden="true" className="text-muted-foreground">
            Loading command center…
          </span>
        </>
      ) : (
        <>
          <span className="sr-only">Open command center: </span>
          <StripIcon summary={summary} tone={tone} />
          <span className={cn('truncate', tone === 'idle' ? 'text-muted-foreground' : 'font-medium')}>
            {label}
          </span>
          {summary.kind === 'one' ? (
            <span aria-hidden="true" className="shrink-0 text-faint text-xs tabular-nums">
              {hudElapsed(summary.session.startedAt, now)}
            </span>
          ) : null}
          {summary.attention > 0 ? (
            <span
              title={attentionTitle(summary.attention)}
              className="grid h-4.5 min-w-4.5 shrink-0 place-items-center rounded-full bg-(--bm-warning-dot)/20 px-1 font-semibold text-2xs text-warning"
            >
              {summary.attention}
            </span>
          ) : null}
          <FoldArrow open={open} className="size-3.5 shrink-0 text-faint" />
        </>
      )}
    </button>
  );
}

/**
 * One session shows its own marks, several show a spinner with a row of agents, and the remaining
 * kinds, which list no sessions, get a dot in the given tone.
 */
function StripIcon({ summary, tone }: { summary: HudSummary; tone: DeckTone }) {
  if (summary.kind === 'one') return <SessionMarks session={summary.session} />;
  if (summary.kind !== 'many') return <DeckDot tone={tone} />;
  // Zero or negative when everything fits, −5 for an empty list, and the "+" is then left out. It
  // counts sessions, not marks drawn: one without an agent takes up a place but shows nothing.
  const more = summary.sessions.length - MOST_MARKS;
  return (
    <span className="flex shrink-0 items-center gap-1">
      <LoaderCircle aria-hidden="true" className="size-3.5 animate-spin text-link" />
      {summary.sessions.slice(0, MOST_MARKS).map((session) =>
        session.agent ? (
          <span
            key={session.runKey}
            title={`${agentProductName(session.agent)} · ${sessionWorkLabel(session)}`}
          >
            <AgentMark agent={session.agent} size={14} />
          </span>
        ) : null,
      )}
      {more > 0 ? (
        <span title={`${more} more agents working`} className="text-faint text-xs">
          +{more}
        </span>
      ) : null}
    </span>
  );
}
