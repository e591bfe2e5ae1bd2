'use client';

import { Search } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { Dialog } from 'radix-ui';
import { type KeyboardEvent, useDeferredValue, useEffect, useId, useMemo, useRef, useState } from 'react';
import { paletteAge } from '@/common/text/relative-time.pure';
import { beginNewWork } from '@/src/components/common/new-work';
import { useRecentWork } from '@/src/components/common/recent-work';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { cn, Kbd, SegmentedTabs, Spinner, StatusDot } from '@/src/components/kit';
import { inFront } from '@/src/components/kit/front-dialog';
import { shortcutLabel } from '@/src/components/kit/shortcut';
import { passFocusToPage, useReturnFocus } from '@/src/components/kit/use-return-focus';
import { useOrganizationProjects } from '@/src/components/organization/project-switcher';
import { hasPage } from '@/src/constants/pages';
import { useProjectStore } from '@/src/stores/project';
import {
  bestEntry,
  type PaletteEntry,
  type PaletteGroup,
  readQuery,
  searchGroups,
  searchIndex,
  TASK_VIEWS,
  type TaskView,
  taskGroups,
} from './palette.pure';
import { PaletteIcon } from './palette-icon';
import { useProjectWork } from './use-project-work';

/**
 * Which list is shown. The caller owns the value, so the palette only asks for a change through
 * `onTab`.
 */
export type PaletteTab = 'search' | 'tasks';

/**
 * Gathers everything the palette can find. The query is needed here too, because the project's
 * work is looked up with it, while the other sources load whole.
 */
function usePaletteSources(query: string) {
  const { id, name } = useProjectStore();
  // Kept stable between renders: the index and the task groups are memoised on this object, and a
  // fresh one each time would rebuild both at every key press. It is null while no project is
  // open.
  const project = useMemo(() => (id ? { id, name } : null), [id, name]);
  const { projects } = useOrganizationProjects(true);
  const { channels, loading: channelsLoading } = useProjectChannels(id || null);
  const { apps, loading: appsLoading, incomplete } = useRecentWork();
  // Null says "not known yet" instead of passing off a partial list as complete. The index below
  // still takes whatever apps there are.
  const known = appsLoading || incomplete ? null : apps;
  const { work, loading: workLoading, failed } = useProjectWork(id, query, known);
  // The query isn't a dependency of its own; it reaches the index only through `work`. Typing
  // therefore doesn't rebuild it unless the work found is different.
  const index = useMemo(
    () => searchIndex({ project, projects, channels, apps, work }),
    [project, projects, channels, apps, work],
  );
  // Loading lasts until work, channels and apps have all come. The organization's projects aren't
  // waited for, and `failed` speaks for the work alone.
  return { project, work, failed, index, loading: workLoading || channelsLoading || appsLoading };
}

/** What leads to a page that there is. */
const offered = (groups: readonly PaletteGroup[]) =>
  groups
    .map((group) => ({ ...group, entries: group.entries.filter(({ href }) => hasPage(href)) }))
    .filter(({ entries }) => entries.length > 0);

/**
 * Being mounted is being open: there is no open state here, and every way of closing goes through
 * `onClose`, upon which the caller has to unmount it.
 */
