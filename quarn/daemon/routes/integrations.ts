import { connectionName } from '@/common/connections/toolkits.pure';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { BY_OWNER, type RunStep } from '@/common/steps/run-records';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { describeAppAction } from '@/quarn/daemon/agents/step-language.pure';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { recordRunArtifact, recordRunStep } from '@/quarn/daemon/runs/structured-turn';
import { relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';

/** How much of an action's result stays with its step. */
const MAX_RESULT_CHARS = 2_000;

/**
 * The project's accounts at other companies. Whatever is done in one of them is told in the conversation, under the
 * name of the app. Reads are no work and leave no trace there.
 */
export const integrationRoutes = routes({
  'GET /projects/:projectId/integrations': relayed('reference_user_id', 'toolkit'),
  'GET /projects/:projectId/integrations/apps': relayed(),
  'GET /projects/:projectId/integrations/search': relayed('q', 'toolkit', 'limit'),
  'GET /projects/:projectId/integrations/:toolkit/tools': relayed(),

  'POST /projects/:projectId/integrations/connect': told(recordConnect),
  'POST /projects/:projectId/integrations/:tool/execute': told((call, result, { arguments: sent }) =>
    record(call, executed(call.tool, sent, result), result),
  ),
  'DELETE /projects/:projectId/integrations/:connectionId': told((call, result) =>
    record(call, disconnected(call.connectionId), result),
  ),
});

type Fields = Record<string, unknown>;

/** Has the cloud do it, and tells of it. */
function told<Name extends string>(
  tell: (call: Call<'projectId' | Name>, result: UpstreamResult, sent: Fields) => void,
): Answer<'projectId' | Name> {
  return async (call) => {
    const { response, upstream, method, segments } = call;
    const body = method === 'POST' ? await sentFields(call) : {};
    const sent = method === 'POST' ? body : undefined;
    const result = await upstream.call({ method, path: upstreamPath(...segments), body: sent, changes: [] });
    try {
      tell(call, result, body);
    } catch (error) {
      console.error('[Brimlet Code] An action in a connected app was not recorded:', error);
    }
    relayUpstream<unknown>(response, result);
  };
}

type Deed = Pick<RunStep, 'title' | 'refId' | 'input' | 'output'>;

/** Tells of a deed without making the caller wait for it. */
function record({ daemon, run, projectId }: Call<'projectId'>, deed: Deed, result: UpstreamResult): void {
  void recordRunStep(daemon.outbox, run?.id, projectId, {
    type: 'app_action',
    refType: 'connection',
    status: result.ok ? 'completed' : 'failed',
    ...deed,
    ...(!result.ok && { error: result.errorMessage }),
  }).catch(() => {});
}

const executed = (tool: string, sent: unknown, result: UpstreamResult): Deed => ({
  title: describeAppAction(tool),
  refId: tool,
  input: { tool, action: 'execute', arguments: sent },
  ...(result.ok && { output: { result: summarizeResult(result.data) } }),
});

const disconnected = (connectionId: string): Deed => ({
  title: 'Disconnect an app',
  refId: connectionId,
  input: { connectionId, action: 'disconnect' },
});

/** Only the owner can give consent, so the page that asks for it goes into the conversation. */
function recordConnect(call: Call<'projectId'>, result: UpstreamResult, sent: Fields): void {
  const { daemon, run, projectId, internal } = call;
  const toolkit = typeof sent.toolkit === 'string' ? sent.toolkit : '';
  const app = connectionName(toolkit);
  const about = { refId: toolkit, input: { toolkit, action: 'connect' } };
  record(call, { title: `Connect ${app}`, ...about }, result);
  const url = result.ok ? connectUrlOf(result.data) : undefined;
  if (!url) return;
  void recordRunArtifact(daemon.outbox, run?.id, projectId, {
    kind: 'url',
    location: 'cloud',
    title: `Finish connecting ${app}`,
    url,
    refType: 'connection',
    refId: toolkit,
    data: { toolkit, action: 'connect', ...(internal && { agent: BY_OWNER }) },
  }).catch(() => {});
}

/** A short text of what came back; the whole answer can be very large. */
export function summarizeResult(data: unknown): string | undefined {
  if (data === undefined || data === null) return undefined;
  const text = typeof data === 'string' ? data : JSON.stringify(data, null, 2);
  return text.length > MAX_RESULT_CHARS ? `${beginningOf(text, MAX_RESULT_CHARS)}…` : text;
}

const LINK_KEYS = ['oauth', 'redirect', 'connect', 'auth'].flatMap((name) => [`${name}_url`, `${name}Url`]);

/** Where the owner gives consent, whichever shape the answer has. */
export function connectUrlOf(answer: unknown): string | undefined {
  if (!isRecord(answer)) return undefined;
  return [answer, recordOf(answer.data)]
    .flatMap((record) => [...LINK_KEYS, 'url'].map((key) => record[key]))
    .find((value): value is string => typeof value === 'string' && /^https?:\/\//i.test(value));
}
