'use client';

import { Cloud, Lock, Plus, Search, Tag, Trash2, TriangleAlert, X } from 'lucide-react';
import { type CSSProperties, type ReactNode, useState } from 'react';
import { titleCase } from '@/common/text/title-case.pure';
import {
  Button,
  Chip,
  cn,
  EmptyState,
  FoldArrow,
  IconButton,
  labelChipStyle,
  PageHeading,
  SearchField,
  Skeleton,
} from '@/src/components/kit';
import { PAGE_SIZE, type RecordQuery } from './record-paging.pure';
import type { useRecordList } from './use-record-list';
import type { RecordTag } from './use-record-tags';

/** The pieces that all lists of a project's records are made of. */

export function RecordListHeader({
  title,
  views,
  description,
  count,
  action,
  search,
  filters,
}: {
  title: string;
  /** The lists of the page, to choose one; beside something else there is but this one. */
  views?: ReactNode;
  description: string;
  /** Beside the search. */
  count: string;
  action: { label: string; onPress: () => void; disabled?: boolean };
  search: { text: string; onChange: (text: string) => void; placeholder: string };
  filters?: ReactNode;
}) {
  // The count span stays in the page even when it is empty, so that its status role can announce a
  // count that comes later. It gets its margin and the title for screen readers only along with a
  // text, and countLabel gives an empty one before the first page.
  return (
    <div className="space-y-4">
      <PageHeading
        title={title}
        beside={views}
        description={description}
        className={views ? undefined : 'pt-0'}
      >
        <Button size="sm" onClick={action.onPress} disabled={action.disabled}>
          <Plus aria-hidden="true" />
          {action.label}
        </Button>
      </PageHeading>
      <div className="flex items-center">
        <SearchField
          lens
          label={search.placeholder}
          placeholder={search.placeholder}
          value={search.text}
          onChange={search.onChange}
          className="flex-1"
        />
        <span role="status" className="not-empty:ml-3 text-faint text-xs tabular-nums">
          {count ? <span className="sr-only">{title}: </span> : null}
          {count}
        </span>
      </div>
      {filters ? <div className="flex flex-wrap items-center gap-2">{filters}</div> : null}
    </div>
  );
}

/** The records read so far, and the way to the next ones. */
export function RecordRows({
  list: { paging, busy, more },
  meta,
  children,
}: {
  /**
   * The hook's more() asks for the page that begins at paging.rows.length. The children should
   * therefore be those same rows, or the numbers below will not fit what is on screen. As busy
   * also covers a refresh, the button can show loading without having been pressed.
   */
  list: Pick<ReturnType<typeof useRecordList>, 'paging' | 'busy' | 'more'>;
  /** What stands to the right of each name. */
  meta: string;
  children: ReactNode;
}) {
  // With 120 records and 50 rows this gives 70, and the button offers 50. After that page 20 are
  // left and it offers 20. At 0 the whole line goes away.
  const left = Math.max(0, paging.total - paging.rows.length);
  return (
    <div>
      <p className="flex justify-between border-b px-2 pb-1.5 text-faint text-xs">
        <span>Name</span>
        <span>{meta}</span>
      </p>
      <ul className="py-1">{children}</ul>
      {left > 0 ? (
        <p className="flex items-center gap-3 px-2 pt-3 text-faint text-xs">
          <Button variant="outline" size="xs" onClick={more} loading={busy}>
            Load {Math.min(left, PAGE_SIZE)} more
          </Button>
          {left} left
        </p>
      ) : null}
    </div>
  );
}

/**
 * The name's button covers the whole row through its after: layer, which is placed against the li
 * because that is the nearest positioned element. Giving the button a position of its own would
 * shrink the clickable area to the name. Badges and the delete button are relative and come later,
 * so they lie above that layer and get their own clicks.
 */
export function RecordRow({
  icon,
  title,
  preview,
  badges,
  when,
  onOpen,
  onDelete,
  deleteLabel = 'Delete',
  busy = false,
}: {
  icon: ReactNode;
  title: string;
  preview?: string;
  badges?: ReactNode;
  when: string;
  onOpen: () => void;
  /**
   * Without it the row has no delete button. With it the button shows on hover or keyboard focus,
   * and stays visible while busy so that the progress can be seen when the pointer has left.
   */
  onDelete?: () => void;
  deleteLabel?: string;
  /** It is being deleted. */
  busy?: boolean;
}) {
  return (
    <li className="group relative flex items-start gap-3 rounded-md px-2 py-2.5 hover:bg-accent">
      <span aria-hidden="true" className="pt-0.5 text-faint [&_svg]:size-4">
        {icon}
      </span>
      <div className="min-w-0 flex-1">
        <button
          type="button"
          onClick={onOpen}
          className="block max-w-full truncate font-medium outline-none after:absolute after:inset-0 after:rounded-md focus-visible:after:ring-2 focus-visible:after:ring-ring"
        >
          {title}
        </button>
        {preview ? <p className="truncate text-muted-foreground">{preview}</p> : null}
        {badges ? <div className="mt-1.5 flex flex-wrap gap-1.5">{badges}</div> : null}
      </div>
      {onDelete ? (
        <IconButton
          size="xs"
          label={deleteLabel}
          onClick={onDelete}
          className={cn(
            '-my-0.5 relative opacity-0 focus-visible:opacity-100 group-hover:opacity-100',
            busy && 'opacity-100',
          )}
          loading={busy}
        >
          <Trash2 aria-hidden="true" />
        </IconButton>
      ) : null}
      <span className="shrink-0 text-faint text-xs leading-5 tabular-nums">{when}</span>
    </li>
  );
}

