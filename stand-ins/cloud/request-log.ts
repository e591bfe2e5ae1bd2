/**
 * Keeps the latest requests in memory, numbered in order of arrival. Adding one masks secret
 * headers and body fields before it is stored, so listing has only to filter by number and path.
 */
export interface SeenRequest {
  n: number;
  at: string;
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  body: unknown;
  status: number;
  ms: number;
}

const KEPT = 2000;
const SECRETS =
  /^(password|credentials?|(access|refresh|consume|bot|verify)_?token|client_?secret|webhook_?secret|code_?verifier|auth_?code|api_?key)$/i;
/** Variables of an app, such as SLACK_BOT_TOKEN. */
const SECRET_VARIABLES = /^[A-Z][A-Z\d_]*_(TOKEN|SECRET|KEY)$/;

const shortened = (value: string) => (value.length > 24 ? `${value.slice(0, 20)}…` : value);

/**
 * Builds a masked copy and leaves the given body as it was. An empty value stays visible: {
 * api_key: 'x', user: { password: '' } } becomes { api_key: '••••', user: { password: '' } }.
 */
function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [
      key,
      (SECRETS.test(key) || SECRET_VARIABLES.test(key)) && entry ? '••••' : withoutSecrets(entry),
    ]),
  );
}

/** The last requests this server saw, for tests and for finding out what the app really sends. */
export class RequestLog {
  private seen: SeenRequest[] = [];
  private count = 0;

  add(request: Omit<SeenRequest, 'n'>): void {
    const headers = Object.fromEntries(
      Object.entries(request.headers).map(([name, value]) => [
        name,
        /authorization|apikey|secret|cookie/.test(name) ? shortened(value) : value,
      ]),
    );
    this.count += 1;
    this.seen.push({ ...request, n: this.count, headers, body: withoutSecrets(request.body) });
    // Entry 2001 pushes out number 1; the others keep their numbers.
    if (this.seen.length > KEPT) this.seen = this.seen.slice(-KEPT);
  }

  /** Requests after a number, whose path holds the given text. */
  list({ after = 0, path = '' }: { after?: number; path?: string } = {}): SeenRequest[] {
    return this.seen.filter((request) => request.n > after && request.path.includes(path));
  }

  /**
   * The count runs on, so a number noted earlier still works as "after".
   */
  clear(): void {
    this.seen = [];
  }
}
