'use client';

import { Fragment, useState } from 'react';
import { Input, Spinner, StatusPill } from '@/src/components/kit';
import { filterMentions, type MentionItem } from './mention/mention-filter.pure';
import { mentionPicture } from './mention/mention-look';
import { useMentionSources } from './mention/mention-sources';

/** Whether this system lets programs ask browsers for their tabs. */
const hasTabs = /^(Mac|Win)/.test(globalThis.navigator?.platform ?? 'Mac');

/**
 * The keys are more than names for texts: the picker uses them to look up `sources` and to search
 * `loading` and `unread`, so they must match the names that `useMentionSources` uses. A null
 * `hint` leaves its line out.
 */
const WORDS = {
  apps: {
    search: 'Search apps & tools...',
    none: 'No apps or tools found',
    unread: 'The apps and tools of this computer couldn’t be read.',
    hint: null,
  },
  browserTabs: {
    search: 'Search tabs...',
    none: 'No browser tabs found',
    unread: hasTabs
      ? 'The tabs of your browsers couldn’t be read.'
      : 'On this system, browsers tell nobody which tabs are open. Paste the page’s address into your message instead.',
    hint: null,
  },
  skills: {
    search: 'Search skills...',
    none: 'No skills found',
    unread: 'The skills couldn’t be read.',
    hint: 'AI agent can access skills on their own, but adding skills as context saves time and tokens.',
  },
};
export type ContextSource = keyof typeof WORDS;

/**
 * What a pick hands on. Its `id`, description and browser serve the list alone and stay behind.
 */
type PickedItem = Pick<MentionItem, 'type' | 'label' | 'value' | 'url' | 'icon'>;

/** One thing of this computer or project, out of what is there now. */
export function ContextPicker({
  source,
  projectId,
  onPick,
}: {
  source: ContextSource;
  projectId?: string;
  onPick: (item: PickedItem) => void;
}) {
  const { sources, loading, unread } = useMentionSources(projectId, true);
  const [query, setQuery] = useState('');
  // `words` keeps the two texts for an empty list, `none` and `unread`; which of them applies is
  // settled below.
  const { search, hint, ...words } = WORDS[source];
  // Only the filter gets the trimmed text, while the field keeps what was typed. Blanks alone
  // therefore filter like an empty search.
  const found = filterMentions(sources[source], query.trim());
  // Each browser once, in the order of its first match: tabs from A, B and A give two groups, A
  // and B. Items without a browser share the one group `undefined`, which gets no heading.
  const browsers = [...new Set(found.map(({ browser }) => browser))];
  // Only skills are tied to a project here. This matters just when nothing was found and nothing
  // is loading any more.
  const isHomeless = source === 'skills' && !projectId;
  // A failed read is blamed only if the source holds nothing at all. If it has items and the
  // search merely matches none of them, the answer is that none were found.
  const none = unread.includes(source) && sources[source].length === 0 ? words.unread : words.none;
  return (
    <>
      <div className="space-y-1.5 border-b p-2">
        <Input
          autoFocus
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          aria-label={search}
          placeholder={search}
        />
        {hint ? <p className="px-1 text-faint text-xs">{hint}</p> : null}
      </div>
      <ul className="max-h-56 overflow-y-auto p-1">
        {browsers.map((name) => {
          // Filtering again keeps the order that `filterMentions` gave within each browser. Its
          // length counts matches, not all open tabs.
          const own = found.filter(({ browser }) => browser === name);
          return (
            <Fragment key={name ?? ''}>
              {name && browsers.length > 1 ? (
                <li className="px-2 pt-1.5 pb-1 text-faint text-xs">
                  {name} · {own.length} {own.length === 1 ? 'tab' : 'tabs'}
                </li>
              ) : null}
              {own.map((item) => (
                <Entry key={item.id} item={item} onPick={onPick} />
              ))}
            </Fragment>
          );
        })}
        {found.length > 0 ? null : (
          <li className="grid place-items-center py-6 text-muted-foreground text-sm">
            {loading.includes(source) ? (
              <Spinner label="Loading..." />
            ) : isHomeless ? (
              'No project selected'
            ) : (
              none
            )}
          </li>
        )}
      </ul>
    </>
  );
}

/**
 * Passes on a new object with just the fields of `PickedItem`, so callers don't come to depend on
 * what only the list needs.
 */
function Entry({ item, onPick }: { item: MentionItem; onPick: (item: PickedItem) => void }) {
  const { type, label, description, value, url, icon } = item;
  return (
    <li>
      <button
        type="button"
        onClick={() => onPick({ type, label, value, url, icon })}
        className="flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left outline-none hover:bg-accent focus-visible:bg-accent"
      >
        {mentionPicture({ type, label, value, icon }, 18)}
        <span className="min-w-0 flex-1">
          <span className="block truncate text-sm">{label}</span>
          <span className="block truncate text-faint text-xs">{description}</span>
        </span>
        {type === 'executable' ? <StatusPill label="CLI" tone="warning" /> : null}
      </button>
    </li>
  );
}
