import type { ApiFetchRequest, ApiFetchResult, QuarnError } from '@/common/daemon/envelope';
import { isRecord, jsonOrText } from '@/common/daemon/json.pure';
import type { DaemonLine } from '@/common/daemon/routes';
import { partsOf, router } from '@/common/router.pure';

const PUBLISH = 'POST /projects/:projectId/deploy' satisfies DaemonLine;
const findPublish = router([{ [PUBLISH]: PUBLISH }]);

/** The path of the daemon's API that a page means: "projects", "/projects" and "/v1/projects" are one. */
function daemonPath(path: string): string {
  const absolute = path.startsWith('/') ? path : `/${path}`;
  return absolute === '/v1' || absolute.startsWith('/v1/') ? absolute : `/v1${absolute}`;
}

/** Path and query as they are sent. Named parameters replace the ones written into the path. */
export function requestTarget(path: string, query: ApiFetchRequest['query'] = {}): string {
  const url = new URL(daemonPath(path), 'http://daemon');
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined && value !== null) url.searchParams.set(name, String(value));
  }
  return url.pathname + url.search;
}

/** The project whose production button the user pressed with this call, if it is such a call. */
export function pressedProductionDeploy({ path, method, body }: ApiFetchRequest): string | undefined {
  const [, ...parts] = partsOf(daemonPath(path));
  const found = findPublish((method ?? 'POST').toUpperCase(), parts);
  return isRecord(body) && body.prod === true ? found?.params.projectId : undefined;
}

/** Turns the daemon's reply into what a page gets: the bare value, or an error that can be shown. */
export function readReply(reply: { ok: boolean; status: number; text: string }): ApiFetchResult {
  const { ok, status, text } = reply;
  const body = jsonOrText(text);
  if (ok) return { ok, status, data: isRecord(body) && 'data' in body ? body.data : body };
  if (isRecord(body) && body.error) return { ok, status, error: body.error as QuarnError };
  const said = isRecord(body) && typeof body.message === 'string' && body.message.trim() ? body.message : '';
  const message = said || "Something went wrong and Brimlet couldn't say what.";
  return { ok, status, error: { code: 'internal', message, details: text } };
}
