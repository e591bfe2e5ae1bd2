'use client';

import type { StartedJob } from '@/common/apps/builds';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { useBusyWith, useFailure } from '@/src/components/kit';

export type Sent<T> = { data: T } | { error: string };

/** Changes something of an app; what went wrong stays until the next try. */
export function useAppAction() {
  const [busy, during] = useBusyWith();
  const [error, setError] = useFailure('Mobile app');
  /** `busy` is the name of what is under way. */
  const send = async <T>(name: string, asked: Promise<ApiFetchResult<T>>): Promise<Sent<T>> => {
    setError(null);
    const answer = await during(name, asked);
    if (answer.ok) return { data: answer.data };
    const reason = answer.error.message || 'That didn’t work. Try again.';
    setError(reason);
    return { error: reason };
  };
  return { send, busy, error, forget: () => setError(null) };
}

/** Often enough that a log seems to be written before one's eyes. */
const FOLLOW_MS = 1_000;

type Job = Pick<StartedJob, 'status'>;

/** For a list of jobs: as long as one runs, it is read from second to second. */
export const FOLLOWED = {
  refreshMs: (list: { builds?: Job[]; jobs?: Job[] } | null) =>
    (list?.builds ?? list?.jobs)?.some(({ status }) => status === 'running') ? FOLLOW_MS : 10 * FOLLOW_MS,
};
