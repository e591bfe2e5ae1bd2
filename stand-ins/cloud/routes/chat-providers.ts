/*
 * Handles chat services in two settings that share one catalogue but not their rows. A project
 * connects a service through a `chat_link` row, and operations on it are recorded and answered as
 * simulated. An app attaches a service through an `app_channel` row, its credentials become
 * variables of the app, and its set-up steps are worked out anew on each read from those variables
 * and from the row's `verified` list. Checking the webhook step is what writes to that list.
 */
import { anyRecord, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import {
  type CatalogChatProvider,
  CHAT_PROVIDERS,
  findProvider,
} from '@/stand-ins/cloud/catalog/chat-providers';
import { badRequest, conflict, Failure, notFound } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AppSetupStep } from '@/stand-ins/cloud/rows';
import { findVariable, setVariable } from '@/stand-ins/cloud/variables';
import { appOf } from './apps';

/** Chat services, connected for a whole project or attached to one app with a guided set-up. */

function provider(call: CloudCall): CatalogChatProvider {
  const found = findProvider(call.param('provider'));
  if (!found) throw notFound('chat service');
  return found;
}

/**
 * `connect` adds a link only when this finds none, so a project holds one link for each service
 * and finding it is the whole test for being connected.
 */
const linkOf = (call: CloudCall, id: string) =>
  call.store.first('chat_link', { under: call.project, where: { provider: id } });

function providerView(call: CloudCall, { id, label, credentials }: CatalogChatProvider) {
  const link = linkOf(call, id);
  return {
    id,
    name: label,
    kind: 'provider',
    provider: id,
    connected: Boolean(link),
    account: link ? label : null,
    credentials,
  };
}

/** One list for two readers: the catalogue of services, then the project's own channels by id. */
function all(call: CloudCall) {
  const own = call.store.list('channel', { under: call.project });
  return [
    ...CHAT_PROVIDERS.map((entry) => providerView(call, entry)),
    ...own.map(({ id, name }) => ({ id, name, kind: 'project_channel' })),
  ];
}

function connect(call: CloudCall) {
  const { id } = provider(call);
  if (Object.keys(call.body).length === 0)
    throw badRequest('Send the credential that the chat service gave you.');
  // The credential is not kept: no service is reached from here, and it is never read back.
  if (!linkOf(call, id)) call.store.insert('chat_link', call.project, { provider: id });
  // The view looks the link up afresh, so it already shows the service as connected. Connecting
  // again gives the same answer and adds nothing.
  return providerView(call, provider(call));
}

function disconnect(call: CloudCall) {
  const { id } = provider(call);
  const link = linkOf(call, id);
  // Disconnecting a service that is not connected is answered as not found, so a second call does
  // not repeat the success of the first.
  if (!link) throw notFound('connected chat service');
  call.store.remove(link.id);
  return { deleted: true, id };
}

function operate(call: CloudCall) {
  const { id, label, operations } = provider(call);
  const { operation, params } = readNew(
    { operation: required(text()), params: initially(anyRecord(), {}) },
    call.body,
  );
  // The operation is checked before the link, so a misspelt name is reported as such even on a
  // service that is not connected. Only a call that passes both checks is recorded.
  const known = operations.find((entry) => entry.operation === operation);
  if (!known) throw badRequest(`${label} has no operation "${operation}".`);
  if (!linkOf(call, id)) throw new Failure(403, 'not_linked', `${label} is not connected. Connect it first.`);
  call.store.insert('executed_action', call.project, { slug: `${id}:${operation}`, arguments: params });
  return { ok: true, result: { operation, params, simulated: true } };
}

/**
 * `requiredSteps` must match what `steps` builds: one step for each credential and one for the
 * webhook, so two credentials make 3.
 */
const catalogueView = ({ id, label, description, credentials }: CatalogChatProvider) => ({
  id,
  label,
  description,
  appTypes: ['ai-agent'],
  requiredSteps: credentials.length + 1,
  scaffold: { produces: `agent/channels/${id}.ts`, command: `eve channels add ${id}` },
});

function catalogue(call: CloudCall) {
  const type = call.asked('appType');
  // Without a type the whole catalogue is returned. As each entry lists just "ai-agent", another
  // type gives an empty list.
  return CHAT_PROVIDERS.map(catalogueView).filter(({ appTypes }) => !type || appTypes.includes(type));
}

const attached = (call: CloudCall) => call.store.list('app_channel', { under: appOf(call).id });

function attachment(call: CloudCall) {
  const id = call.param('provider');
  const row = attached(call).find(({ channelId }) => channelId === id);
  if (!row) throw notFound('attached channel');
  // The assertion rests on `attach`, which stores only ids it found in the catalogue. Dropping a
  // service from the catalogue while rows still name it would break this and `attachedView`.
  return { row, provider: findProvider(id)! };
}

function attachedView(call: CloudCall, app: string, channelId: string, createdAt: string) {
  const { label, credentials } = findProvider(channelId)!;
  // One missing variable is enough to make this false. A service without credentials counts as
  // configured, since `every` holds for an empty list.
  const configured = credentials.every(({ key }) => findVariable(call.store, app, key));
  return { channelId, label, configured, createdAt };
}

function attach(call: CloudCall) {
  const app = appOf(call);
  const { channel_id } = readNew({ channel_id: required(text()) }, call.body);
  const found = findProvider(channel_id);
  if (!found) throw notFound('chat service');
  if (attached(call).some(({ channelId }) => channelId === found.id))
    throw conflict(`${found.label} is already attached to this app.`);
  // `verified` starts empty, so the webhook step begins as still to do.
  const row = call.store.insert('app_channel', app.id, { channelId: found.id, verified: [] });
  return created(attachedView(call, app.id, found.id, row.created_at));
}

