/*
 * Sends one page request to the daemon and always answers with a result object, turning a missing
 * daemon or a failed request into a `not_connected` error.
 */
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { messageOf } from '@/common/text/error-message.pure';
import type { QuarnDaemon } from '@/quarn/daemon/server/server';
import { pressedProductionDeploy, readReply, requestTarget } from './api-fetch.pure';

export const DAEMON_NOT_RUNNING = 'Brimlet Code daemon not running.';

/** The pages' one road to the daemon. It carries the app's own key, so that they never hold one. */
export async function apiFetch(
  daemon: QuarnDaemon | undefined,
  request: ApiFetchRequest,
): Promise<ApiFetchResult> {
  if (!daemon) return notConnected(DAEMON_NOT_RUNNING);
  const { path, query, body } = request;
  const project = pressedProductionDeploy(request);
  // Done before the request goes out; the function it returns runs in `finally`, so also after a
  // failure.
  const dropPress = project ? daemon.parts.approvals.preApprove('deploy.prod', project) : undefined;
  try {
    // A press needs a body, so it defaults to POST here as in `pressedProductionDeploy`.
    const method = request.method ?? (body === undefined ? 'GET' : 'POST');
    return readReply(await daemon.requestSelf({ path: requestTarget(path, query), method, body }));
  } catch (error) {
    return notConnected(messageOf(error));
  } finally {
    dropPress?.();
  }
}

/**
 * Status 0 means that no reply was read.
 */
const notConnected = (message: string): ApiFetchResult => ({
  ok: false,
  status: 0,
  error: { code: 'not_connected', message },
});
