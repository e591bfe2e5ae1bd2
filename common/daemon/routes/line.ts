import type { Kind } from '@/common/daemon/kinds';
import type { IdsAmong, IdsIn, Named, Naming } from './named';

declare const relayed: unique symbol;
/** What the cloud sent and the daemon only hands on: whoever takes it reads it by its schema. */
export interface Relayed<out T> {
  readonly [relayed]?: T;
}

/**
 * What one kind of request to the daemon is about, what it takes and what it gives. At run time there are only the kinds of
 * things, and what its ids name; the types are for the compiler, which holds pages, routes and commands to them:
 *
 *     'GET /apps': shows('apps').asks<'project'>().relays<AppRecord[]>(),
 *     'POST /undo': changes('app-files').takes<{ ref?: string }>().gives<Restored>(),
 *     'POST /agent-chat': looks().takes<{ webAppId: string; message: string }>({ webAppId: 'app' }),
 *
 * An agent reaches the records of its own project alone, so whatever holds an id says which record that names.
 */
export class Line<
  out Shown extends Kind = never,
  out Changed extends Kind = never,
  out Takes = undefined,
  out Asked extends string = never,
  out Gives = unknown,
> {
  declare readonly types: { shown: Shown; changed: Changed; takes: Takes; asked: Asked; gives: Gives };

  constructor(
    readonly shows: Shown | undefined,
    readonly changes: readonly Kind[],
    /** What the ids in its body and its query name. */
    readonly named: Named = {},
    /** Whether the cloud gets credentials, too, that agents send. */
    readonly isUnmasked = false,
  ) {}

  /** The body that is sent. */
  takes = <T>(...[named]: Naming<IdsIn<T>>) => this.naming<T, Asked, Gives>(named);
  /** The names that its query may hold. */
  asks = <Name extends string>(...[named]: Naming<IdsAmong<Name>>) => this.naming<Takes, Name, Gives>(named);
  /** What the daemon itself answers. */
  gives = <T>() => this.naming<Takes, Asked, T>();
  /** What the cloud answers. */
  relays = <T>() => this.naming<Takes, Asked, Relayed<T>>();
  /**
   * Its work is to hand over a key, a file or data, which would be spoilt without what looks like a credential. In all else
   * that agents send to the cloud, credentials are masked.
   */
  unmasked = () => new Line<Shown, Changed, Takes, Asked, Gives>(this.shows, this.changes, this.named, true);

  private naming<T, Name extends string, G>(named?: Named) {
    const all = { ...this.named, ...named };
    return new Line<Shown, Changed, T, Name, G>(this.shows, this.changes, all, this.isUnmasked);
  }
}

/** Its answer tells of such things, and is read again when one was changed. */
export const shows = <K extends Kind>(kind: K): Line<K> => new Line<K>(kind, []);

/** It changes such things: whoever shows them reads them again. */
export const changes = <K extends Kind>(...kinds: K[]): Line<never, K> =>
  new Line<never, K>(undefined, kinds);

/** It changes nothing that is shown, and nobody tells when its answer would be another one. */
export const looks = (): Line => new Line<never>(undefined, []);

/** The same line for several paths, which differ in one place: `linesFor('GET /things/', ['a', 'b'], '/:id', shows(…))`. */
export const linesFor = <Before extends string, Part extends string, After extends string, L>(
  before: Before,
  parts: readonly Part[],
  after: After,
  line: L,
) =>
  Object.fromEntries(parts.map((part) => [`${before}${part}${after}`, line])) as Record<
    `${Before}${Part}${After}`,
    L
  >;
