'use client';

import { CaseSensitive, Regex, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { FolderSearchResult } from '@/common/channels/files';
import { fileNameOf, parentPathOf } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { plural } from '@/common/text/title-case.pure';
import { groupBy } from '@/src/components/conversation/steps/work-log.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import { ToolButton } from '@/src/components/folders/tool-button';
import { Input, SearchField } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import type { FilePlace } from './file-editor';

/**
 * Milliseconds of quiet before a search goes out. A change of the query or an option clears the
 * waiting timer, so five letters typed 100 ms apart lead to one search, 250 ms after the last
 * letter, instead of five.
 */
const PAUSE_MS = 250;

/** Looks for a text in every file of a folder. */
export function FindInFolder({
  folder,
  onOpenHit,
  onClose,
}: {
  folder: string;
  /**
   * Gets the path relative to the folder, with the line and column of the hit that was clicked.
   */
  onOpenHit: (relativePath: string, place: FilePlace) => void;
  onClose: () => void;
}) {
  const [query, setQuery] = useState('');
  const [caseSensitive, setCaseSensitive] = useState(false);
  const [regex, setRegex] = useState(false);
  const [types, setTypes] = useState('');
  // Spaces alone count as no query, so the hint below stays and no search runs. A space typed
  // after "foo" leaves this value as it was, and so starts nothing new.
  const wanted = query.trim();
  const { found, searching } = useFolderSearch(folder, wanted, caseSensitive, regex, types.trim());
  return (
    <section
      aria-label="Search"
      className="flex h-full min-h-0 flex-col"
      onKeyDown={(event) => {
        // While text is being composed with an input method, Escape belongs to that composition
        // and must not close the search.
        if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
        // One press of Escape closes one thing: handlers further up don't get to see it.
        event.stopPropagation();
        onClose();
      }}
    >
      <div className="shrink-0 space-y-1.5 p-2">
        <div className="flex items-center gap-0.5">
          <SearchField
            autoFocus
            label="Find in folder"
            placeholder="Find in folder…"
            value={query}
            onChange={setQuery}
            className="h-7 min-w-0 flex-1"
          />
          <ToolButton
            label="Match case"
            pressed={caseSensitive}
            onClick={() => setCaseSensitive(!caseSensitive)}
          >
            <CaseSensitive aria-hidden="true" />
          </ToolButton>
          <ToolButton label="Regular expression" pressed={regex} onClick={() => setRegex(!regex)}>
            <Regex aria-hidden="true" />
          </ToolButton>
          <ToolButton label="Back to files" onClick={onClose}>
            <X aria-hidden="true" />
          </ToolButton>
        </div>
        <Input
          aria-label="Only these file types"
          placeholder="Only these types: ts, tsx, md"
          value={types}
          onChange={({ target }) => setTypes(target.value)}
          className="h-7"
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {wanted ? (
          <Found query={wanted} found={found} searching={searching} onOpenHit={onOpenHit} />
        ) : (
          <p className="text-faint text-xs">Type to search every file in this folder.</p>
        )}
      </div>
    </section>
  );
}

/** The newest search counts, whichever answers last. */
function useFolderSearch(
  folder: string,
  query: string,
  caseSensitive: boolean,
  regex: boolean,
  include: string,
) {
  const [found, setFound] = useState<FolderSearchResult | null>(null);
  const [searching, setSearching] = useState(false);
  // A ref, because raising it must not render again, and because answers from earlier runs have to
  // read the current number and not the one from their own render.
  const latest = useRef(0);
  useEffect(() => {
    // The number of this run. If run 4 for "fo" is still being answered when run 5 for "foo"
    // begins, the answer to run 4 finds 5 in the ref and is dropped, even when it comes in last.
    const own = ++latest.current;
    const end = (result: FolderSearchResult | null) => {
      // Clearing the timer stops a search that hasn't gone out yet. One that has can't be called
      // back, so its answer is turned away here.
      if (own !== latest.current) return;
      setFound(result);
      setSearching(false);
    };
    const desktop = desktopApi();
    // An empty query clears the old hits at once, without the pause. The number is raised before
    // this line, so an answer still on its way for the erased text can't bring its hits back.
    if (!query || !desktop) return end(null);
    // Set before the pause, so that the status reads as searching from the first key press. The
    // previous result stays in place until the new one comes, which keeps the list from flickering
    // empty between letters.
    setSearching(true);
    const timer = setTimeout(() => {
      // An empty field for file types is passed on as undefined, meaning no filter was given,
      // rather than as an empty text.
      const options = { caseSensitive, regex, include: include || undefined };
      // A rejected call becomes a result with an error in it. It goes through the same check for
      // the newest run, and it ends the searching state just as an answer does.
      desktop.collabSearchInDirectory(folder, query, options).then(end, (failure) =>
        end({
          results: [],
          truncated: false,
          scanned: 0,
          error: messageOf(failure) || 'The search failed.',
        }),
      );
    }, PAUSE_MS);
    // Runs before the next search is set up and when the panel goes away, which is what turns the
    // timer into a pause after the last change.
    return () => clearTimeout(timer);
  }, [folder, query, caseSensitive, regex, include]);
  return { found, searching };
}

function Found({
  query,
  found,
  searching,
  onOpenHit,
}: {
  query: string;
  /**
   * Null until the first answer is in, and again once the query has been emptied.
   */
  found: FolderSearchResult | null;
  searching: boolean;
  onOpenHit: (relativePath: string, place: FilePlace) => void;
}) {
  // The fallbacks let the rest be worked out before there is an answer. Until then the status says
  // that the search is running, so the empty list isn't reported as no matches.
  const { results = [], truncated, error } = found ?? {};
  // Pairs of a path and its hits. One pair becomes one section below, and their number is the
  // count of files in the summary.
  const files = useMemo(() => [...groupBy(results, ({ relativePath }) => relativePath)], [results]);
  // The error is looked at first: a failed search comes with an empty list too and would otherwise
  // read as having no matches. Twelve hits in three files give both counts, with a remark added if
  // the search was cut short.
  const told = error
    ? `That pattern isn’t valid yet — ${error}`
    : results.length === 0
      ? `No matches for “${query}”.`
      : `${plural(results.length, 'result')} in ${plural(files.length, 'file')}${truncated ? ' · stopped early' : ''}`;
  return (
    <>
      <p role="status" className="break-words text-faint text-xs">
        {searching || !found ? 'Searching…' : told}
      </p>
      {files.map(([relativePath, hits]) => (
        <section key={relativePath} aria-label={relativePath} className="mt-2">
          <h4 className="flex items-center gap-1.5 text-xs" title={relativePath}>
            {getFileIcon(fileNameOf(relativePath), false, false, 14)}
            <span className="shrink-0 font-medium">{fileNameOf(relativePath)}</span>
            <span className="min-w-0 flex-1 truncate text-faint">{parentPathOf(relativePath)}</span>
            <span className="text-faint tabular-nums">{hits.length}</span>
          </h4>
          {hits.map(({ line, column, text }) => (
            <button
              key={line}
              type="button"
              onClick={() => onOpenHit(relativePath, { line, column })}
              className="bm-focus flex w-full gap-2 rounded-sm py-0.5 pl-5 text-left font-mono text-xs hover:bg-accent"
            >
              <span className="w-6 shrink-0 text-right text-faint tabular-nums">{line}</span>
              <span className="min-w-0 truncate">{text.trim()}</span>
            </button>
          ))}
        </section>
      ))}
      {truncated ? (
        <p className="mt-3 text-muted-foreground text-xs">
          Too many matches to list them all. Narrow the search, or set a file type above.
        </p>
      ) : null}
    </>
  );
}
