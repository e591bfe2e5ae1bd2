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
