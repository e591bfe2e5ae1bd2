'use client';

import { useCallback, useRef } from 'react';
import type { DesignPage, EditReport } from '@/common/design/design-records';
import type { DesignEdit } from '@/common/design/frame-messages';
import type { PageOutline } from '@/common/design/page-outline.pure';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { NOTHING_TO_SAVE, type SaveStatus, saveStatus } from './save-status.pure';
import type { PageFrames } from './use-page-frames';

/** How long a page may take to tell its changes. */
const COLLECT_MS = 1500;

interface Told {
  edits: DesignEdit[];
  left: number;
  asked: number;
}

export interface PagesSaveOutcome {
  status: SaveStatus;
  /** By page: the elements whose changes are in the file now, or were none after all. */
  saved: Record<string, string[] | 'all'>;
  /** The pages whose files are different now. */
  changed: readonly DesignPage[];
  /** By page: what its frame shows now, and the file's time where that is all of the file. */
  left: Record<string, NonNullable<EditReport['left']>>;
}

/** Asks pages for their changes and has them written into their files. The pages themselves hold the changes. */
export function usePagesSave(projectId: string, { post }: Pick<PageFrames, 'post'>) {
  const call = useQuarnAction();
  const waiting = useRef<{ pages: Map<string, number>; told: Map<string, Told>; finish: () => void }>(
    undefined,
  );
  const questions = useRef(0);

  /** A page that loads just now is asked again once it has its changes back: before that it knows of none. */
  const ask = useCallback(
    (pageId: string) => {
      if (!waiting.current?.pages.has(pageId)) return;
      const asked = ++questions.current;
      waiting.current.pages.set(pageId, asked);
      post(pageId, { type: 'bm-inspect:collect', asked });
    },
    [post],
  );

  const onEdits = useCallback((pageId: string, told: Told) => {
    const { current: round } = waiting;
    if (!round || round.pages.get(pageId) !== told.asked) return;
    round.pages.delete(pageId);
    round.told.set(pageId, told);
    if (round.pages.size === 0) round.finish();
  }, []);

  const save = useCallback(
    async (
      pages: readonly DesignPage[],
      outlinesNow: () => Readonly<Record<string, PageOutline>>,
    ): Promise<PagesSaveOutcome> => {
      const told = new Map<string, Told>();
      await new Promise<void>((finish) => {
        waiting.current = { pages: new Map(pages.map(({ id }) => [id, 0])), told, finish };
        setTimeout(finish, COLLECT_MS);
        for (const { id } of pages) ask(id);
      });
      waiting.current = undefined;
      const outlines = outlinesNow();

      const saved: PagesSaveOutcome['saved'] = {};
      const files = pages.flatMap(({ id, file }) => {
        const { edits = [], left = 1 } = told.get(id) ?? {};
        if (edits.length === 0 && left === 0) saved[id] = 'all';
        return edits.length > 0 ? [{ id, file, edits }] : [];
      });
      // Nothing is said to be done that isn't: what a page kept to itself stays unsaved.
      const kept = pages.filter(({ id }) => !told.has(id) || told.get(id)!.left > 0);
      const remarks = kept.map(({ id, title }) =>
        told.has(id)
          ? `A change on "${title}" is too long to be saved here.`
          : `"${title}" didn't answer. Its changes are still there: save again.`,
      );
      const withRemarks = (status: SaveStatus): SaveStatus =>
        remarks.length === 0
          ? status
          : {
              ...status,
              tone: status.tone === 'ok' ? 'warn' : status.tone,
              reasons: [...status.reasons, ...remarks],
            };
      if (files.length === 0) {
        const status = withRemarks({ tone: 'warn', message: NOTHING_TO_SAVE, reasons: [] });
        return { saved, changed: [], left: {}, status };
      }

      const answer = await call({
        path: '/design-pages/edit',
        method: 'POST',
        body: {
          projectId,
          files: files.map(({ id, file, edits }) => ({ file, edits, shown: outlines[id] })),
        },
      });
      if (!answer.ok) {
        const message = answer.error.message || 'Brimlet could not save those changes.';
        return { saved, changed: [], left: {}, status: { tone: 'error', message, reasons: [] } };
      }
      const { reports } = answer.data;
      const left: PagesSaveOutcome['left'] = {};
      for (const { id, file, edits } of files) {
        const report = reports.find((one) => one.file === file);
        if (report?.left) left[id] = report.left;
        const refused = new Set(report?.refused.map(({ nodeId }) => nodeId));
        const landed = edits.map(({ nodeId }) => nodeId).filter((nodeId) => !refused.has(nodeId));
        saved[id] = report ? landed : [];
      }
      const changed = pages.filter(({ file }) => reports.some((one) => one.file === file && one.changed));
      return { saved, changed, left, status: withRemarks(saveStatus(reports)) };
    },
    [call, ask, projectId],
  );

  return { save, onEdits, ask };
}
