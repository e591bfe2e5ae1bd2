/*
 * Shows what can be called in two groups, the requests kept by the team and the operations of the
 * service. The choice is not held here: a click goes up through onChoose and comes back as chosen,
 * which marks the row. The search text is the one piece of state, and it narrows the operations
 * while the kept requests stay as they are. Both groups draw their entries with the same row.
 */
import { type ReactNode, useState } from 'react';
import type { ApiOperation, SavedRequest } from '@/common/apps/api-calls';
import { searchText } from '@/common/text/search-text.pure';
import { cn, SearchField } from '@/src/components/kit';

/** By id: one call that the team keeps, or one operation of the service. */
export type Chosen = { saved: string; operation?: undefined } | { operation: string; saved?: undefined };

/** From so many on, one looks for a word and not down a list. */
const MANY = 10;

/** What can be sent. */
export function CallList({
  operations,
  requests,
  chosen,
  note,
  onChoose,
}: {
  operations: readonly ApiOperation[];
  requests: readonly SavedRequest[];
  /**
   * Null marks no row. Otherwise it carries one id, so a request and an operation are never marked
   * together.
   */
  chosen: Chosen | null;
  /** Why there are no operations. */
  note: string | null | undefined;
  onChoose: (chosen: Chosen) => void;
}) {
  // The field for it appears from 11 operations on. That goes by the full number and not by what
  // was found, so the field doesn't vanish while one types.
  const [search, setSearch] = useState('');
  // Spaces around the words don't count. Empty text is part of every text, so an empty search
  // finds all operations.
  const words = searchText(search.trim());
  // Method, path and summary are joined into one text, so a search may run from the method into
  // the path. The words have to stand there in the order typed, as they are looked for as one
  // piece.
  const found = operations.filter(({ method, path, summary }) =>
    searchText(`${method} ${path} ${summary}`).includes(words),
  );
  return (
    <nav
      aria-label="Calls"
      className="max-h-56 space-y-3 overflow-y-auto rounded-lg border bg-surface p-1.5 @xl:sticky @xl:top-0 @xl:max-h-[70vh]"
    >
      {requests.length > 0 ? (
        <Group title="Kept by your team">
          {requests.map(({ id, name, method, path }) => (
            <Row
              key={id}
              method={method}
              path={path}
              name={name === `${method} ${path}` ? null : name}
              selected={chosen?.saved === id}
              onSelect={() => onChoose({ saved: id })}
            />
          ))}
        </Group>
      ) : null}
      <Group title="All it can be asked for">
        {operations.length > MANY ? (
          <SearchField
            label="Find an operation"
            placeholder="Find…"
            value={search}
            onChange={setSearch}
            className="mb-1 h-7"
          />
        ) : null}
        {found.map(({ id, method, path, summary }) => (
          <Row
            key={`${id} ${method} ${path}`}
            method={method}
            path={path}
            name={summary === `${method} ${path}` ? null : summary}
            selected={chosen?.operation === id}
            onSelect={() => onChoose({ operation: id })}
          />
        ))}
        {found.length === 0 ? (
          <p className="px-2 py-1 text-faint text-xs">{words ? 'Nothing has these words.' : note}</p>
        ) : null}
      </Group>
    </nav>
  );
}

/**
 * The title serves twice, as the visible heading and as the section's name for screen readers.
 */
const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h4 className="px-2 pt-1 pb-1 text-faint text-xs">{title}</h4>
    {children}
  </section>
);

/**
 * The whole row is one button. Its tooltip repeats method and path because a long path is cut off
 * in the narrow list.
 */
function Row({
  method,
  path,
  name,
  selected,
  onSelect,
}: {
  method: string;
  path: string;
  /**
   * Null when the name would merely repeat method and path; the row then has a single line.
   */
  name: string | null;
  /**
   * Sets both the background and aria-current, so the mark is not left to colour alone.
   */
  selected: boolean;
  onSelect: () => void;
}) {
  return (
    <button
      type="button"
      aria-current={selected}
      title={`${method} ${path}`}
      onClick={onSelect}
      className={cn(
        'bm-focus block w-full rounded-md px-2 py-1.5 text-left hover:bg-accent',
        selected && 'bg-accent',
      )}
    >
      {name ? <span className="block truncate text-sm">{name}</span> : null}
      <span className="flex min-w-0 items-baseline gap-1.5 font-mono text-2xs">
        <span className="shrink-0 font-medium text-link">{method}</span>
        <span className="truncate text-muted-foreground">{path}</span>
      </span>
    </button>
  );
}
