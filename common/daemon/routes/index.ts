import type { Kind } from '@/common/daemon/kinds';
import type { NamesIn } from '@/common/router.pure';
import { accountLines } from './account';
import { agentsLines } from './agents';
import { appsLines } from './apps';
import { buildsLines } from './builds';
import { businessLines } from './business';
import { cloudLines } from './cloud';
import { conversationsLines } from './conversations';
import { designLines } from './design';
import { hostedAgentsLines } from './hosted-agents';
import type { Relayed } from './line';
import { memoryLines } from './memory';
import { runsLines } from './runs';
import { shippingLines } from './shipping';
import { tasksLines } from './tasks';
import { workbenchLines } from './workbench';
import { workflowsLines } from './workflows';

/**
 * All that the daemon answers: a line for each kind of request, with what it takes, gives and changes. Pages, the routes and
 * the `brimlet` command take their types from here, so that a change of one names all that have to follow.
 */
export const DAEMON_LINES = {
  ...accountLines,
  ...agentsLines,
  ...appsLines,
  ...buildsLines,
  ...businessLines,
  ...cloudLines,
  ...conversationsLines,
  ...designLines,
  ...hostedAgentsLines,
  ...memoryLines,
  ...runsLines,
  ...shippingLines,
  ...tasksLines,
  ...workbenchLines,
  ...workflowsLines,
};

type Lines = typeof DAEMON_LINES;
export type DaemonLine = keyof Lines & string;
export type TypesOf<L> = L extends DaemonLine ? Lines[L]['types'] : never;

export type DaemonPath = DaemonLine extends infer L ? (L extends `${string} ${infer P}` ? P : never) : never;
/** The paths that answer a method. */
export type PathOf<M extends string> = DaemonPath extends infer P
  ? P extends DaemonPath
    ? `${M} ${P}` extends DaemonLine
      ? P
      : never
    : never
  : never;
/** The methods that a path answers. */
export type MethodOf<P extends string> = DaemonLine extends infer L
  ? L extends `${infer M} ${P}`
    ? M
    : never
  : never;

declare const line: unique symbol;
/** A path of the daemon with its names filled in. */
export type FilledPath<P extends string> = P extends P ? string & { readonly [line]: P } : never;
/** What can be asked for: a path as it stands in its line, or one with names that `to` has filled in. */
export type Address<P extends DaemonPath> = P extends `${string}/:${string}`
  ? FilledPath<P>
  : P | FilledPath<P>;

/** Fills in the names of a path, each encoded, so that no id can lead anywhere else: `to('/apps/:appId', { appId })`. */
export const to = <P extends DaemonPath>(
  path: P,
  names: Readonly<Record<NamesIn<P>, string>>,
): FilledPath<P> =>
  path.replace(/:(\w+)/g, (_, name: NamesIn<P>) => encodeURIComponent(names[name])) as FilledPath<P>;

/** What a request sends along. A body is needed where one of its fields is. */
export type Takes<L> = TypesOf<L>['takes'] extends infer B
  ? B extends undefined
    ? { body?: undefined }
    : Record<never, never> extends B
      ? { body?: B }
      : { body: B }
  : never;

export type QueryOf<L> = Partial<Record<TypesOf<L>['asked'], string | number | boolean | null>>;

/** The data of an answer as it comes. */
export type AnswerOf<L> = TypesOf<L>['gives'];
/** What the cloud answers through a line: to be read by its schema. */
export type RelayedBy<L> = TypesOf<L>['gives'] extends Relayed<infer T> ? T : never;
/** What the daemon itself answers. What only passes through isn't known until it is read. */
export type GivenBy<L> = TypesOf<L>['gives'] extends Relayed<unknown> ? unknown : TypesOf<L>['gives'];

export type ShownKind = Lines[DaemonLine]['types']['shown'] & Kind;
export type ChangedKind = Lines[DaemonLine]['types']['changed'] & Kind;
