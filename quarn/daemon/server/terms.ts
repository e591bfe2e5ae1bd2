import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Relayed } from '@/common/daemon/routes/line';

declare const gives: unique symbol;
declare const takes: unique symbol;

/** The answer to a request, which takes what its line says that it gives. */
export interface TypedResponse<in T> extends ServerResponse {
  readonly [gives]?: (data: T) => void;
}

/** A request whose body has the fields of its line, as far as whoever sent it kept to that. */
export interface TypedRequest<out T> extends IncomingMessage {
  readonly [takes]?: T;
}

/** What may be sent as an answer: what the cloud says is read by whoever gets it. */
export type Sendable<T> = T extends Relayed<unknown> ? unknown : T;

/** The fields of a body by the names of its line. A function for many routes may ask for any. */
export type Fields<T> = { [Name in T extends T ? keyof T & string : never]?: unknown };
