'use client';

import { useSyncExternalStore } from 'react';
import { isAwaitingApproval, type QuarnError } from '@/common/daemon/envelope';
import type { Address, DaemonPath, GivenBy, QueryOf, RelayedBy } from '@/common/daemon/routes';
import { shownBy } from '@/common/daemon/routes/news';
import type { Schema } from '@/common/records/schema';
import { askDaemon, type ReadBy, send } from './ask-daemon';
import { quarnApi } from './desktop-api';
import { shouldUseLocalWorkItems } from './local-board';
import { type SharedReadOptions, useSharedRead } from './shared-read';

interface FetchOptions<T> extends Pick<SharedReadOptions<T>, 'refreshMs' | 'keepsLast'> {
  /** False: read nothing now. */
  enabled?: boolean;
}

export interface QuarnFetchOptions<T = unknown> extends FetchOptions<T> {
  reads?: Schema<T>;
  method?: string;
  body?: unknown;
  query?: Record<string, unknown>;
}

export interface QuarnFetchState<T> {
  /** The last good answer; it stays while a refresh runs or fails. */
  data: T | null;
  error: QuarnError | null;
  loading: boolean;
  refreshing: boolean;
  /** The daemon waits for the owner's approval: reload once they have decided. */
  awaitingApproval: boolean;
  reload: () => void;
  /** For what this page knows before the next reading. */
  change(how: (known: T) => T): void;
}

/** An address, or nothing to read now. */
type Read<P extends DaemonPath> = Address<P> | null | undefined | '' | false;

type Options<L, T> = FetchOptions<T> & { query?: QueryOf<L> };

/** Reads a route of the local daemon. Every component that reads the same shares one request and one clock. */
export function useQuarnFetch<T extends RelayedBy<`GET ${P}`>, P extends DaemonPath>(
  path: Read<P>,
  options: Options<`GET ${P}`, T> & ReadBy<T>,
): QuarnFetchState<T>;
export function useQuarnFetch<P extends DaemonPath>(
  path: Read<P>,
  options?: Options<`GET ${P}`, GivenBy<`GET ${P}`>> & { reads?: undefined },
): QuarnFetchState<GivenBy<`GET ${P}`>>;
export function useQuarnFetch(
  path: string | null | undefined | false,
  options: QuarnFetchOptions = {},
): QuarnFetchState<unknown> {
  const { enabled = true, refreshMs, keepsLast, reads, ...request } = options;
  const available = useQuarnAvailable();
  const isRead = path && enabled && (available || shouldUseLocalWorkItems(path));
  const { error, ...state } = useSharedRead<unknown, QuarnError & { status?: number }>(
    isRead ? `quarn ${JSON.stringify([path, request])}${reads ? ` as ${nameOf(reads)}` : ''}` : null,
    async () => {
      const { ok, status, data, error: failure } = await send({ path: path || '', reads, ...request });
      if (!ok) throw { ...failure, status };
      return data;
    },
    { about: (path && shownBy(path, request)) || null, refreshMs, keepsLast },
  );
  const awaitingApproval = error ? isAwaitingApproval({ status: error.status, error }) : false;
  return { ...state, error, awaitingApproval };
}

const names = new WeakMap<object, number>();
let named = 0;

/** Two ways to read one address are two answers. */
function nameOf(schema: object): number {
  const name = names.get(schema) ?? ++named;
  names.set(schema, name);
  return name;
}

/** For everything that changes something: one call, one answer, never an exception for a refusal. */
export const useQuarnAction = () => askDaemon;

const NEVER = () => () => {};

/** Whether this page runs in the desktop app. The server can't know: the first render says no. */
export function useQuarnAvailable(): boolean {
  return useSyncExternalStore(
    NEVER,
    () => quarnApi() !== undefined,
    () => false,
  );
}