export function CommandPalette({
  tab,
  onTab,
  onClose,
}: {
  tab: PaletteTab;
  onTab: (tab: PaletteTab) => void;
  onClose: () => void;
}) {
  const router = useRouter();
  const returnFocus = useReturnFocus();
  // The address that was chosen, or null while nothing was. A ref suffices, as it is only read
  // when the dialog hands back the focus, and nothing drawn depends on it.
  const left = useRef<string | null>(null);
  // The order matters: the address is noted before `onClose`, since closing runs `passFocus`,
  // which would otherwise take the choice for a plain dismissal and return the focus to where it
  // was.
  const open = (href: string) => {
    left.current = href;
    onClose();
    router.push(href);
  };
  /** The keyboard goes on where the user went: on the page that was chosen, or where it was before. */
  const passFocus = (event: Event) => {
    if (!left.current) return returnFocus(event);
    // Keeps Radix from putting the focus back on the element that had it before, which would undo
    // the handover to the page.
    event.preventDefault();
    passFocusToPage();
    // Whoever chose the page that is open wants to do something there.
    if (left.current === location.pathname) beginNewWork();
  };
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-50 bg-black/20" />
        <Dialog.Content
          ref={inFront}
          aria-describedby={undefined}
          onCloseAutoFocus={passFocus}
          className="fixed top-[12vh] left-1/2 z-50 flex max-h-[min(34rem,76vh)] w-[min(40rem,calc(100vw-3rem))] -translate-x-1/2 flex-col overflow-hidden rounded-xl bg-raised shadow-lg outline-none"
        >
          <Dialog.Title className="sr-only">Search Brimlet</Dialog.Title>
          <PaletteBody tab={tab} onTab={onTab} onOpen={open} />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * Text typed here runs through a chain: the deferred copy becomes the query, the query yields
 * groups, and the groups are flattened into `entries`. Highlight, Enter and prefetching all work
 * with one position in that flat list.
 */
function PaletteBody({
  tab,
  onTab,
  onOpen,
}: {
  tab: PaletteTab;
  onTab: (tab: PaletteTab) => void;
  onOpen: (href: string) => void;
}) {
  const router = useRouter();
  // Links the field to its rows. Focus stays in the input, and `aria-activedescendant` names the
  // current row by this id and its position, such as `…-3` for the fourth.
  const listId = useId();
  const [text, setText] = useState('');
  const [view, setView] = useState<TaskView>('All');
  // A position in the flat list, set by arrow keys or the mouse. Null means the user hasn't
  // picked, and the best match is highlighted instead.
  const [chosen, setChosen] = useState<number | null>(null);
  // The letters show at once; a long list may follow a frame later.
  const sought = useDeferredValue(text);
  const query = readQuery(sought);
  const { project, work, failed, index, loading } = usePaletteSources(query);

  // Computed on the search tab as well, since hooks can't be skipped. Besides the groups it
  // supplies the counts on the view buttons and the text for an empty list.
  const tasks = useMemo(() => taskGroups(work, query, view, project), [work, query, view, project]);
  // Both lists pass through `offered`, so an entry without a page is neither shown nor counted
  // when moving with the arrows, and a group left without entries loses its heading.
  const groups = useMemo(
    () => offered(tab === 'search' ? searchGroups(index, query) : tasks.groups),
    [tab, index, query, tasks],
  );
  // This order is the numbering that `Groups` repeats while drawing. If the two differed, Enter
  // would open another row than the highlighted one.
  const entries = useMemo(() => groups.flatMap((group) => group.entries), [groups]);
  // Tasks start at the first row; only the search tab ranks its entries to find the one that fits
  // best.
  const best = (from: readonly PaletteEntry[], written: string) =>
    tab === 'search' ? bestEntry(from, written) : 0;
  // Keeps the position inside a list that got shorter: a choice of 7 among 3 entries becomes 2. An
  // empty list gives 0, where `entries[0]` is undefined, so readers of `entries[current]` must
  // allow for that.
  const current = Math.min(chosen ?? best(entries, query), Math.max(0, entries.length - 1));

  // biome-ignore lint/correctness/useExhaustiveDependencies: in another list nothing was chosen yet
  useEffect(() => setChosen(null), [query, tab, view]);

  // The effect depends on the address, not the entry, so a rebuilt list with the same target
  // doesn't restart the wait.
  const href = entries[current]?.href;
  useEffect(() => {
    if (!href) return;
    // While the user looks at the list, the page that Enter would open is fetched.
    const timer = setTimeout(() => router.prefetch(href), 100);
    // Moving on within 100 ms cancels the fetch. Holding an arrow key down across ten rows thus
    // loads the page where it comes to rest, not all those passed.
    return () => clearTimeout(timer);
  }, [href, router]);

  const field = useRef<HTMLInputElement>(null);
  // Whoever turns to the other list goes on writing. As it opens, the dialog gives the field the focus itself: only
  // then it brings it back when something on the page takes it.
  const shownTab = useRef(tab);
  // On mount the ref already equals the tab, so nothing happens. Later the comparison has to come
  // before the ref is updated, or a change would go unnoticed.
  useEffect(() => {
    if (shownTab.current !== tab) field.current?.focus();
    shownTab.current = tab;
  }, [tab]);

  // Accepts undefined, so that Enter on an empty list does nothing.
  const open = (entry: PaletteEntry | undefined) => entry && onOpen(entry.href);

  /** What Enter means. On a busy page it can come before the list has followed the letters. */
  const wanted = () => {
    // Reads the text as typed, not the deferred copy that the visible list was made from.
    const written = readQuery(text);
    // The list is up to date, so the highlighted row counts, including one picked by arrow or
    // mouse.
    if (written === query) return entries[current];
    // The list lags behind, so the search is repeated at once with the sources at hand. A row
    // picked in the old list is disregarded, because its position means nothing in the new one.
    const found =
      tab === 'search' ? searchGroups(index, written) : taskGroups(work, written, view, project).groups;
    // Filtered and flattened just as the visible list is, so Enter can't lead to an entry that the
    // list would have left out.
    const listed = offered(found).flatMap((group) => group.entries);
    return listed[best(listed, written)];
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Any key other than the two arrows gives undefined here and falls through to the check for
    // Enter.
    const move = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (move && entries.length) {
      // Otherwise the arrows would also send the caret to the start or end of the text.
      event.preventDefault();
      // Wraps at both ends. With 5 entries, up from 0 gives (0 − 1 + 5) % 5 = 4, and down from 4
      // gives (4 + 1 + 5) % 5 = 0. Adding the length keeps the remainder from turning negative.
      setChosen((current + move + entries.length) % entries.length);
    } else if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
      // An Enter that merely confirms characters in an input method doesn't come this far, as
      // `isComposing` is true for it.
      event.preventDefault();
      open(wanted());
    }
  };

  // Null leaves the message out. For tasks the order of the checks counts: work that has already
  // arrived goes before the loading text, so it isn't hidden by slower sources, and a failed read
  // is only reported when there is nothing to show.
  let empty: string | null = null;
  if (tab === 'tasks') {
    if (!project) empty = 'Choose a project first — Brimlet Code keeps tasks with their software.';
    else if (work.length > 0) empty = tasks.empty;
    else if (loading) empty = 'Loading project tasks…';
    else empty = failed ? 'Your tasks can’t be read at the moment.' : tasks.empty;
  } else if (entries.length === 0) {
    // Quotes the deferred text, since that is what the empty list was searched for; the field may
    // already hold more letters.
    empty = loading
      ? 'Searching this project…'
      : `Nothing matches “${sought.trim()}”. Try an app, channel, task, or project surface.`;
  }

  return (
    <>
      <div className="flex items-center gap-2.5 border-b px-4">
        <Search aria-hidden="true" className="size-4 shrink-0 text-faint" />
        <input
          ref={field}
          role="combobox"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={entries[current] ? `${listId}-${current}` : undefined}
          aria-label={tab === 'search' ? 'Search' : 'Search tasks'}
          placeholder={tab === 'search' ? 'Search apps, channels, tasks and places…' : 'Search tasks…'}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
          className="h-12 min-w-0 flex-1 bg-transparent text-base outline-none"
        />
        <SegmentedTabs
          size="sm"
          label="What to search"
          value={tab}
          onChange={onTab}
          options={[
            { value: 'search', label: 'Search' },
            { value: 'tasks', label: 'Tasks' },
          ]}
        />
      </div>
      {tab === 'tasks' && project ? (
        <div className="flex gap-1 px-3 pt-2.5">
          {TASK_VIEWS.map((name) => (
            <button
              key={name}
              type="button"
              aria-pressed={view === name}
              // A press leaves the keyboard with the field.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => setView(name)}
              className="bm-focus h-6 rounded-full border px-2.5 text-muted-foreground text-xs hover:bg-accent aria-pressed:border-transparent aria-pressed:bg-primary-soft aria-pressed:font-medium aria-pressed:text-link"
            >
              {name} <span className="tabular-nums opacity-70">{tasks.counts[name]}</span>
            </button>
          ))}
        </div>
      ) : null}
      {empty ? (
        <p
          role={loading ? undefined : 'status'}
          className="min-h-24 flex-1 overflow-y-auto px-5 py-8 text-center text-muted-foreground"
        >
          {loading ? <Spinner label={empty} /> : empty}
        </p>
      ) : null}
      <div
        id={listId}
        role="listbox"
        aria-label="Results"
        className="min-h-24 flex-1 overflow-y-auto p-2 empty:hidden"
      >
        <Groups groups={groups} listId={listId} current={current} onHover={setChosen} onOpen={open} />
      </div>
      <footer className="flex items-center gap-4 border-t bg-surface px-4 py-2 text-faint text-xs">
        <span className="flex items-center gap-1">
          <Kbd>↑</Kbd>
          <Kbd>↓</Kbd> to choose
        </span>
        <span className="flex items-center gap-1">
          <Kbd>↵</Kbd> to open
        </span>
        <span className="ml-auto flex items-center gap-1">
          <Kbd>{shortcutLabel(tab === 'tasks' ? 'K' : 'J')}</Kbd> {tab === 'tasks' ? 'everything' : 'tasks'}
        </span>
      </footer>
    </>
  );
}

