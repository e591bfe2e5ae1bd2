'use client';

import { Check, ChevronDown, LayoutGrid, List, ListFilter } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { ARTIFACT_FILTERS, type TaskArtifactFilter } from '@/src/components/files/artifact-days.pure';
import { artifactGlyph } from '@/src/components/files/artifact-glyph';
import { ArtifactItem } from '@/src/components/files/artifact-item';
import { ArtifactPreviewGrid } from '@/src/components/files/artifact-preview-grid';
import {
  Button,
  cn,
  FoldArrow,
  Menu,
  MenuContent,
  MenuItem,
  MenuTrigger,
  SearchField,
  SegmentedChoice,
} from '@/src/components/kit';
import { deliverableSize, groupDate, type LibraryFile, narrowGroups } from './deliverables.pure';
import type { LibraryDeliverables } from './use-deliverable-groups';

/**
 * The label on the menu button is looked up in this list too, so every value that `category` can
 * take needs an entry here.
 */
const CATEGORIES: { id: TaskArtifactFilter; label: string }[] = [
  { id: 'all', label: 'All files' },
  ...ARTIFACT_FILTERS.map(({ id, label }) => ({ id, label: id === 'preview' ? 'Web pages' : label })),
];
/**
 * How many files of a task the grid shows at first: of five, three are shown and the button says
 * "2 more files".
 */
const HELD_BACK_FROM = 3;

/** The files that tasks made, by task: to leaf through, and to find one again. */
export function DeliverablesSection({ groups, loading, failed, partial, readEarlier }: LibraryDeliverables) {
  const [category, setCategory] = useState<TaskArtifactFilter>('all');
  const [query, setQuery] = useState('');
  const [view, setView] = useState<'grid' | 'list'>('grid');
  // Ids of the tasks whose files are all shown. Each addition makes a new Set, because React skips
  // the render when state is set to the same object. No id is taken out again, so a task stays
  // unfolded for as long as the section is mounted.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  // The `!` holds because `category` starts as "all" and is set from entries of `CATEGORIES`
  // alone.
  const { label } = CATEGORIES.find(({ id }) => id === category)!;
  // Spaces alone don't count as a search, in step with `narrowGroups`, which trims the query as
  // well.
  const narrowed = category !== 'all' || query.trim() !== '';
  // Groups without a passing file are dropped here, so `found.length` counts tasks that have a
  // match, not files.
  const found = narrowGroups(groups, category, query);
  // `sentenceFor` is hoisted and can be called above its body, but it reads `found` and `label`,
  // so this call must stay below both of them.
  const sentence = sentenceFor();
  /** How many there were when somebody asked for earlier ones; the files they search for may lie far back. */
  const [askedAt, setAskedAt] = useState<number | null>(null);
  // A search may take several reads, and `loading` is false for a moment between two of them.
  // `askedAt` keeps the button disabled over that gap, so that no second search starts inside the
  // first.
  const busy = loading || askedAt !== null;
  // Carries on what `lookBack` began: whenever a read has ended, it either stops or asks for the
  // next one. A read without a match leaves `found.length` as it was, and it is then the change of
  // `loading` that runs this again. Asked at 0 matches, it reads on through tasks that have none
  // and stops when the count is 1.
  useEffect(() => {
    if (askedAt === null || loading) return;
    // Stops when nothing earlier is left, when a read failed or came back in part, or when another
    // task matches. Without the two checks for trouble, a read that keeps failing would be
    // repeated without end.
    if (!readEarlier || failed || partial || found.length > askedAt) setAskedAt(null);
    else readEarlier();
  }, [askedAt, loading, failed, partial, found.length, readEarlier]);

  // Notes the count before the read starts, since the effect compares with it. With no filter and
  // no search, the first read that adds a task with files is enough to end it.
  const lookBack = () => {
    setAskedAt(found.length);
    readEarlier?.();
  };

  // Gives the line that stands in place of the list, or null when there are files to show. Having
  // no groups at all is dealt with first, as a filter can't be to blame for that. With groups on
  // the page a failure isn't told here but in the alert below the list, so it is said in one place
  // at a time.
  function sentenceFor(): string | null {
    if (groups.length === 0) {
      if (loading) return 'Loading…';
      if (failed) return "Couldn't load deliverables.";
      // Files of earlier tasks may still be found.
      return readEarlier ? 'The latest tasks made no files.' : 'Nothing produced yet.';
    }
    if (found.length > 0) return null;
    return category === 'all' ? 'No files match your search.' : `No files match "${label}".`;
  }

  return (
    <section aria-label="Deliverables">
      <header className="mb-4 flex flex-wrap items-center gap-2">
        <h2 className="flex-1 font-medium text-base">Deliverables</h2>
        <Menu>
          <MenuTrigger asChild>
            <Button
              size="sm"
              variant="outline"
              className={cn(category !== 'all' && 'border-transparent bg-primary-soft text-link')}
            >
              <ListFilter aria-hidden="true" />
              {label}
            </Button>
          </MenuTrigger>
          <MenuContent align="end">
            {CATEGORIES.map((entry) => (
              <MenuItem key={entry.id} onSelect={() => setCategory(entry.id)}>
                <Check aria-hidden="true" className={cn(entry.id !== category && 'invisible')} />
                {entry.label}
              </MenuItem>
            ))}
          </MenuContent>
        </Menu>
        <SearchField
          label="Search files"
          placeholder="Search files"
          className="w-56"
          value={query}
          onChange={setQuery}
        />
        <SegmentedChoice
          label="View"
          value={view}
          onChange={setView}
          options={[
            { value: 'grid', label: <ViewIcon title="Grid" icon={<LayoutGrid />} /> },
            { value: 'list', label: <ViewIcon title="List" icon={<List />} /> },
          ]}
        />
      </header>
      {sentence ? (
        <p role="status" className="text-muted-foreground">
          {sentence}
        </p>
      ) : null}
      <div className="space-y-7">
        {found.map(({ taskId, title, createdAt, artifacts }) => {
          // Files are held back only in the grid, and only while nothing is filtered: a match
          // hidden behind a button would look as if it hadn't been found.
          const whole = view === 'list' || narrowed || expanded.has(taskId);
          const shown = whole ? artifacts : artifacts.slice(0, HELD_BACK_FROM);
          // Is 0 when `whole` is set or the task has three files or fewer, and then there is no
          // button.
          const held = artifacts.length - shown.length;
          return (
            <section key={taskId} aria-label={title}>
              <h3 className="mb-2 flex items-baseline gap-3">
                <span className="truncate font-medium">{title}</span>
                <span className="shrink-0 text-faint text-xs">{groupDate(createdAt)}</span>
              </h3>
              {view === 'grid' ? (
                <ArtifactPreviewGrid artifacts={shown} />
              ) : (
                <DeliverableList artifacts={shown} />
              )}
              {held > 0 ? (
                <Button
                  size="sm"
                  variant="ghost"
                  className="mt-2"
                  onClick={() => setExpanded(new Set([...expanded, taskId]))}
                >
                  {held === 1 ? '1 more file' : `${held} more files`}
                  <ChevronDown aria-hidden="true" />
                </Button>
              ) : null}
            </section>
          );
        })}
      </div>
      {groups.length > 0 && (failed || partial) ? (
        <p role="alert" className="mt-4 text-danger">
          {failed ? "Couldn't load deliverables." : 'Some deliverables couldn’t be read.'}
        </p>
      ) : null}
      {readEarlier ? (
        <Button size="sm" variant="outline" className="mt-6" disabled={busy} onClick={lookBack}>
          {busy ? 'Loading…' : failed || partial ? 'Try again' : 'Look through earlier tasks'}
        </Button>
      ) : null}
    </section>
  );
}