/** Credentials go to the app's variables and are never answered again. */
function configure(call: CloudCall) {
  const { provider: found } = attachment(call);
  const { values } = readNew({ values: required(anyRecord()) }, call.body);
  const app = appOf(call);
  for (const [key, value] of Object.entries(values)) {
    // A key must name one of the service's own credentials, which keeps this route from setting
    // other variables of the app. The catalogue, not the sender, decides whether the value is
    // secret.
    const credential = found.credentials.find((entry) => entry.key === key);
    if (!credential || typeof value !== 'string') throw badRequest(`${found.label} takes no value "${key}".`);
    setVariable(call.store, app.id, key, value, { isSecret: credential.secret });
  }
  return { configured: true, keys: Object.keys(values) };
}

function steps(call: CloudCall): { steps: AppSetupStep[]; env: object[] } {
  const { row, provider: found } = attachment(call);
  const app = appOf(call);
  const verified = row.verified as string[];
  // `set` tells whether a variable exists; its value stays out of the answer.
  const env = found.credentials.map((credential) => ({
    ...credential,
    set: Boolean(findVariable(call.store, app.id, credential.key)),
  }));
  // An address sent with the call goes first, then the production one, then the preview.
  const address = call.asked('deployUrl') ?? app.production_url ?? app.preview_url;
  // A step is done as soon as its variable exists, so there is nothing to verify. The id comes
  // from the key: BOT_TOKEN becomes "bot-token".
  const copies = env.map(
    ({ key, label, set }): AppSetupStep => ({
      id: key.toLowerCase().replaceAll('_', '-'),
      title: label,
      description: `Copy it from ${found.label} into the field.`,
      status: set ? 'done' : 'todo',
      verifiable: false,
    }),
  );
  // Without an address the step asks to publish first, cannot be verified and carries no `url`,
  // which `verify` relies on. The path begins with a slash, so it replaces any path that the
  // address has.
  const webhook: AppSetupStep = {
    id: 'set-webhook',
    title: 'Point the service at your app',
    description: address
      ? `Enter this address as the webhook in ${found.label}.`
      : `Publish the app first, then enter its address as the webhook in ${found.label}.`,
    status: verified.includes('set-webhook') ? 'done' : 'todo',
    verifiable: Boolean(address),
    ...(address && { url: new URL(`/eve/v1/${found.id}`, address).href }),
  };
  return { steps: [...copies, webhook], env };
}

/** A webhook counts as set once its address answers. */
async function verify(call: CloudCall) {
  const id = call.param('step');
  const { row } = attachment(call);
  // The steps are rebuilt from this same call, so a `deployUrl` sent here decides which address is
  // tried.
  const step = steps(call).steps.find((entry) => entry.id === id);
  if (!step) throw notFound('step');
  // Credential steps have no `url`, nor has the webhook before an address is known; they are
  // returned as they stand.
  if (!step.url) return step;
  // The question is only whether something answers at that path. A 400 or 401 counts as reached,
  // while a 404, a status from 500 up, a network error or ten seconds of silence does not.
  const reached = await fetch(step.url, { method: 'POST', signal: AbortSignal.timeout(10_000) }).then(
    ({ status }) => status < 500 && status !== 404,
    () => false,
  );
  // Taking the id out before adding it back keeps it in the list once. A failed check also
  // withdraws an earlier success.
  const others = (row.verified as string[]).filter((entry) => entry !== id);
  call.store.change('app_channel', row.id, { verified: reached ? [...others, id] : others });
  // `step` was built before the row changed, so its status has to be replaced here.
  return { ...step, status: reached ? 'done' : 'todo' };
}

const PROVIDER = 'Q/projects/:project/channels/:provider';
const ATTACHED = '/apps/:app/channels';

export const cloudChatProviderRoutes: CloudRoutes = {
  'GET Q/projects/:project/channels': all,
  [`GET ${PROVIDER}`]: (call) => providerView(call, provider(call)),
  [`GET ${PROVIDER}/operations`]: (call) =>
    provider(call).operations.map(({ operation, description, required }) => ({
      operation,
      description,
      params: {
        type: 'object',
        properties: Object.fromEntries(required.map((name) => [name, { type: 'string' }])),
        required,
      },
    })),
  [`POST ${PROVIDER}/connect`]: connect,
  // A missing link is reported inside a normal answer and not thrown as a failure. Only the link
  // is looked at; the service is not contacted.
  [`POST ${PROVIDER}/verify`]: (call) => {
    const { id, label } = provider(call);
    return linkOf(call, id) ? { ok: true } : { ok: false, message: `${label} is not connected.` };
  },
  [`POST ${PROVIDER}/call`]: operate,
  [`DELETE ${PROVIDER}`]: disconnect,
  'GET /channels': catalogue,
  'GET /channels/:provider': (call) => catalogueView(provider(call)),
  [`GET ${ATTACHED}`]: (call) =>
    attached(call).map((row) => attachedView(call, call.param('app'), String(row.channelId), row.created_at)),
  [`POST ${ATTACHED}`]: attach,
  [`DELETE ${ATTACHED}/:provider`]: (call) => {
    // Only the attachment goes; variables that `configure` stored are left as they are.
    call.store.remove(attachment(call).row.id);
    return { deleted: true, id: call.param('provider') };
  },
  [`PUT ${ATTACHED}/:provider/config`]: configure,
  [`GET ${ATTACHED}/:provider/setup`]: steps,
  [`POST ${ATTACHED}/:provider/setup/:step/verify`]: verify,
};
