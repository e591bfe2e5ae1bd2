import type { CloudCall } from './call';
import { type Body, type BodyFields, readChanges, readNew } from './fields';
import { created } from './reply';
import type { CloudRoutes } from './router';
import type { RowOf } from './rows';
import type { Condition, RowQuery } from './store';

type Verb = 'list' | 'create' | 'read' | 'change' | 'replace' | 'remove';

/** A kind of records whose five requests need no code of their own. */
export interface Collection<K extends string> {
  kind: K;
  /** The list's path. `:project` in it names the project; without one the request's project is meant. */
  path: string;
  /** The record that holds the rows, when that is not the project: its kind, and its segment in the path. */
  under?: { kind: string; segment: string };
  fields: BodyFields;
  verbs?: Verb[];
  order?: RowQuery['order'];
  /** How many rows a list answers when it isn't told. */
  limit?: number;
  /** Query values that narrow the list. */
  filters?: Record<string, (value: string) => Record<string, Condition>>;
  /** Completes or checks a row before it is written. */
  complete?: (call: CloudCall, fields: Body, old: RowOf<K> | null) => Body;
  view?: (row: RowOf<K>, call: CloudCall) => unknown;
}

const ALL: Verb[] = ['list', 'create', 'read', 'change', 'remove'];

/** Filters by one field: equal to the value, found by it in a search, or holding it in a list. */
export const is = (field: string) => (value: string) => ({ [field]: value });
export const found = (field: string) => (value: string) => ({ [field]: { found: value } });
export const has = (field: string) => (value: string) => ({ [field]: { has: value } });

export function collection<K extends string>(rules: Collection<K>): CloudRoutes {
  const { kind, path, under, fields, verbs = ALL, order = 'newest', limit = 200, filters = {} } = rules;
  const { complete = (_, body) => body, view = (row) => row } = rules;
  const nested = under !== undefined || path.includes(':project');

  const parentOf = (call: CloudCall) =>
    under ? call.need(under.kind, call.param(under.segment)).id : call.project;
  const rowOf = (call: CloudCall): RowOf<K> =>
    nested ? call.needBelow(kind, parentOf(call), call.param('item')) : call.need(kind, call.param('item'));
  const idOf = (call: CloudCall) => (rowOf(call) as { id: string }).id;

  function list(call: CloudCall) {
    const where = Object.entries(filters).map(([name, filter]) => {
      const value = call.asked(name);
      return value === undefined ? {} : filter(value);
    });
    const query: RowQuery = { under: parentOf(call), where: Object.assign({}, ...where), order };
    return call.listed(kind, query, limit, (rows) => rows.map((row) => view(row, call)));
  }

  function create(call: CloudCall) {
    const parent = parentOf(call);
    const project_id = under ? call.store.place(parent)?.project : parent;
    const row = complete(call, readNew(fields, call.body), null);
    return created(
      view(call.store.insert(kind, parent, { project_id, ...row } as unknown as Partial<RowOf<K>>), call),
    );
  }

  function change(call: CloudCall) {
    const old = rowOf(call);
    const changes = complete(call, readChanges(fields, call.body), old);
    return view(call.store.change(kind, idOf(call), changes as Partial<RowOf<K>>), call);
  }

  function remove(call: CloudCall) {
    const id = idOf(call);
    call.store.remove(id);
    return { deleted: true, id };
  }

  const routes: Record<Verb, CloudRoutes> = {
    list: { [`GET ${path}`]: list },
    create: { [`POST ${path}`]: create },
    read: { [`GET ${path}/:item`]: (call) => view(rowOf(call), call) },
    change: { [`PATCH ${path}/:item`]: change },
    replace: { [`PUT ${path}/:item`]: change },
    remove: { [`DELETE ${path}/:item`]: remove },
  };
  return Object.assign({}, ...verbs.map((verb) => routes[verb]));
}
