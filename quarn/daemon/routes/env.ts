import { type AppVariable, type StoredVariable, StoredVariables } from '@/common/records/app-variable';
import { readAs } from '@/common/records/schema';
import type { UpstreamOptions, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { passGate } from '@/quarn/daemon/server/approvals';
import { protectSettings } from '@/quarn/daemon/server/redact.pure';
import { orGone, pickQuery, sentBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call } from '@/quarn/daemon/server/types';
import { forgetShipped } from '@/quarn/daemon/shipping/deploy-budget';
import { followRedeployed } from '@/quarn/daemon/shipping/deploy-poller';
import { placeOfQuestion } from './question-place';

/**
 * The settings with which published apps run. The cloud keeps them in the clear; a page or a shell sees them masked, and one
 * value in the clear only once the owner allowed it.
 */
export const envRoutes = routes({
  'GET /projects/:projectId/env': list,
  'POST /projects/:projectId/env': save,
  'GET /projects/:projectId/env/:key': reveal,
  'DELETE /projects/:projectId/env/:key': remove,

  // An app's whole environment lies outside the daemon's part of the cloud API.
  'GET /projects/:projectId/web-apps/:appId/envs': list,
  'POST /projects/:projectId/web-apps/:appId/envs': save,
  'GET /projects/:projectId/web-apps/:appId/envs/:key': reveal,
  'DELETE /projects/:projectId/web-apps/:appId/envs/:key': remove,
});

type EnvCall = Call<'projectId'> & { readonly appId?: string };
type VariableCall = EnvCall & Call<'key'>;

function ask<T = unknown>(
  { upstream, query, projectId, appId }: EnvCall,
  request: UpstreamOptions<T> = {},
  key?: string,
): Promise<UpstreamResult<T>> {
  if (appId)
    return upstream.callAbsolute(upstreamPath('projects', projectId, 'web-apps', appId, 'envs'), request);
  const path = upstreamPath('projects', projectId, 'env', ...(key ? [key] : []));
  return upstream.call({ path, query: pickQuery(query, 'webAppId', 'environment'), ...request });
}

async function list(call: EnvCall): Promise<void> {
  relayMasked(call.response, await ask(call, { reads: StoredVariables }));
}

async function save(call: EnvCall): Promise<void> {
  const body = await sentBody(call);
  // The answer lists every variable, not only those that were sent.
  const answer = await ask(call, { method: 'POST', body, changes: [] });
  // They are saved, whatever it says of them.
  relayMasked(
    call.response,
    answer.ok ? { ...answer, data: readAs(StoredVariables, answer.data) ?? [] } : answer,
  );
  forgetShipped();
  await followRedeployed(call.daemon, call.projectId);
}

async function reveal(call: VariableCall): Promise<void> {
  const { response, projectId, appId, key } = call;
  const allowed = await passGate(call, {
    action: 'env.get',
    projectId,
    summary: `Show the value of "${key}"`,
    ...aboutApp(call),
  });
  if (!allowed) return;
  // Only the list says which are secret. An agent that is shown one may repeat it.
  const answer = await ask(call, { reads: StoredVariables });
  if (!answer.ok) return relayUpstream(response, answer);
  protect(answer.data);
  if (!appId) return relayUpstream(response, await ask(call, {}, key));
  const entry = answer.data.find((variable) => variable.key === key);
  if (!entry) throw new Refusal(`This app has no variable named "${key}".`, 404);
  const { description, isSecret } = entry;
  const data = { value: productionValue(entry) ?? null, previewValue: previewValue(entry) ?? null };
  if (data.value === null && data.previewValue === null) {
    const message = `The value of "${key}" can't be read right now, so it can't be changed either. Try again later.`;
    return sendError(response, 'upstream_error', message, 502);
  }
  const hasPreviewOverride = isOverridden(entry);
  relayUpstream(response, { ...answer, data: { ...data, hasPreviewOverride, description, isSecret } });
}

async function remove(call: VariableCall): Promise<void> {
  const { response, upstream, query, projectId, appId, key } = call;
  const allowed = await passGate(call, {
    action: 'env.delete',
    projectId,
    summary: `Delete the variable "${key}"`,
    ...aboutApp(call),
  });
  if (!allowed) return;
  const named = { ...pickQuery(query, 'webAppId', 'environment'), ...(appId && { webAppId: appId }) };
  const path = upstreamPath('projects', projectId, 'env', key);
  const answer = await upstream.call({ path, method: 'DELETE', query: named, changes: [] });
  relayUpstream(response, orGone(call, answer));
  forgetShipped();
}

const aboutApp = (call: EnvCall) => ({
  details: { environment: call.query.get('environment') },
  where: placeOfQuestion(call, call.projectId, call.appId ?? call.query.get('webAppId')),
});

const productionValue = ({ valuesByTarget, value }: StoredVariable) =>
  Object.keys(valuesByTarget).length > 0 ? valuesByTarget.production : value;

const previewValue = ({ valuesByTarget, previewValue }: StoredVariable) =>
  valuesByTarget.preview ?? valuesByTarget.development ?? previewValue;

function isOverridden(entry: StoredVariable): boolean {
  const preview = previewValue(entry);
  return entry.hasPreviewOverride ?? (preview !== undefined && preview !== (productionValue(entry) ?? ''));
}

/** Keeps their values out of what is told of an agent's work. */
function protect(entries: readonly StoredVariable[]): void {
  for (const { key, isSecret, value, previewValue, valuesByTarget } of entries) {
    const values = [value, previewValue, ...Object.values(valuesByTarget)];
    protectSettings(values.map((each) => ({ key, isSecret, value: each })));
  }
}

/** Only what is named here goes on: a field that the cloud adds one day could hold a value too. */
function relayMasked(response: TypedResponse<AppVariable[]>, answer: UpstreamResult<StoredVariable[]>): void {
  protect(answer.data ?? []);
  const mask = (entry: StoredVariable) => ({
    key: entry.key,
    description: entry.description,
    isSecret: entry.isSecret,
    hasPreviewOverride: isOverridden(entry),
    masked: maskEnvironmentValue(productionValue(entry)),
    previewMasked: maskEnvironmentValue(previewValue(entry)),
  });
  relayUpstream(response, answer.ok ? { ...answer, data: answer.data.map(mask) } : answer);
}

/** Tells two values apart, and neither a value nor how long a long one is. */
function maskEnvironmentValue(value = ''): string {
  if (value === '') return '';
  const characters = [...value];
  if (characters.length <= 4) return '••••';
  const bullets = '•'.repeat(Math.min(Math.max(characters.length - 4, 4), 8));
  return `${characters.slice(0, 2).join('')}${bullets}${characters.slice(-2).join('')}`;
}
