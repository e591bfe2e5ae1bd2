import { redact } from '@/quarn/daemon/server/redact.pure';

interface Told {
  output: string;
  error?: string;
}

/** A job as others may see it: build tools print what they were given, also when that is secret. */
export const shownJob = <Job extends Told>(job: Job): Job => ({
  ...job,
  output: redact(job.output),
  ...(job.error !== undefined && { error: redact(job.error) }),
});

/** Those of an app. Whoever may see one app's jobs may not see another's. */
export const shownJobsOf = <Job extends Told & { appId: string }>(
  appId: string,
  jobs: readonly (Job | undefined)[],
): Job[] => jobs.flatMap((job) => (job?.appId === appId ? shownJob(job) : []));

export const MAX_OUTPUT = 32 * 1024;
