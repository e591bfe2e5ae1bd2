'use client';

import { useState } from 'react';
import type { StartedJob } from '@/common/apps/builds';
import { useBusyWith } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

export const appPath = (appId: string, rest: string) => `/apps/${encodeURIComponent(appId)}/${rest}`;

export type Sent<T> = { data: T } | { error: string };

/** Changes something of an app; what went wrong stays until the next try. */
export function useAppAction(appId: string) {
  const call = useQuarnAction();
  const [busy, during] = useBusyWith();
  const [error, setError] = useState<string | null>(null);
  const send = async <T>(method: string, path: string, body?: unknown): Promise<Sent<T>> => {
    setError(null);
    const answer = await during(path, call<T>({ path: appPath(appId, path), method, body }));
    if (answer.ok) return { data: answer.data };
    const reason = answer.error.message || 'That didn’t work. Try again.';
    setError(reason);
    return { error: reason };
  };
  return { send, busy, error, forget: () => setError(null) };
}

/** Often enough that a log seems to be written before one's eyes. */
const FOLLOW_MS = 1_000;

interface Job extends Partial<StartedJob> {
  id: string;
  status: 'running' | 'succeeded' | 'failed' | 'cancelled';
}

interface JobList<T> {
  builds?: T[];
  jobs?: T[];
}

const jobsIn = <T>(list: JobList<T> | null): T[] | null => list?.builds ?? list?.jobs ?? null;

/** An app's jobs of one kind, the newest first, as long as one runs from second to second. */
export function useJobs<T extends Job>(appId: string, path: string) {
  const { data, error, reload } = useQuarnFetch<JobList<T>>(appPath(appId, path), {
    refreshMs: (list) =>
      jobsIn(list)?.some(({ status }) => status === 'running') ? FOLLOW_MS : 10 * FOLLOW_MS,
  });
  return { jobs: jobsIn(data), error, reload };
}
