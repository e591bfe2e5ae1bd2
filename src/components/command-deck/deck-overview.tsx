/*
 * Draws the deck's first view from a feed and sessions that the caller has already read. Three
 * figures come first, then the caller's live rows, shortcuts to other views and, if wanted,
 * suggested prompts. It fetches nothing and keeps no state: figures and shortcuts report a target
 * through onView, suggestions hand their text to onSuggest.
 */
import type { LucideIcon } from 'lucide-react';
import { AppWindow, ListChecks, MessageSquare, Sparkles, Users } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ConsolePayload } from '@/common/daemon/console';
import { plural } from '@/common/text/title-case.pure';
import {
  type ConsoleSession,
  isLiveActivity,
  needsYouCount,
  recentHandovers,
} from '@/src/components/console/guidance.pure';
import { SectionLabel } from '@/src/components/console/rows/marks';
import { Button, Card } from '@/src/components/kit';
import { ViewHeading } from './views/view-heading';

/**
 * Each target is also a key of the panel's views, which lets DeckPanel pass its own onView
 * straight in.
 */
type OverviewTarget = 'chat' | 'tasks' | 'apps' | 'team';

/**
 * The text is label, React key and prompt in one, so the entries must differ.
 */
const SUGGESTIONS = ['Plan a new feature', 'What needs my attention?'];

/** The deck's home: how the project stands, what goes on in it, and the ways into it. */
export function DeckOverview({
  feed,
  sessions,
  now,
  decisions = 0,
  onView,
  onSuggest,
  children,
}: {
  /**
   * Null as long as nothing has been read; the figures then show a dash.
   */
  feed: ConsolePayload | null;
  sessions: readonly ConsoleSession[];
  /**
   * The time against which handovers are counted as recent.
   */
  now: number;
  /** Questions of the daemon, which wait beside those of the project. */
  decisions?: number;
  onView: (view: OverviewTarget) => void;
  /**
   * Without it the suggestions are left out.
   */
  onSuggest?: (text: string) => void;
  /** What goes on right now. */
  children?: ReactNode;
}) {
  // Two sessions and one live activity make 3. Without a feed only the sessions count, but the
  // figure below stays a dash then.
  const working = sessions.length + (feed?.activities.filter(isLiveActivity).length ?? 0);
  // Null and 0 differ here: without a feed the value is null and drawn as '—', while a real 0 is
  // shown as 0. The decisions are added inside the same condition, so they don't show alone
  // either. With 2 in the feed and 1 decision the first figure is 3. Two figures lead to 'tasks',
  // which is why the label and not the view serves as key.
  const figures: [string, number | null, OverviewTarget][] = [
    ['Needs you', feed && needsYouCount(feed) + decisions, 'tasks'],
    ['Working now', feed && working, 'team'],
    ['Handed over · 24h', feed && recentHandovers(feed.handedOver, now).length, 'tasks'],
  ];
  const apps = feed ? `${plural(feed.apps.length, 'app')} in this project` : 'Preview your apps';
  // Here the view is the React key, so a target may appear only once.
  const ways: [string, string, OverviewTarget, LucideIcon][] = [
    ['Channels', 'Conversations and updates', 'chat', MessageSquare],
    ['Tasks & artifacts', 'Plans, progress and files', 'tasks', ListChecks],
    ['Apps', apps, 'apps', AppWindow],
    ['Team', 'Agents and project roles', 'team', Users],
  ];
  return (
    <>
      <ViewHeading title="Overview" detail="Project activity and shortcuts." />
      <div className="grid grid-cols-3 gap-2">
        {figures.map(([label, value, view]) => (
          <Card key={label} className="px-3 py-2" onClick={() => onView(view)}>
            <span className="block font-semibold text-xl tabular-nums">{value ?? '—'}</span>
            <span className="block truncate text-muted-foreground text-xs">{label}</span>
          </Card>
        ))}
      </div>
      <div className="flex flex-col gap-4 @3xl:flex-row">
        {children ? <div className="min-w-0 flex-1 space-y-4 empty:hidden">{children}</div> : null}
        <div className="space-y-4 @3xl:w-104">
          <section aria-label="Project" className="space-y-2">
            <SectionLabel variant="deck">Project</SectionLabel>
            <div className="grid grid-cols-2 gap-2">
              {ways.map(([label, detail, view, Icon]) => (
                <Card
                  key={view}
                  className="flex items-center gap-2.5 px-2.5 py-2.5"
                  onClick={() => onView(view)}
                >
                  <Icon aria-hidden="true" className="size-4.5 shrink-0 text-faint" />
                  <span className="min-w-0">
                    <span className="block truncate font-medium">{label}</span>
                    <span className="block truncate text-muted-foreground text-xs">{detail}</span>
                  </span>
                </Card>
              ))}
            </div>
          </section>
          {onSuggest ? (
            <div className="flex flex-wrap gap-2">
              {SUGGESTIONS.map((text) => (
                <Button key={text} size="sm" variant="outline" onClick={() => onSuggest(text)}>
                  <Sparkles aria-hidden="true" /> {text}
                </Button>
              ))}
            </div>
          ) : null}
        </div>
      </div>
    </>
  );
}
