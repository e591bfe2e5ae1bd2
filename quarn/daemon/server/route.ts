import type { DaemonLine } from '@/common/daemon/routes';
import type { NamesIn } from '@/common/router.pure';
import type { Answer, Route, Routes } from './types';

/** What a line's answer gets: all that the line says, or for one that isn't among them the names in its path. */
type Of<Line extends string> = Line extends DaemonLine ? Line : NamesIn<Line>;

/** Most routes only say how they answer. */
type Entry<Line extends string> = Answer<Of<Line>> | Route<Of<Line>>;

/**
 * What one family answers, a line for each kind of request. Every answer gets the parts that its own line names:
 *
 *     export const noteRoutes = routes({
 *       'GET /projects/:projectId/notes': relayed('limit'),
 *       'POST /projects/:projectId/notes/:noteId/pin': ({ response, noteId }) => …,
 *     });
 */
export const routes = <Line extends string>(table: { [Key in Line]: Entry<Key> }): Routes<Line> =>
  // Only the router calls them, with the parts that their lines name.
  Object.fromEntries(
    Object.entries<unknown>(table).map(([line, entry]) => [
      line,
      (typeof entry === 'function' ? { answer: entry } : entry) as Route,
    ]),
  ) as Routes<Line>;
