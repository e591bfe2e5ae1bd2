import { redact } from '@/quarn/daemon/server/redact.pure';

/** A job as others may see it: build tools print what they were given, also when that is secret. */
export const shownJob = <Job extends { output: string; error?: string }>(job: Job): Job => ({
  ...job,
  output: redact(job.output),
  ...(job.error !== undefined && { error: redact(job.error) }),
});

export const MAX_OUTPUT = 32 * 1024;
