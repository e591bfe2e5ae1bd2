'use client';

import { useState } from 'react';
import type { ChangedFile } from '@/common/steps/changed-file';
import { Button, cn, PathText } from '@/src/components/kit';

/**
 * The number of rows in the folded list; `hidden` is counted from it, so the list and its button
 * can't disagree.
 */
const SHOWN = 8;

/**
 * Several status words share one letter and colour, such as `added` and `created`. A word that
 * isn't listed gets a faint dot instead.
 */
const MARKS: Readonly<Record<string, [letter: string, colour: string]>> = {
  added: ['A', 'text-success'],
  created: ['A', 'text-success'],
  modified: ['M', 'text-warning'],
  changed: ['M', 'text-warning'],
  deleted: ['D', 'text-danger'],
  removed: ['D', 'text-danger'],
  renamed: ['R', 'text-link'],
};

/** Which files were changed, and by how many lines. */
export function ChangedFilesList({ files }: { files: readonly ChangedFile[] }) {
  const [whole, setWhole] = useState(false);
  // With 11 files this is 3 and the button reads "+3 more files"; with 8 or fewer it is 0 or less
  // and there is no button. It doesn't depend on `whole`, so the button stays to fold the list
  // again.
  const hidden = files.length - SHOWN;
  return (
    <div className="font-mono text-xs">
      <ul className="space-y-0.5">
        {files.slice(0, whole ? undefined : SHOWN).map(({ path, status, additions, deletions }) => {
          // `Object.hasOwn` keeps a status such as "constructor" from finding an inherited member
          // of the object, which could not be taken apart into a letter and a colour.
          const [letter, colour] = (Object.hasOwn(MARKS, status) && MARKS[status]) || ['·', 'text-faint'];
          return (
            <li key={path} className="flex items-baseline gap-2">
              <span title={status} className={cn('w-3 shrink-0 text-center font-semibold', colour)}>
                {letter}
              </span>
              <PathText title={path} className="flex-1">
                {path}
              </PathText>
              <span className="shrink-0 tabular-nums">
                {additions === undefined ? null : <span className="text-success">+{additions}</span>}
                {additions === undefined || deletions === undefined ? null : ' / '}
                {deletions === undefined ? null : <span className="text-danger">-{deletions}</span>}
              </span>
            </li>
          );
        })}
      </ul>
      {hidden > 0 ? (
        <Button
          variant="ghost"
          size="xs"
          className="mt-1"
          aria-expanded={whole}
          onClick={() => setWhole(!whole)}
        >
          {whole ? 'Show less' : `+${hidden} more files`}
        </Button>
      ) : null}
    </div>
  );
}
