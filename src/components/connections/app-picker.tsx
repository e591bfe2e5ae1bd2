'use client';

import { Check } from 'lucide-react';
import { useState } from 'react';
import { connectionName } from '@/common/connections/toolkits.pure';
import { to } from '@/common/daemon/routes';
import { FoundActions, Toolkit } from '@/common/records/connection';
import { listOf } from '@/common/records/schema';
import { searchText } from '@/common/text/search-text.pure';
import { cn, ErrorNote, SearchField, Skeleton, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { ToolkitIcon } from './connection-mark';

/**
 * One shared empty array, so the list keeps its identity from render to render while nothing has
 * been read.
 */
const NONE: Toolkit[] = [];

/** What can be connected, by its lower-case slug. */
export function useToolkits(projectId: string) {
  const { data, ...read } = useQuarnFetch(to('/projects/:projectId/integrations/apps', { projectId }), {
    reads: listOf(Toolkit),
  });
  const toolkits = data ?? NONE;
  const find = (slug: string): Toolkit & { name: string } => {
    // Compares without regard to case, since a slug may come from a connection and be written
    // differently from the one in the list.
    const known = toolkits.find((one) => one.slug.toLowerCase() === slug.toLowerCase());
    // Never fails: a slug that isn't in the list, or not yet while it loads, still gives an object
    // with a name derived from the slug. `||` rather than `??` makes an empty name fall back too.
    // A known toolkit keeps the slug as the list spells it.
    return { ...(known ?? { slug }), name: known?.name || connectionName(slug) };
  };
  return { ...read, toolkits, find };
}

/** The apps one can connect, to look through or search. */
export function AppPicker({
  projectId,
  connected,
  busy,
  onPick,
}: {
  projectId: string;
  /** Slugs of those that are. Another account can still be added. */
  connected: readonly string[];
  /** The one that is being connected. */
  busy: string | null;
  onPick: (toolkit: Toolkit & { name: string }) => void;
}) {
  // Everything below works on this one list. The search first matches names and slugs, and only
  // when none fits does it ask the server which apps have a fitting action.
  const { toolkits, find, loading, error, reload } = useToolkits(projectId);
  const [search, setSearch] = useState('');
  // Empty when nothing or only blanks were typed. Every text includes the empty string, so the
  // filter then lets all apps through.
  const wanted = searchText(search.trim());
  const isCalled = ({ slug, name }: Toolkit) => searchText(`${name} ${slug}`).includes(wanted);
  // Goes through `find` before filtering, so that an app without a name of its own can be found by
  // the name it is shown under.
  const named = toolkits.map(({ slug }) => find(slug)).filter(isCalled);
  // Whoever looks for “email” means an app that sends some, whatever it is called.
  const isUncalled = wanted !== '' && toolkits.length > 0 && named.length === 0;
  // Hooks must run in every render, so the condition sits in the argument: while a name matches,
  // `false` is passed in place of a path.
  const actions = useQuarnFetch(isUncalled && to('/projects/:projectId/integrations/search', { projectId }), {
    reads: FoundActions,
    query: { q: search.trim() },
  });
  // Slugs of the apps that own a found action. Before there is an answer the set is empty, so no
  // app is shown and the closing message also waits for `actions.loading`.
  const able = new Set(actions.data?.tools.map(({ toolkit }) => toolkit?.toLowerCase()));
  // Both branches end in `map`, which makes a new array, so `sort` doesn't reorder the list that
  // was read.
  const shown = (isUncalled ? toolkits.filter(({ slug }) => able.has(slug.toLowerCase())) : named)
    .map(({ slug }) => find(slug))
    .sort((a, b) => a.name.localeCompare(b.name));

  // Takes the place of the picker only when there is nothing to show; with apps already read, a
  // failed reload leaves them usable. It stands after the hooks, whose order must not change
  // between renders.
  if (error && toolkits.length === 0)
    return <ErrorNote reason={error.message || 'The apps couldn’t be read.'} onRetry={reload} />;
  return (
    <div>
      <SearchField
        lens
        label="Search apps"
        placeholder="Search apps…"
        value={search}
        onChange={setSearch}
        onKeyDown={(event) => {
          // Enter picks the topmost match, but not for an empty search, where that would connect
          // whatever comes first in the alphabet, nor while another app is being connected.
          const first = wanted && busy === null ? shown[0] : undefined;
          if (event.key !== 'Enter' || !first) return;
          // Keeps Enter from also submitting a form that may surround the field.
          event.preventDefault();
          onPick(first);
        }}
        className="max-w-sm"
      />
      <ul className="mt-3 grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-2">
        {loading
          ? ['a', 'b', 'c', 'd', 'e', 'f'].map((key) => <Skeleton key={key} className="h-12" />)
          : null}
        {shown.map((toolkit) => (
          <li key={toolkit.slug}>
            <button
              type="button"
              disabled={busy !== null}
              onClick={() => onPick(toolkit)}
              className={cn(
                'bm-focus flex h-12 w-full items-center gap-2.5 rounded-lg border bg-surface px-2.5 text-left text-sm',
                'transition-colors hover:border-input hover:bg-raised disabled:opacity-60',
              )}
            >
              <ToolkitIcon toolkit={toolkit} className="size-7 rounded-md p-1.5" />
              <span className="min-w-0 flex-1 truncate">{toolkit.name}</span>
              {busy === toolkit.slug ? (
                <Spinner />
              ) : connected.includes(toolkit.slug.toLowerCase()) ? (
                <Check aria-label="Connected" className="size-4 shrink-0 text-success" />
              ) : null}
            </button>
          </li>
        ))}
      </ul>
      {!loading && !actions.loading && shown.length === 0 ? (
        <p role="status" className="text-muted-foreground text-sm">
          {wanted ? `No app is called “${search.trim()}”.` : 'No apps can be connected here yet.'}
        </p>
      ) : null}
    </div>
  );
}