function Groups({
  groups,
  listId,
  current,
  onHover,
  onOpen,
}: {
  groups: PaletteGroup[];
  listId: string;
  current: number;
  onHover: (index: number) => void;
  onOpen: (entry: PaletteEntry) => void;
}) {
  // Counts rows across all groups and starts over at each render. Groups of 3 and 2 entries get 0
  // to 2 and 3 to 4, the same positions as in the flat `entries`.
  let index = -1;
  // The title serves as the React key, so no two groups in one list may share it.
  return groups.map((group) => (
    // biome-ignore lint/a11y/useSemanticElements: a group of options, not of fields
    <div key={group.title} role="group" aria-label={group.title} className="mb-1.5">
      <p aria-hidden="true" className="px-2 pt-1.5 pb-1 text-faint text-xs">
        {group.title}
      </p>
      {group.entries.map((entry) => {
        index++;
        // A copy per row is needed: the hover handler runs after the render, when `index` already
        // stands at the last row.
        const at = index;
        return (
          <Row
            key={entry.id}
            id={`${listId}-${at}`}
            entry={entry}
            chosen={at === current}
            onHover={() => onHover(at)}
            onOpen={() => onOpen(entry)}
          />
        );
      })}
    </div>
  ));
}

/**
 * An option that doesn't take part in Tab order. Hovering makes it the current one through the
 * same state as the arrow keys, so there is one highlight for both.
 */
