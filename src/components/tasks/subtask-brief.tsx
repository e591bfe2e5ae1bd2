'use client';

import { Link2 } from 'lucide-react';
import type { TaskAttachment } from '@/common/records/project-task';
import { getFileIcon } from '@/src/components/files/file-icons';
import { PathText } from '@/src/components/kit';

/** The files and addresses that a piece of work is about. */
export function SubtaskBrief({
  title = 'What this is about',
  items,
  onOpen,
}: {
  title?: string;
  items: readonly TaskAttachment[];
  /**
   * The index is the position among the buttons shown, after blank items were dropped: for a blank
   * item followed by a file, the file is reported with 0.
   */
  onOpen?: (item: TaskAttachment, index: number) => void;
}) {
  // The type of the value is tested at run time as well, because `trim` would throw on anything
  // but a string. A blank value would leave a button with nothing to open.
  const given = items.filter(({ value }) => typeof value === 'string' && value.trim() !== '');
  if (given.length === 0) return null;
  return (
    <div className="mt-2">
      <p className="mb-1.5 font-medium text-faint text-xs">{title}</p>
      <div className="flex flex-wrap gap-1.5">
        {given.map((item, index) => {
          const name = item.label?.trim();
          // `||` and not `??`, because a label of mere spaces is trimmed to an empty string and
          // must give way too: with the value " docs/a.md " the button then reads "docs/a.md".
          // `name` is kept apart, since a file without one is drawn as a path.
          const label = name || item.value.trim();
          const note = item.note?.trim();
          // Type and value together form the key, so the same text may occur once as a file and
          // once as an address. Without `onOpen` the button is disabled but still shows its
          // tooltip.
          return (
            <button
              key={`${item.type} ${item.value}`}
              type="button"
              disabled={!onOpen}
              title={[item.value, note].filter(Boolean).join('\n')}
              onClick={() => onOpen?.(item, index)}
              className="bm-focus flex max-w-72 items-center gap-2 rounded-md border bg-surface px-2.5 py-1.5 text-left enabled:hover:border-input enabled:hover:bg-raised"
            >
              {item.type === 'url' ? (
                <Link2 aria-hidden="true" className="size-4 shrink-0 text-link" />
              ) : (
                getFileIcon(label, false, false, 16)
              )}
              <span className="min-w-0">
                {name || item.type === 'url' ? (
                  <span className="block truncate">{label}</span>
                ) : (
                  <PathText>{label}</PathText>
                )}
                {note ? <span className="block truncate text-faint text-xs">{note}</span> : null}
              </span>
            </button>
          );
        })}
      </div>
    </div>
  );
}
