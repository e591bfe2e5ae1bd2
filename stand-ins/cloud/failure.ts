/** A request that is refused, with the status and code that callers read and a sentence for the person. */
export class Failure extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    /** Further fields inside `error`. */
    readonly details: Record<string, unknown> = {},
    /** Fields that stand beside `message`. */
    readonly beside: Record<string, unknown> = {},
  ) {
    super(message);
  }
}

export const badRequest = (message: string) => new Failure(400, 'bad_request', message);
export const unauthorized = (message = 'Sign in again to go on.') =>
  new Failure(401, 'unauthorized', message);
export const notFound = (what = 'record') =>
  new Failure(404, 'not_found', `There is no such ${what.replaceAll('_', ' ')}.`);
export const conflict = (message: string, code = 'conflict', beside = {}) =>
  new Failure(409, code, message, {}, beside);
export const notConfigured = (message: string) => new Failure(503, 'not_configured', message);

export function failureBody(failure: Failure): Record<string, unknown> {
  const { status, code, message, details, beside } = failure;
  return { ...beside, statusCode: status, message, error: { code, message, ...details } };
}
