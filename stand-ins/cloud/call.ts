import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import type { CloudCaller } from './caller';
import type { Cloud } from './cloud';
import { badRequest, notFound, unauthorized } from './failure';
import { type Body, pick } from './fields';
import type { DeviceRow, RowOf, UserRow } from './rows';
import type { RowQuery } from './store';

/** One request while it is answered: what it asks, who asks, and what of the records they may see. */
export class CloudCall {
  constructor(
    readonly cloud: Cloud,
    readonly request: IncomingMessage,
    readonly path: string,
    readonly params: Record<string, string>,
    readonly query: URLSearchParams,
    readonly body: Body,
    /** The body as it came, where a route doesn't take JSON. */
    readonly bytes: Buffer,
    readonly caller: CloudCaller | null,
  ) {}

  get store() {
    return this.cloud.store;
  }

  get headers(): IncomingHttpHeaders {
    return this.request.headers;
  }

  /** The fields of a form, where a route takes the body as it came. */
  async form(refusal: string): Promise<FormData> {
    const headers = { 'content-type': this.headers['content-type'] ?? '' };
    try {
      return await new Response(new Uint8Array(this.bytes), { headers }).formData();
    } catch {
      throw badRequest(refusal);
    }
  }

  get who(): CloudCaller {
    if (!this.caller) throw unauthorized();
    return this.caller;
  }

  get user(): UserRow {
    return this.who.user;
  }

  /** The computer whose bridge sign-in sent this; rows of a computer can't be written without one. */
  get device(): DeviceRow {
    const { device } = this.who;
    if (!device) throw badRequest('Only a computer that is signed in to the bridge can do this.');
    return device;
  }

  param(name: string): string {
    const value = this.params[name];
    if (value === undefined) throw new Error(`The route has no segment "${name}".`);
    return value;
  }

  /** A query value; an empty one and the word "null" count as absent. */
  asked(...names: string[]): string | undefined {
    for (const name of names) {
      const value = this.query.get(name);
      if (value && value !== 'null') return value;
    }
    return undefined;
  }

  /** A whole number of the query, never below 0. */
  askedNumber(name: string, initial: number): number {
    const value = this.asked(name);
    if (value === undefined) return initial;
    if (!/^\d{1,15}$/.test(value)) throw badRequest(`"${name}" must be a whole number.`);
    return Number(value);
  }

  window(limit: number): { limit: number; offset: number } {
    return {
      limit: Math.min(this.askedNumber('limit', limit), Math.max(limit, 500)),
      offset: this.askedNumber('offset', 0),
    };
  }

  /** The rows of a list that a request asks for; with `withTotal=1` they come with how many there are in all. */
  listed<K extends string, V>(kind: K, query: RowQuery, limit: number, views: (rows: RowOf<K>[]) => V[]) {
    const window = this.window(limit);
    const items = views(this.store.list(kind, { ...query, ...window }));
    return this.asked('withTotal') === '1'
      ? { items, total: this.store.count(kind, query), ...window }
      : items;
  }

  /** `page` and `limit`, for the lists that come with their total. */
  paged<T>(limit: number, total: number, rows: (window: { limit: number; offset: number }) => T[]) {
    const page = Math.max(this.askedNumber('page', 1), 1);
    const size = Math.min(Math.max(this.askedNumber('limit', limit), 1), 500);
    return { data: rows({ limit: size, offset: (page - 1) * size }), total, page, limit: size };
  }

  /** The record, when this user may see it; to anybody else it doesn't exist. */
  need<K extends string>(kind: K, id: string): RowOf<K> {
    const row = this.store.get(kind, id);
    if (!row || !this.maySee(id)) throw notFound(kind);
    return row;
  }

  maySee(id: string): boolean {
    const root = this.store.root(id);
    if (root?.kind === 'user') return root.id === this.user.id;
    if (root?.kind !== 'organization') return false;
    return this.store.count('member', { under: root.id, where: { user_id: this.user.id } }) > 0;
  }

  /** The record that a segment of the path names, which must stand directly below the given one. */
  needBelow<K extends string>(kind: K, parent: string, id: string): RowOf<K> {
    const row = this.store.get(kind, id);
    // Some kinds are named after their list.
    if (!row || this.store.place(id)?.parent !== parent) throw notFound(kind.replace(/s$/, ''));
    return row;
  }

  /** The project a request is about: named by it, else the one its sender works in. */
  get project(): string {
    const sent = pick(this.body, 'project', 'projectId');
    const named =
      this.params.project ??
      this.asked('project', 'projectId', 'project_id') ??
      (typeof sent === 'string' && sent ? sent : this.who.project);
    if (!named) throw badRequest('Choose a project first.');
    return this.need('project', named).id;
  }

  /** The organizations that this user belongs to, oldest first. */
  get organizations(): string[] {
    return this.store
      .list('member', { where: { user_id: this.user.id } })
      .flatMap(({ id }) => this.store.place(id)?.parent ?? []);
  }
}