/**
 * The icon carries no text, so `aria-label` is what names the choice. The tests find the "List"
 * radio by this name.
 */
const ViewIcon = ({ title, icon }: { title: string; icon: ReactNode }) => (
  <span role="img" aria-label={title} title={title}>
    {icon}
  </span>
);

/** A line for each file; one at a time shows what is in it. */
function DeliverableList({ artifacts }: { artifacts: readonly LibraryFile[] }) {
  // Holds a single id, so opening a file closes the one that was open. Each task has a list of its
  // own, so files of two tasks can be open side by side.
  const [open, setOpen] = useState<string | null>(null);
  return (
    <ul className="divide-y rounded-lg border bg-raised">
      {artifacts.map((file) => {
        const isOpen = open === file.id;
        return (
          <li key={file.id}>
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => setOpen(isOpen ? null : file.id)}
              className="bm-focus flex w-full items-center gap-3 rounded-lg px-3.5 py-2 text-left hover:bg-accent"
            >
              {artifactGlyph(file)}
              <span className="min-w-0 flex-1 truncate">{file.name}</span>
              <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
                {deliverableSize(file.file_size)}
              </span>
              <FoldArrow open={isOpen} className="size-4 shrink-0 text-faint" />
            </button>
            {isOpen ? (
              <div className="max-w-sm px-3.5 pt-1 pb-3.5">
                <ArtifactItem artifact={file} viewMode="grid" />
              </div>
            ) : null}
          </li>
        );
      })}
    </ul>
  );
}
