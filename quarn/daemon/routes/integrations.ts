import { connectionName } from '@/common/connections/toolkits.pure';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import type { RunStep } from '@/common/steps/run-records';
import { describeAppAction } from '@/quarn/daemon/agents/step-language.pure';
import { recordRunArtifact, recordRunStep } from '@/quarn/daemon/runs/structured-turn';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';

/** How much of an action's result stays with its step. */
const MAX_RESULT_CHARS = 2_000;

/** Reads, and the parameters each passes on. They are no work and leave no trace in the conversation. */
const READS: Partial<Record<string, string[]>> = {
  '': ['reference_user_id', 'toolkit'],
  apps: [],
  search: ['q', 'toolkit', 'limit'],
  '*/tools': [],
};

/**
 * The project's accounts at other companies. Whatever is done in one of them is told in the conversation, under the
 * name of the app.
 */
export const handleIntegrations: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, projectId, area, name, part, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'integrations' || more) return false;

  if (method === 'GET') {
    const passedOn = READS[part ? `*/${part}` : (name ?? '')];
    if (!passedOn) return false;
    const picked = passedOn.length > 0 ? pickQuery(query, ...passedOn) : undefined;
    return relay(context, { query: picked });
  }
  const verb = `${method} ${part ?? (method === 'POST' ? name : '')}`;
  if (!name || !(verb === 'POST connect' || verb === 'POST execute' || verb === 'DELETE ')) return false;
  if (verb === 'POST connect' && part) return false;
  if (method === 'POST' && (await refuseUnreadableBody(context))) return true;

  const body = method === 'POST' ? await readFields(request) : undefined;
  const result = await context.upstream.call({ method, path: upstreamPath(...segments), body });
  try {
    if (verb === 'POST connect') recordConnect(context, projectId, body?.toolkit, result);
    else if (verb === 'POST execute')
      record(context, projectId, executed(name, body?.arguments, result), result);
    else record(context, projectId, disconnected(name), result);
  } catch (error) {
    console.error('[Brimlet Code] An action in a connected app was not recorded:', error);
  }
  relayUpstream(response, result);
  return true;
};

type Deed = Pick<RunStep, 'title' | 'refId' | 'input' | 'output'>;

/** Tells of a deed without making the caller wait for it. */
function record({ run }: RouteContext, projectId: string, deed: Deed, result: UpstreamResult): void {
  void recordRunStep(run?.id, projectId, {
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
function recordConnect(
  context: RouteContext,
  projectId: string,
  named: unknown,
  result: UpstreamResult,
): void {
  const toolkit = typeof named === 'string' ? named : '';
  const app = connectionName(toolkit);
  const about = { refId: toolkit, input: { toolkit, action: 'connect' } };
  record(context, projectId, { title: `Connect ${app}`, ...about }, result);
  const url = result.ok ? connectUrlOf(result.data) : undefined;
  if (!url) return;
  void recordRunArtifact(context.run?.id, projectId, {
    kind: 'url',
    location: 'cloud',
    title: `Finish connecting ${app}`,
    url,
    refType: 'connection',
    refId: toolkit,
    data: { toolkit, action: 'connect' },
  }).catch(() => {});
}

/** A short text of what came back; the whole answer can be very large. */
export function summarizeResult(data: unknown): string | undefined {
  if (data === undefined || data === null) return undefined;
  const text = typeof data === 'string' ? data : JSON.stringify(data, null, 2);
  return text.length > MAX_RESULT_CHARS ? `${text.slice(0, MAX_RESULT_CHARS)}…` : text;
}

const LINK_KEYS = ['oauth', 'redirect', 'connect', 'auth'].flatMap((name) => [`${name}_url`, `${name}Url`]);

/** Where the owner gives consent, whichever shape the answer has. */
export function connectUrlOf(answer: unknown): string | undefined {
  if (!isRecord(answer)) return undefined;
  return [answer, recordOf(answer.data)]
    .flatMap((record) => [...LINK_KEYS, 'url'].map((key) => record[key]))
    .find((value): value is string => typeof value === 'string' && /^https?:\/\//i.test(value));
}
