'use client';

import { useCallback, useMemo, useRef, useState } from 'react';
import type { ElementPatch } from '@/common/design/frame-messages';
import {
  dictionary,
  optional,
  optionalText,
  record,
  type Schema,
  textOr,
  texts,
  withDefault,
} from '@/common/records/schema';
import { jsonOf, keepInBrowser, recall } from '@/src/quarn-client/remembered';
import type { UnsavedEdits } from './edit-history.pure';
import { editsFrom, type Outlines, type PageEdits } from './page-edits.pure';

export interface KeptEdits {
  /** As they are drawn. */
  edits: PageEdits;
  /** As they are now, for what happens between two drawings. */
  now: () => PageEdits;
  change: (make: (edits: PageEdits) => PageEdits) => void;
}

const keyOf = (projectId: string) => `brimlet.design.unsaved:${projectId}`;
const outlinesOf = (projectId: string) => `brimlet.design.outlines:${projectId}`;

/** The edits of a project's pages. What their files don't have yet is kept from one visit to the next. */
export function useKeptEdits(projectId: string): KeptEdits {
  const [edits, show] = useState(() => editsFrom(readUnsaved(projectId), readOutlines(projectId)));
  const latest = useRef(edits);
  const change = useCallback(
    (make: (edits: PageEdits) => PageEdits) => {
      const { unsaved, outlines } = latest.current;
      latest.current = make(latest.current);
      show(latest.current);
      const { current: next } = latest;
      if (next.unsaved !== unsaved || next.outlines !== outlines) keep(projectId, next);
    },
    [projectId],
  );
  return useMemo(() => ({ edits, now: () => latest.current, change }), [edits, change]);
}

const values = optional(dictionary(textOr('')));
const Patch: Schema<ElementPatch> = record({ styles: values, attrs: values, text: optionalText() });
const Element = record({ tag: textOr(''), label: textOr(''), before: Patch, after: Patch });
const Kept = withDefault(dictionary(dictionary(Element)), {});

const KeptOutlines = withDefault(dictionary(texts()), {});

const readUnsaved = (projectId: string): UnsavedEdits => recall(keyOf(projectId), jsonOf(Kept));

const readOutlines = (projectId: string): Outlines => recall(outlinesOf(projectId), jsonOf(KeptOutlines));

/** By its outline, a page's elements are found again when it was written in between. */
function keep(projectId: string, { unsaved, outlines }: PageEdits): void {
  const ids = Object.keys(unsaved);
  const needed = Object.fromEntries(ids.map((id) => [id, outlines[id] ?? []]));
  keepInBrowser(outlinesOf(projectId), ids.length > 0 ? needed : null);
  keepInBrowser(keyOf(projectId), ids.length > 0 ? unsaved : null);
}
