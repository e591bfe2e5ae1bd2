/** The connection did not happen: a state of the network, not a fault of the app. */
const NETWORK_CODES: ReadonlySet<unknown> = new Set([
  'ECONNREFUSED',
  'ECONNRESET',
  'ECONNABORTED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENETDOWN',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EPIPE',
  'ETIMEDOUT',
  'EPROTO',
  'ERR_SOCKET_CONNECTION_TIMEOUT',
]);

/** How far wrapped causes and joined errors are followed; also ends a cause that leads back to itself. */
const MAX_DEPTH = 8;

/** The transport code inside an error, however deep it was wrapped. */
export function networkErrorCode(error: unknown, depth = 0): string | undefined {
  if (depth > MAX_DEPTH || typeof error !== 'object' || error === null) return undefined;
  const { code, errors, cause } = error as { code?: unknown; errors?: unknown; cause?: unknown };
  if (NETWORK_CODES.has(code)) return code as string;
  if (Array.isArray(errors) && errors.length > 0) {
    // A host with several addresses fails once for each; one other failure among them is a fault.
    const codes = errors.map((member) => networkErrorCode(member, depth + 1));
    return codes.every(Boolean) ? codes[0] : undefined;
  }
  return cause ? networkErrorCode(cause, depth + 1) : undefined;
}

export function isTransientNetworkError(error: unknown): boolean {
  return networkErrorCode(error) !== undefined;
}

/** One line that names the error and where it came from. */
export function describeError(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const frame = error.stack?.split('\n')[1]?.trim();
  return `${error.name}: ${error.message}${frame ? ` (${frame})` : ''}`;
}
