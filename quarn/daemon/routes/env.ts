import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord } from '@/common/daemon/json.pure';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readJsonBody } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';
import { forgetShipped } from '@/quarn/daemon/shipping/deploy-budget';
import { placeOf } from './question-place';

/**
 * The settings with which published apps run. The cloud keeps them in the clear; a page or a shell sees them masked, and one
 * value in the clear only once the owner allowed it.
 */
export const handleEnv: RouteHandler = async (request, response, context) => {
  const target = targetOf(context);
  if (!target) return false;
  const { method } = context;
  if (method === 'GET' && !target.key) relayMasked(response, await call(context, target));
  else if (method === 'POST' && !target.key) await save(request, response, context, target);
  else if (method === 'GET' && target.key) await reveal(response, context, target, target.key);
  else if (method === 'DELETE' && target.key) await remove(response, context, target, target.key);
  else return false;
  return true;
};

interface Target {
  projectId: string;
  /** Named in the path: then the app's whole environment lies outside the daemon's part of the cloud API. */
  appId?: string;
  key?: string;
}

function targetOf({ segments }: RouteContext): Target | undefined {
  const [family, projectId, area, ...rest] = segments;
  if (family !== 'projects' || !projectId) return undefined;
  if (area === 'env' && rest.length <= 1) return { projectId, key: rest[0] };
  const [appId, part, key, more] = rest;
  return area === 'web-apps' && appId && part === 'envs' && more === undefined
    ? { projectId, appId, key }
    : undefined;
}

function call(
  { upstream, query }: RouteContext,
  { projectId, appId, key }: Target,
  request: { method?: string; body?: unknown } = {},
): Promise<UpstreamResult> {
  if (appId)
    return upstream.callAbsolute(upstreamPath('projects', projectId, 'web-apps', appId, 'envs'), request);
  const path = upstreamPath('projects', projectId, 'env', ...(key ? [key] : []));
  return upstream.call({ path, query: pickQuery(query, 'webAppId', 'environment'), ...request });
}

async function save(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  target: Target,
): Promise<void> {
  if (await refuseUnreadableBody(context)) return;
  const body = await readJsonBody(request);
  // The answer lists every variable, not only those that were sent.
  relayMasked(response, await call(context, target, { method: 'POST', body }));
  forgetShipped();
}

async function reveal(
  response: ServerResponse,
  context: RouteContext,
  target: Target,
  key: string,
): Promise<void> {
  const allowed = await passGate(context, {
    action: 'env.get',
    projectId: target.projectId,
    summary: `Show the value of "${key}"`,
    ...aboutApp(context, target),
  });
  if (!allowed) return;
  const answer = await call(context, target);
  if (!target.appId || !answer.ok) return relayUpstream(response, answer);
  const entry = entriesOf(answer.data).find((variable) => variable.key === key);
  if (!entry) return sendError(response, 'bad_request', `This app has no variable named "${key}".`, 404);
  const { description, isSecret } = entry;
  const data = { value: productionValue(entry) ?? null, previewValue: previewValue(entry) ?? null };
  if (data.value === null && data.previewValue === null) {
    const message = `The value of "${key}" can't be read right now, so it can't be changed either. Try again later.`;
    return sendError(response, 'upstream_error', message, 502);
  }
  const hasPreviewOverride = isOverridden(entry);
  relayUpstream(response, { ...answer, data: { ...data, hasPreviewOverride, description, isSecret } });
}

async function remove(
  response: ServerResponse,
  context: RouteContext,
  target: Target,
  key: string,
): Promise<void> {
  const allowed = await passGate(context, {
    action: 'env.delete',
    projectId: target.projectId,
    summary: `Delete the variable "${key}"`,
    ...aboutApp(context, target),
  });
  if (!allowed) return;
  const { projectId, appId: webAppId } = target;
  const query = { ...pickQuery(context.query, 'webAppId', 'environment'), ...(webAppId && { webAppId }) };
  const path = upstreamPath('projects', projectId, 'env', key);
  relayUpstream(response, await context.upstream.call({ path, method: 'DELETE', query }));
  forgetShipped();
}

const aboutApp = (context: RouteContext, { projectId, appId }: Target) => ({
  details: { environment: context.query.get('environment') },
  where: placeOf(context, projectId, appId ?? context.query.get('webAppId')),
});

interface Variable {
  key?: string;
  value?: unknown;
  previewValue?: unknown;
  valuesByTarget?: Partial<Record<string, unknown>>;
  description?: unknown;
  isSecret?: unknown;
  hasPreviewOverride?: unknown;
}

/** None where the cloud names the variable alone, which isn't the same as an empty one. */
const productionValue = ({ valuesByTarget = {}, value }: Variable): unknown =>
  Object.keys(valuesByTarget).length > 0 ? valuesByTarget.production : value;

const previewValue = ({ valuesByTarget, previewValue }: Variable): unknown =>
  valuesByTarget?.preview ?? valuesByTarget?.development ?? previewValue;

function isOverridden(entry: Variable): boolean {
  const preview = previewValue(entry) ?? null;
  return Boolean(
    entry.hasPreviewOverride ?? (preview !== null && preview !== (productionValue(entry) ?? '')),
  );
}

const entriesOf = (data: unknown): Variable[] => {
  const list = isRecord(data) ? data.envs : data;
  return Array.isArray(list) ? list.filter(isRecord) : [];
};

/** Only what is named here goes on: a field that the cloud adds one day could hold a value too. */
function relayMasked(response: ServerResponse, answer: UpstreamResult): void {
  const mask = (entry: Variable) => ({
    key: entry.key,
    description: entry.description ?? null,
    isSecret: Boolean(entry.isSecret),
    hasPreviewOverride: isOverridden(entry),
    masked: maskEnvironmentValue(productionValue(entry)),
    previewMasked: maskEnvironmentValue(previewValue(entry)),
  });
  relayUpstream(response, answer.ok ? { ...answer, data: entriesOf(answer.data).map(mask) } : answer);
}

/** Tells two values apart, and neither a value nor how long a long one is. */
function maskEnvironmentValue(value: unknown): string {
  if (typeof value !== 'string' || value === '') return '';
  const characters = [...value];
  if (characters.length <= 4) return '••••';
  const bullets = '•'.repeat(Math.min(Math.max(characters.length - 4, 4), 8));
  return `${characters.slice(0, 2).join('')}${bullets}${characters.slice(-2).join('')}`;
}
