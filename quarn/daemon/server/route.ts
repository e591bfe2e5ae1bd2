import type { DaemonLine } from '@/common/daemon/routes';
import type { NamesIn } from '@/common/router.pure';
import type { Answer, Guard, Route, Routes } from './types';

/** What a line's answer gets: all that the line says, or for one that isn't among them the names in its path. */
type Of<Line extends string> = Line extends DaemonLine ? Line : NamesIn<Line>;

/** Most routes only say how they answer. */
type Entry<Line extends string> = Answer<Of<Line>> | Route<Of<Line>>;

/**
 * An id leads anywhere, so whoever names one needs a guard. The request pipeline itself guards the project that a path
 * begins with.
 */
type GuardedEntry<Line extends string> = [
  Line extends `${string} /projects/:projectId${string}` ? never : NamesIn<Line>,
] extends [never]
  ? Entry<Line>
  : Route<Of<Line>> & ({ guard: Guard<NamesIn<Line>> } | { ownerOnly: string });

/**
 * What one family answers, a line for each kind of request. Every answer gets the parts that its own line names:
 *
 *     export const noteRoutes = routes({
 *       'GET /projects/:projectId/notes': relayed('limit'),
 *       'POST /projects/:projectId/notes/:noteId/pin': ({ response, noteId }) => …,
 *     });
 */
export const routes = <Line extends string>(table: { [Key in Line]: GuardedEntry<Key> }): Routes<Line> =>
  wholeRoutes(table);

/** The same for lines that share a guard, such as those of one app. */
export const guarded = <Line extends string, Name extends string>(
  guard: Guard<Name>,
  table: { [Key in Line]: [Name] extends [NamesIn<Key>] ? Entry<Key> : never },
): Routes<Line> => wholeRoutes(table, { guard });

/** For what belongs to no project, and for answers that find out by themselves whose it is. */
export const anyone: Guard = () => true;

function wholeRoutes<Line extends string>(
  table: Readonly<Record<Line, unknown>>,
  shared?: { guard: unknown },
): Routes<Line> {
  const whole = (entry: unknown) => ({
    ...shared,
    ...(typeof entry === 'function' ? { answer: entry } : entry!),
  });
  // Only the router calls them, with the parts that their lines name.
  return Object.fromEntries(
    Object.entries(table).map(([line, entry]) => [line, whole(entry) as Route]),
  ) as Routes<Line>;
}
