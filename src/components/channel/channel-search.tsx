'use client';

import { Pin, Search } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { agentTextInBrief } from '@/common/cards/agent-text.pure';
import { wordsOfMessage } from '@/common/mentions/selection-context.pure';
import type { ChannelMessage } from '@/common/records/channel';
import { roleLabel } from '@/common/tasks/roles.pure';
import { excerptAround } from '@/common/text/excerpt.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { searchChannel } from '@/src/actions/project-channels';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { Ago } from '@/src/components/common/ago';
import {
  ErrorNote,
  IconButton,
  Popover,
  PopoverContent,
  PopoverTrigger,
  SearchField,
  SegmentedChoice,
  Spinner,
} from '@/src/components/kit';
import { useViewer } from '@/src/components/tasks/use-viewer';

/**
 * Both the limit sent with the search and the mark by which a full list is recognised: 29 results
 * stand alone, 30 bring the hint to write more. The two uses must stay the same number, or the
 * hint would come at the wrong time or not at all.
 */
const MOST_FOUND = 30;

/** All words of a message, because what was searched for may stand far down. */
const wordsOfAll = ({ content }: ChannelMessage) =>
  wordsOnly(wordsOfMessage(agentTextInBrief(content)), content.length);

/** Finds what was said in a channel, or what was pinned there. */
export function ChannelSearchPanel({
  projectId,
  channelId,
  onOpen,
}: {
  projectId: string;
  channelId: string;
  /**
   * Gets the words searched for along with the message, because the page passes them on when it
   * scrolls there. They are empty when a pin was picked from the list without a search.
   */
  onOpen: (message: ChannelMessage, words: string) => void;
}) {
  // Kept here and not left to the popover, so that picking a result can close it.
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton size="sm" label="Search this channel">
          <Search />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-104 p-2" aria-label="Search this channel">
        <Results
          projectId={projectId}
          channelId={channelId}
          onOpen={(message, words) => {
            setOpen(false);
            onOpen(message, words);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

/**
 * The contents of the popover. Text and scope make up one request; what it brings is drawn as a
 * list, with the spinner, error and empty note beneath.
 */
function Results({ projectId, channelId, onOpen }: Parameters<typeof ChannelSearchPanel>[0]) {
  const [text, setText] = useState('');
  const [scope, setScope] = useState<'all' | 'pinned'>('all');
  // Trimmed, so " plan " and "plan" are the same search and mere spaces are none. Deferred, so
  // that typing stays quick while the results follow a moment later.
  const query = useDeferredValue(text.trim());
  const pinned = scope === 'pinned';
  // Pinned messages can be listed without any words, but all messages cannot: an empty field under
  // "All" asks for nothing.
  const asks = query !== '' || pinned;
  // The key holds all that may change the result within the project: channel, scope and words, as
  // in "project-channels/c1/search pinned plan". Leaving one out would let two different searches
  // share a key. The scope "all" sends null for `pinned` rather than false, so no search asks for
  // unpinned messages.
  const { data, loading } = useCloudRead(
    asks ? `project-channels/${channelId}/search ${scope} ${query}` : null,
    () => searchChannel(projectId, channelId, { q: query, pinned: pinned || null, limit: MOST_FOUND }),
    { about: { kind: 'talk', of: { projectId, channelId } } },
  );
  // The outer `data` is the action's answer, the next one its payload, and the last one the
  // messages. A missing layer, as during the first read or after an error, gives an empty list.
  const found = data?.data?.data ?? [];
  const viewer = useViewer();
  // Agents go by their role. Among people, the viewer is "You", others go by their author's name,
  // and "Someone" stands in where a message has no author.
  const nameOf = ({ authorKind, userId, author, agentRole }: ChannelMessage) => {
    if (authorKind !== 'user') return roleLabel(agentRole);
    return userId === viewer.id ? 'You' : (author?.name ?? 'Someone');
  };
  // An empty list alone does not mean that nothing was found: the note waits for a payload, so it
  // stays away while the first answer is pending and when there was an error. It speaks of missing
  // pins just when no words were given; pinned with words that match nothing says "No message says
  // that."
  return (
    <>
      <div className="flex items-center gap-2">
        <SearchField autoFocus label="Search" placeholder="Search messages" value={text} onChange={setText} />
        <SegmentedChoice
          size="sm"
          label="Which messages"
          value={scope}
          onChange={setScope}
          options={[
            { value: 'all', label: 'All' },
            { value: 'pinned', label: 'Pinned' },
          ]}
        />
      </div>
      <ul className="mt-1.5 max-h-80 overflow-y-auto empty:hidden">
        {found.map((message) => (
          <li key={message.id}>
            <button
              type="button"
              onClick={() => onOpen(message, query)}
              className="bm-focus block w-full rounded-sm px-2 py-1.5 text-left hover:bg-accent focus-visible:bg-accent"
            >
              <span className="flex items-center gap-1.5 text-faint text-xs">
                {nameOf(message)}
                <span>
                  · <Ago at={message.createdAt} />
                </span>
                {message.pinnedAt ? <Pin aria-label="Pinned" className="size-3" /> : null}
              </span>
              <span className="line-clamp-2">{excerptAround(query, wordsOfAll(message))}</span>
            </button>
          </li>
        ))}
        {found.length === MOST_FOUND ? (
          <li className="p-2 text-muted-foreground text-xs">
            These are the newest {MOST_FOUND}. Write more of what it said to find older ones.
          </li>
        ) : null}
      </ul>
      {loading ? <Spinner label="Searching…" className="p-2 text-xs" /> : null}
      {data?.error ? <ErrorNote compact className="p-2" reason={data.error} /> : null}
      {asks && data?.data && found.length === 0 ? (
        <p role="status" className="p-2 text-muted-foreground">
          {pinned && !query ? 'Nothing is pinned in this channel yet.' : 'No message says that.'}
        </p>
      ) : null}
    </>
  );
}
