'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { type CanvasAnnotations, readAnnotationsFrom } from '@/common/design/annotations.pure';
import type { BoardPlace, BoardRead, DesignPage, PagesRead } from '@/common/design/design-records';
import { useBusy } from '@/src/components/kit';
import { unsavedHolder } from '@/src/quarn-client/unsaved';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { withMarksOf } from './canvasAnnotations.pure';

/** Agents draw while one looks. */
const REFRESH_MS = 4000;
/** Answers that were on their way when something was stored don't know of it yet. The next one does. */
const SETTLED_MS = 1000;
/** Moving five pages in a row is one change. */
const PAUSE_MS = 350;

const NO_PAGES: readonly DesignPage[] = [];
const NO_MARKS: CanvasAnnotations = { links: [], notes: [], ink: [] };

/** A change of the board. Agents write the same files, so it is made again on what they hold when it is stored. */
type Change =
  | { about: 'places'; make: (places: BoardPlace & { id: string }) => BoardPlace }
  | { about: 'marks'; make: (marks: CanvasAnnotations) => CanvasAnnotations };

/** What takes a change back, or makes it again. */
interface Step {
  change: Change;
  /**
   * Stamped when the user acts. A step keeps it on its way between the two lists, so taking back
   * and making again don't alter it.
   */
  madeAt: number;
}

/**
 * Makes the changes in order, a later one on the result of those before it. For places, make is
 * asked about each page, and a page that it hands back as it was keeps its values.
 */
function applied(board: BoardRead, changes: readonly Change[]): BoardRead {
  let { pages, annotations } = board;
  for (const change of changes) {
    if (change.about === 'marks') annotations = change.make(annotations);
    else pages = pages.map((page) => ({ ...page, ...change.make(page) }));
  }
  return { ...board, pages, annotations };
}

/** What takes a change back that is about to be made. */
function wayBack({ pages, annotations }: BoardRead, change: Change): Change {
  if (change.about === 'marks')
    return { about: 'marks', make: withMarksOf(annotations, change.make(annotations)) };
  // A page counts as moved when make hands back another object, so a make for places has to return
  // the very page it was given where nothing changes. A copy would count as moved, too.
  const moved = pages.filter((page) => change.make(page) !== page);
  const places = new Map(moved.map(({ id, x, y, width, height }) => [id, { x, y, width, height }]));
  // For a page moved from x 10 to x 50, the way back holds x 10. Other pages come back as the same
  // object, so that wayBack can be asked about this change in turn.
  return { about: 'places', make: (page) => places.get(page.id) ?? page };
}

/** Pages that nobody has named yet can be told apart, too. */
function newTitle(pages: readonly DesignPage[]): string {
  const isTaken = (wanted: string) => pages.some(({ title }) => title === wanted);
  let title = 'Untitled page';
  // The first free number from 2 on is taken: with "Untitled page" and "Untitled page 3" there,
  // the new one is "Untitled page 2".
  for (let n = 2; isTaken(title); n++) title = `Untitled page ${n}`;
  return title;
}

const normalised = (read: BoardRead): BoardRead => ({
  ...read,
  annotations: readAnnotationsFrom(read.annotations, new Set(read.pages.map(({ id }) => id))),
});

export interface Board {
  /** Until then there are no pages to show. */
  isRead: boolean;
  pages: readonly DesignPage[];
  marks: CanvasAnnotations;
  /**
   * Set while no board could be read yet. After that, a failed refresh leaves the pages as they
   * are shown and says nothing here.
   */
  error: string | null;
  reload: () => void;
  /** Reads the pages now, and shows them. */
  readNow: () => Promise<BoardRead | null>;
  place: (id: string, place: BoardPlace) => void;
  mark: (change: (marks: CanvasAnnotations) => CanvasAnnotations) => void;
  /** Takes back what was moved or marked last, or makes it again; false when there is nothing. */
  step: (by: -1 | 1) => boolean;
  /** When that was done, in milliseconds since 1970. */
  timeOfStep: (by: -1 | 1) => number | undefined;
  createPage: () => Promise<string | null>;
  /** A new page is being made. */
  creating: boolean;
  renamePage: (id: string, title: string) => Promise<void>;
  /** Answers why it couldn't be done. */
  deletePage: (id: string) => Promise<string | null>;
}

