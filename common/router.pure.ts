/**
 * What answers which request, a line for each: `'GET /apps/:appId/files'`. `:name` takes one part of a path, `*` at its end
 * all that follow. `*` in place of a method takes every one that no other line names for that path.
 */
export type RouteTable<Route> = Readonly<Record<string, Route>>;

/** The parts of a line's path that a request fills in. */
export type NamesIn<Line extends string> = Line extends `${string}:${infer Name}/${infer Rest}`
  ? Name | NamesIn<Rest>
  : Line extends `${string}:${infer Name}`
    ? Name
    : never;

export interface RouteMatch<Route> {
  /** As it stands in its table. */
  line: string;
  route: Route;
  /** By their names in the line; what `*` took is `rest`. */
  params: Record<string, string>;
}

interface Entry<Route> {
  line: string;
  route: Route;
  path: readonly string[];
}

interface Place<Route> {
  /** By the next part of the path, where `:` stands for every `:name`. */
  next: Map<string, Place<Route>>;
  /** What ends here, by method. */
  entries: Map<string, Entry<Route>>;
}

/**
 * Finds the most exact line for a request, wherever it stands: part by part a name goes before `:name`, and that before
 * `*`. A name that stands in a line is never taken for an id. Two lines for the same requests are a mistake, which it
 * throws for at once.
 */
export function router<Route>(tables: readonly RouteTable<Route>[]) {
  const root = newPlace<Route>();
  for (const [line, route] of tables.flatMap((table) => Object.entries(table))) {
    const [method = '', path = ''] = line.split(' ');
    const parts = partsOf(path);
    const end = parts.reduce(placeAfter, root);
    if (end.entries.has(method)) throw new Error(`Two routes answer ${line}.`);
    end.entries.set(method, { line, route, path: parts });
  }

  /** `parts` are those of the request's path, decoded. */
  return (method: string, parts: readonly string[]): RouteMatch<Route> | undefined => {
    let place: Place<Route> | undefined = root;
    let found: Entry<Route> | undefined;
    for (const part of parts) {
      found = entryFor(method, place.next.get('*')) ?? found;
      place = place.next.get(part) ?? place.next.get(':');
      if (!place) break;
    }
    found = entryFor(method, place) ?? found;
    return found && { line: found.line, route: found.route, params: paramsOf(found.path, parts) };
  };
}

export const partsOf = (path: string): string[] => path.split('/').filter(Boolean);

const newPlace = <Route>(): Place<Route> => ({ next: new Map(), entries: new Map() });

function placeAfter<Route>({ next }: Place<Route>, part: string): Place<Route> {
  const key = part.startsWith(':') ? ':' : part;
  const place = next.get(key) ?? newPlace<Route>();
  next.set(key, place);
  return place;
}

const entryFor = <Route>(method: string, place: Place<Route> | undefined): Entry<Route> | undefined =>
  place?.entries.get(method) ?? place?.entries.get('*');

function paramsOf(path: readonly string[], parts: readonly string[]): Record<string, string> {
  const params: Record<string, string> = {};
  for (const [at, expected] of path.entries()) {
    if (expected === '*') params.rest = parts.slice(at).join('/');
    else if (expected.startsWith(':')) params[expected.slice(1)] = parts[at] ?? '';
  }
  return params;
}