function Row({
  id,
  entry,
  chosen,
  onHover,
  onOpen,
}: {
  id: string;
  entry: PaletteEntry;
  chosen: boolean;
  onHover: () => void;
  onOpen: () => void;
}) {
  const row = useRef<HTMLDivElement>(null);
  // Brings a row picked by arrow key into view. With `nearest` a row that is already visible
  // doesn't move, so hovering doesn't make the list jump.
  useEffect(() => {
    if (chosen) row.current?.scrollIntoView({ block: 'nearest' });
  }, [chosen]);
  // Only some entries carry work. Live work replaces the icon with a status dot, and any work
  // shows its age at the right.
  const { work } = entry;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the search field holds the keyboard for the list
    <div
      ref={row}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={chosen}
      onMouseMove={chosen ? undefined : onHover}
      onClick={onOpen}
      className={cn('flex h-8.5 scroll-my-9 items-center gap-2.5 rounded-md px-2', chosen && 'bg-accent')}
    >
      <span className="grid size-5 shrink-0 place-items-center text-muted-foreground">
        {work?.live ? (
          <StatusDot status={work.waiting ? 'waiting' : 'working'} />
        ) : (
          <PaletteIcon name={entry.icon} appType={entry.appType} />
        )}
      </span>
      <span className="shrink-0 truncate font-medium max-w-[60%]">{entry.title}</span>
      {entry.hint ? <span className="min-w-0 flex-1 truncate text-faint">{entry.hint}</span> : null}
      <span className="ml-auto flex shrink-0 items-center gap-2 text-faint text-xs">
        {entry.status}
        {work ? <span className="tabular-nums">{paletteAge(work.at)}</span> : null}
        {entry.shortcut ? <Kbd>{shortcutLabel(entry.shortcut)}</Kbd> : null}
      </span>
    </div>
  );
}