/** A fact of a record that the list can be narrowed to. */
export function RecordBadge({
  icon,
  title,
  style,
  onClick,
  children,
}: {
  icon?: ReactNode;
  title: string;
  style?: CSSProperties;
  onClick: () => void;
  children: ReactNode;
}) {
  // Being relative lifts the badge above the click layer of RecordRow. Without that, a click here
  // would open the record instead of narrowing the list.
  return (
    <button type="button" title={title} onClick={onClick} className="bm-focus relative max-w-40 rounded-sm">
      <Chip icon={icon} style={style} className="hover:border-input">
        {children}
      </Chip>
    </button>
  );
}

/**
 * Of five labels the first three are shown, in the order the record gives them, and nothing hints
 * at the other two.
 */
const MOST_LABELS = 3;
const MOST_REFS = 2;

/** The first tags of a record, and the cloud resources it is about. */
export function RecordTagBadges({
  of,
  labels,
  infraRefs,
  colorForTag,
  onNarrow,
}: {
  /** What the list holds: "documents". */
  of: string;
  /**
   * Each label is also its React key, so one record should not name the same label twice. The same
   * goes for infraRefs.
   */
  labels: readonly string[];
  infraRefs: readonly string[];
  colorForTag: (name: string) => string;
  /**
   * It gets just the one field that was clicked, such as { label }. Whoever handles it has to
   * merge that into the current query if other filters are to stay.
   */
  onNarrow: (to: Pick<RecordQuery, 'label' | 'infra'>) => void;
}) {
  return (
    <>
      {labels.slice(0, MOST_LABELS).map((label) => (
        <RecordBadge
          key={label}
          icon={<Tag />}
          title={`Only ${of} labelled ${label}`}
          style={labelChipStyle(colorForTag(label))}
          onClick={() => onNarrow({ label })}
        >
          {label}
        </RecordBadge>
      ))}
      {infraRefs.slice(0, MOST_REFS).map((infra) => (
        <RecordBadge
          key={infra}
          icon={<Cloud />}
          title={`Only ${of} about ${infra}`}
          onClick={() => onNarrow({ infra })}
        >
          {infra}
        </RecordBadge>
      ))}
    </>
  );
}

/** Why a list shows no record. */
export function NoRecords({
  list: { paging, loading, awaitingApproval, error, restart },
  filtered,
  search,
  what,
  icon,
  children,
}: {
  list: Pick<
    ReturnType<typeof useRecordList>,
    'paging' | 'loading' | 'awaitingApproval' | 'error' | 'restart'
  >;
  filtered: boolean;
  /** What was typed to find some. */
  search: string;
  /** "decisions" */
  what: string;
  /** With `children` for a project that has none yet. */
  icon: ReactNode;
  children: ReactNode;
}) {
  // Having no error counts as still loading, which covers the moment before a request has begun. A
  // retry after a failure shows the placeholders again, since loading outweighs the old error. The
  // two cases below are thus reached only with an error and no request running.
  if (!paging.loaded && (loading || !error)) {
    return (
      <div role="status" className="space-y-2">
        <span className="sr-only">Loading {what}…</span>
        {[1, 2, 3].map((line) => (
          <Skeleton key={line} className="h-12" />
        ))}
      </div>
    );
  }
  // This has to come before the general failure, which would otherwise take the case and offer a
  // retry.
  if (!paging.loaded && awaitingApproval) {
    return (
      <EmptyState icon={<Lock />} title="Waiting for approval">
        This project has not been approved for reading yet.
      </EmptyState>
    );
  }
  // An error with an empty message also falls back to the general sentence, because || is used and
  // not ??.
  if (!paging.loaded) {
    return (
      <EmptyState
        icon={<TriangleAlert className="text-danger" />}
        title={`Couldn’t load the ${what}`}
        action={
          <Button size="sm" variant="outline" onClick={restart}>
            Retry
          </Button>
        }
      >
        {error?.message || 'The request failed.'}
      </EmptyState>
    );
  }
  // From here on a page has arrived, so the list really is empty. The search hint cuts the last
  // letter off `what` to get the singular, "decisions" to "decision", so it must be a plural that
  // ends in a plain s. A search of blanks counts as none and gets the hint about filters.
  return filtered ? (
    <EmptyState icon={<Search />} title="Nothing matches">
      {search.trim()
        ? `${titleCase(what.slice(0, -1))} titles are searched. Try a shorter phrase, or clear the search.`
        : `Clear the filters to see all ${what}.`}
    </EmptyState>
  ) : (
    <EmptyState icon={icon} title="Nothing recorded yet">
      {children}
    </EmptyState>
  );
}

