/** A refused or failed request to the cloud, worded for the person who reads it. */
export class CloudError extends Error {
  override name = 'CloudError';

  constructor(
    message: string,
    /** HTTP status of the refusal; null when there was no answer. */
    readonly status: number | null = null,
    readonly code?: string,
    /** What the refusal said in full. */
    readonly reply?: unknown,
  ) {
    super(message);
  }
}

/** Whether nobody answered, or only with a fault of their own, which passes by itself; a refusal doesn't. */
export function isUnanswered(error: unknown): boolean {
  const { status } = (error ?? {}) as { status?: number | null };
  return !status || (status >= 500 && status !== 501);
}

/** Nothing for what doesn't exist. A cloud that can't be asked stays a failure. */
export function unlessMissing(error: unknown): null {
  if (error instanceof CloudError && error.status === 404) return null;
  throw error;
}