/** The pages and marks of a project's design board, as they lie in its files. */
export function useDesignBoard(projectId: string): Board {
  const call = useQuarnAction();
  // send depends on this object, and store on send. A new one at each draw would renew store as
  // well, and the effect that stores on leaving would run its cleanup each time.
  const query = useMemo(() => ({ projectId }), [projectId]);
  const { data, error, reload } = useQuarnFetch('/design-pages', { query, refreshMs: REFRESH_MS });
  const [base, setBase] = useState<BoardRead | null>(null);
  const [changes, setChanges] = useState<readonly Change[]>([]);
  // The same list as the state, but readable at once: send runs across several draws and has to
  // see what was added meanwhile.
  const waiting = useRef(changes);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const storing = useRef<Promise<void>>(undefined);
  const steps = useRef<{ back: Step[]; forth: Step[] }>({ back: [], forth: [] });

  const storedAt = useRef(0);
  useEffect(() => {
    if (!data) return;
    const show = () => setBase(normalised(data));
    // Stored 300 ms ago, an answer waits another 700 ms, and is dropped if a newer one arrives by
    // then. Without the wait, pages just moved could jump back for a moment.
    const rest = storedAt.current + SETTLED_MS - Date.now();
    if (rest <= 0) return show();
    const timer = setTimeout(show, rest);
    return () => clearTimeout(timer);
  }, [data]);

  const showPages = useCallback(
    (read: PagesRead) => {
      // The marks are taken from what is known, not from this answer, and read again against the
      // new set of page ids.
      setBase((known) => normalised({ ...read, annotations: known?.annotations ?? NO_MARKS }));
      reload();
    },
    [reload],
  );

  const readNow = useCallback(async () => {
    const answer = await call({ path: '/design-pages', query });
    if (!answer.ok) return null;
    const read = normalised(answer.data);
    setBase(read);
    return read;
  }, [call, query]);

  /** Answers why what waits couldn't be stored; null when it is. */
  const send = useCallback(async (): Promise<string | null> => {
    // What is changed while a request runs lands behind what was sent, and the loop goes round
    // again for it.
    while (waiting.current.length > 0) {
      const sent = waiting.current;
      const fresh = await call({ path: '/design-pages', query });
      // On a failure the waiting list stays whole, so the next try makes the same changes again on
      // a fresh read, even if the places were stored and the marks weren't.
      if (!fresh.ok) return fresh.error.message;
      const next = applied(normalised(fresh.data), sent);
      const has = (about: Change['about']) => sent.some((change) => change.about === about);
      if (has('places')) {
        const pages = next.pages.map(({ id, title, file, kind, x, y, width, height }) => ({
          id,
          title,
          file,
          kind,
          x,
          y,
          width,
          height,
        }));
        const reply = await call({ path: '/design-pages', method: 'PUT', body: { projectId, pages } });
        if (!reply.ok) return reply.error.message;
      }
      if (has('marks')) {
        const body = { projectId, ...next.annotations };
        const reply = await call({ path: '/design-pages/canvas', method: 'PUT', body });
        if (!reply.ok) return reply.error.message;
      }
      // Cuts off just what was sent: with two sent and a third added meanwhile, slice(2) leaves
      // the third. This holds because new changes are appended at the end.
      waiting.current = waiting.current.slice(sent.length);
      storedAt.current = Date.now();
      // The new base has the sent changes in it, so they have to leave the list along with it, or
      // they would be made twice on what is shown.
      setBase(next);
      setChanges(waiting.current);
      reload();
    }
    return null;
  }, [call, projectId, query, reload]);

  const { store, tellUnsaved } = useMemo(() => {
    const sendAndTell = async () => {
      const problem = await send();
      storing.current = undefined;
      tell(waiting.current.length > 0);
      if (problem === null) return;
      toast.error(problem || 'The board couldn’t be stored. What you did is still here.', {
        id: 'design-board',
        action: { label: 'Try again', onClick: () => void save() },
      });
    };
    const save = () => {
      clearTimeout(timer.current);
      // One storing at a time: while one runs, its promise is handed out again, and its loop picks
      // up what was added.
      if (waiting.current.length > 0) storing.current ??= sendAndTell();
      return storing.current ?? Promise.resolve();
    };
    const tell = unsavedHolder('typed', save);
    return { store: save, tellUnsaved: tell };
  }, [send]);

  const change = useCallback(
    (next: Change) => {
      waiting.current = [...waiting.current, next];
      setChanges(waiting.current);
      tellUnsaved(true);
      clearTimeout(timer.current);
      timer.current = setTimeout(store, PAUSE_MS);
    },
    [store, tellUnsaved],
  );
  // Whoever leaves right after a change keeps it.
  useEffect(() => () => void store(), [store]);

  const shown = useCallback(
    async <T extends PagesRead>(asked: Promise<ApiFetchResult<T>>) => {
      const answer = await asked;
      if (answer.ok) showPages(answer.data);
      return answer;
    },
    [showPages],
  );

  const board = useMemo(() => (base ? applied(base, changes) : null), [base, changes]);
  const act = (next: Change) => {
    if (board) {
      // The way back has to be worked out on the board as shown before the change is made. A new
      // act empties forth. Until a board is read, a change is queued without a step.
      const step = { change: wayBack(board, next), madeAt: Date.now() };
      steps.current = { back: [...steps.current.back, step], forth: [] };
    }
    change(next);
  };

  const [creating, createPage] = useBusy(async () => {
    const body = { projectId, title: newTitle(board?.pages ?? NO_PAGES) };
    const making = call({ method: 'POST', path: '/design-pages/blank', body });
    const { data, error: failure } = await shown(making);
    if (!data) toast.error(failure?.message || 'The page couldn’t be made. Try again.');
    return data?.created.id ?? null;
  });

  return {
    isRead: board !== null,
    pages: board?.pages ?? NO_PAGES,
    marks: board?.annotations ?? NO_MARKS,
    error: board ? null : (error?.message ?? null),
    reload,
    readNow,
    place: (id, place) => act({ about: 'places', make: (page) => (page.id === id ? place : page) }),
    mark: (make) => act({ about: 'marks', make }),
    step(by) {
      const { back, forth } = steps.current;
      const [from, to] = by < 0 ? [back, forth] : [forth, back];
      const next = from.pop();
      if (!next || !board) return false;
      // The opposite of this step goes to the other list, so that it can be reversed again. The
      // change then goes through change, not act, which would empty forth and make redoing more
      // than one step impossible.
      to.push({ ...next, change: wayBack(board, next.change) });
      change(next.change);
      return true;
    },
    timeOfStep: (by) => steps.current[by < 0 ? 'back' : 'forth'].at(-1)?.madeAt,
    creating,
    createPage,
    renamePage: async (id, title) => {
      const body = { projectId, id, title };
      const { ok, error: failure } = await shown(call({ method: 'PATCH', path: '/design-pages', body }));
      if (!ok) toast.error(failure?.message || 'The page couldn’t be renamed. Try again.');
    },
    deletePage: async (id) => {
      const deleting = call({ method: 'DELETE', path: '/design-pages', query: { projectId, id } });
      const { ok, error: failure } = await shown(deleting);
      return ok ? null : failure?.message || 'The page couldn’t be deleted. Try again.';
    },
  };
}