const MOST_TAGS = 8;
/**
 * The look of a picked button hangs on aria-pressed, so what is seen and what is announced change
 * together.
 */
const FILTER =
  'bm-focus inline-flex h-6 items-center gap-1.5 rounded-sm border px-2 text-xs text-muted-foreground hover:border-input aria-pressed:border-primary/60 aria-pressed:bg-primary-soft aria-pressed:text-foreground';

export function RecordTagFilter({
  tags,
  value,
  onPick,
}: {
  /**
   * Names must differ in more than case, because the lower-case name is the key.
   * useProjectRecordTags sees to that.
   */
  tags: readonly RecordTag[];
  value: string | undefined;
  /**
   * Pressing the picked tag again gives undefined, just as "All" does.
   */
  onPick: (tag: string | undefined) => void;
}) {
  const [open, setOpen] = useState(false);
  // Case is ignored, so a value of "TAG 9" picks "tag 9". Without a value nothing matches and
  // "All" is pressed.
  const isPicked = ({ name }: RecordTag) => name.toLowerCase() === value?.toLowerCase();
  // The picked tag goes to the front so that the cut to MOST_TAGS can't hide it. The sort is
  // stable, which keeps the others in their order, and toSorted leaves the caller's array alone.
  const ordered = tags.toSorted((a, b) => Number(isPicked(b)) - Number(isPicked(a)));
  // Eleven tags give 3 and the button "+3 more". With eight or fewer it is zero or negative, and
  // there is no button.
  const hidden = tags.length - MOST_TAGS;
  return (
    <>
      <span className="flex items-center gap-1.5 pr-1 text-faint text-xs">
        <Tag aria-hidden="true" className="size-3.5" /> Tags
        <span className="tabular-nums">{tags.length}</span>
      </span>
      <button type="button" aria-pressed={!value} onClick={() => onPick(undefined)} className={FILTER}>
        All
      </button>
      {(open ? ordered : ordered.slice(0, MOST_TAGS)).map((tag) => (
        <button
          key={tag.name.toLowerCase()}
          type="button"
          aria-pressed={isPicked(tag)}
          onClick={() => onPick(isPicked(tag) ? undefined : tag.name)}
          className={FILTER}
          style={isPicked(tag) ? labelChipStyle(tag.color) : undefined}
        >
          <span aria-hidden="true" className="size-2 rounded-full" style={{ background: tag.color }} />
          {tag.name}
        </button>
      ))}
      {hidden > 0 ? (
        <Button variant="ghost" size="xs" onClick={() => setOpen(!open)}>
          {open ? 'Show less' : `+${hidden} more`}
          <FoldArrow open={open} />
        </Button>
      ) : null}
    </>
  );
}

/** The tags that a list can be narrowed to, and what else it is narrowed to already. */
export function RecordFilters({
  tags,
  query,
  setQuery,
  appName,
}: {
  tags: readonly RecordTag[];
  query: RecordQuery;
  /**
   * It replaces the whole query, so every call here spreads the current one first to keep the
   * other filters.
   */
  setQuery: (query: RecordQuery) => void;
  /** For records that may be about one app. */
  appName?: (id: string) => string;
}) {
  // The label is not among these because the tag filter shows it. An app's badge needs both an id
  // in the query and appName to put it into words.
  const set = [
    { field: 'webAppId', text: query.webAppId && appName?.(query.webAppId) },
    { field: 'infra', text: query.infra },
  ] as const;
  // Removing a badge sets its field to undefined. queryKey reads that like a blank, so the list
  // goes back to the key it has without this filter.
  return (
    <>
      {tags.length > 0 ? (
        <RecordTagFilter tags={tags} value={query.label} onPick={(label) => setQuery({ ...query, label })} />
      ) : null}
      {set.map(({ field, text }) =>
        text ? (
          <RecordBadge
            key={field}
            icon={<X />}
            title="Remove this filter"
            onClick={() => setQuery({ ...query, [field]: undefined })}
          >
            {text}
          </RecordBadge>
        ) : null,
      )}
    </>
  );
}
