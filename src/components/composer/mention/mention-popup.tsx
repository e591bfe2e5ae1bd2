'use client';

import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { MentionType } from '@/common/mentions/mention-tokens.pure';
import { cn, Spinner } from '@/src/components/kit';
import type { MentionItem } from './mention-filter.pure';
import { mentionPicture } from './mention-look';

/**
 * A heading is drawn wherever the type differs from that of the row before, not once per type. In
 * the unfiltered list the video workspaces and the folder picker stand apart, so "Folders" can
 * appear twice; `filterMentions` brings each type together once something is typed.
 */
const HEADINGS: Readonly<Record<MentionType, string>> = {
  agent: 'AI Team',
  cloud_agent: 'Zeraz Urova employees',
  file: 'Files',
  uploaded_file: 'Uploaded Files',
  folder: 'Folders',
  application: 'Applications',
  browser_tab: 'Browser Tabs',
  skill: 'Skills',
  executable: 'CLI',
  connection: 'Connections',
  connection_data: 'Connection Data',
  workflow: 'Workflows',
  quarn_app: 'Your Apps',
};

/** Rows that are drawn at first, and with every scroll to their end. */
const ROWS = 80;
const HIGHEST = 280;
const LOWEST = 120;

export const optionId = (listId: string, index: number) => `${listId}-${index}`;

/** As high as there is room between the field it belongs to and the edge of the page. */
const popupHeight = (room: number) => Math.min(HIGHEST, Math.max(LOWEST, room - 12));

/** What can be mentioned, above the text field, or below it where there is more room. Stands in a positioned element around that field. */
export function MentionPopup({
  id,
  isOpen,
  isLoading,
  isPartial,
  items,
  selectedIndex,
  onSelect,
  onClose,
  variant = 'light',
}: {
  /** What the field names as its list; its rows have theirs from `optionId`. */
  id: string;
  isOpen: boolean;
  isLoading: boolean;
  /**
   * Changes only the words of the empty list, so that a source that failed isn't taken for one
   * that has nothing.
   */
  isPartial: boolean;
  items: readonly MentionItem[];
  selectedIndex: number;
  onSelect: (item: MentionItem) => void;
  onClose: () => void;
  variant?: 'light' | (string & {});
}) {
  const list = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState({ height: HIGHEST, below: false });
  const [limit, setLimit] = useState(ROWS);
  // Reaches 40 rows past the selected one even if nobody has scrolled, so that moving by keys
  // doesn't run out of drawn rows: with row 60 selected, 100 are drawn instead of 80.
  const shown = items.slice(0, Math.max(limit, selectedIndex + ROWS / 2));

  // Measured before the browser paints, so the list doesn't show above the field first and then
  // jump below it.
  useLayoutEffect(() => {
    if (!isOpen) return;
    const measure = () => {
      const anchor = list.current?.offsetParent;
      if (!anchor) return;
      const { top, bottom } = anchor.getBoundingClientRect();
      const above = top - (anchor.closest('main')?.getBoundingClientRect().top ?? 0);
      const under = window.innerHeight - bottom;
      // Above is preferred, and given up only if it is short of the full height and there is more
      // room below. With 100 above and 600 under, the list goes below at 280; with 200 above and
      // 150 under, it stays above at 188.
      const below = above < HIGHEST && under > above;
      setPlace({ below, height: popupHeight(below ? under : above) });
    };
    measure();
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, [isOpen]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another row is in view
  useEffect(() => {
    // Finds the row by its `aria-selected` mark, so that attribute has to stay on the options.
    // "nearest" leaves the list still when the row is in view already.
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [selectedIndex, items]);

  // A press in the text field counts as outside too, since only the list itself is asked. The
  // listener is set anew whenever `onClose` changes, so a stable function spares that work.
  useEffect(() => {
    if (!isOpen) return;
    const onPress = (event: PointerEvent) => {
      if (!list.current?.contains(event.target as Node)) onClose();
    };
    document.addEventListener('pointerdown', onPress);
    return () => document.removeEventListener('pointerdown', onPress);
  }, [isOpen, onClose]);

  if (!isOpen) return null;
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label="Mention"
      tabIndex={-1}
      data-theme={variant === 'light' ? undefined : 'dark'}
      className={cn(
        'absolute left-0 z-40 w-88 max-w-full animate-brimlet-in overflow-y-auto rounded-lg bg-popover p-1 text-popover-foreground shadow-lg',
        place.below ? 'top-full mt-1.5' : 'bottom-full mb-1.5',
      )}
      style={{ maxHeight: place.height }}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        // Adds rows one popup's height before the end is reached: 80 drawn rows become 160. It
        // counts from what is drawn, which may already be more than `limit`.
        if (scrollTop + clientHeight > scrollHeight - HIGHEST) setLimit(shown.length + ROWS);
      }}
    >
      {shown.map((item, index) => (
        <div key={item.id} role="presentation">
          {items[index - 1]?.type !== item.type ? (
            <p className="px-2 pt-1.5 pb-1 text-faint text-xs">{HEADINGS[item.type]}</p>
          ) : null}
          <button
            type="button"
            id={optionId(id, index)}
            role="option"
            aria-selected={index === selectedIndex}
            tabIndex={-1}
            // Keeps the caret in the text field.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onSelect(item)}
            className={cn(
              'flex w-full items-center gap-2 rounded-sm px-2 py-1 text-left text-sm hover:bg-accent',
              index === selectedIndex && 'bg-accent',
            )}
          >
            {mentionPicture(faceOf(item), 15)}
            <span className="max-w-3/4 shrink-0 truncate">{item.label}</span>
            <span className="min-w-0 truncate text-faint text-xs">{item.description}</span>
          </button>
        </div>
      ))}
      {isLoading ? <Spinner label="Looking around…" className="px-2 py-1.5 text-xs" /> : null}
      {items.length === 0 && !isLoading ? (
        <p className="px-2 py-1.5 text-muted-foreground text-xs">
          {isPartial
            ? 'Nothing goes by that name, as far as things could be read.'
            : 'Nothing here goes by that name.'}
        </p>
      ) : null}
    </div>
  );
}

/**
 * Puts the icon behind two bars in the value, the form in which `pictureOf` looks for it when no
 * separate icon is given.
 */
const faceOf = ({ type, label, value, icon }: MentionItem) => ({
  type,
  label,
  value: icon ? `${value}||${icon}` : value,
});
