/*
 * Lists apps that can be connected, opens and answers connections to them, and runs their actions,
 * working on a fixed catalog and on `connection` rows in the store. One family of routes hangs
 * below a project, the other below a proxy prefix with camelCase views. `connect` inserts an
 * initiated row and hands out the address of its consent page, whose answer turns the row active
 * or failed. `initiate` does the same for OAuth apps but makes other apps active at once. Both
 * families run actions through `execute`, each after finding the project in its own way.
 */
import { anyRecord, anything, flag, text, textOr } from '@/common/records/schema';
import { searchText } from '@/common/text/search-text.pure';
import type { CloudCall } from '@/stand-ins/cloud/call';
import {
  authConfigId,
  type CatalogToolkit,
  findAction,
  findToolkit,
  schemaOf,
  TOOLKITS,
} from '@/stand-ins/cloud/catalog/toolkits';
import { executeAction } from '@/stand-ins/cloud/executed-actions';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { consentPage } from '@/stand-ins/cloud/pages/consent';
import { page } from '@/stand-ins/cloud/reply';
import { localAddress } from '@/stand-ins/cloud/return-address';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ConnectionRow } from '@/stand-ins/cloud/rows';

/** Accounts at other companies' apps. Two families of requests read the same store in their own shapes. */

function needToolkit(name: unknown): CatalogToolkit {
  // A query or path value may be missing, so whatever is not a string ends in the same not-found
  // answer as a name the catalog does not know.
  const toolkit = typeof name === 'string' ? findToolkit(name) : undefined;
  if (!toolkit) throw notFound('app to connect');
  return toolkit;
}

/**
 * Takes `callback_url` out of the row and spreads what is left, so a column added to the row later
 * shows up in this answer without a change here.
 */
function connectionView({ id, toolkit, callback_url: _, ...row }: ConnectionRow) {
  const slug = toolkit.toLowerCase();
  return { id, toolkit: slug, toolkit_slug: slug, ...row };
}

/**
 * Unlike `connectionView` this names its fields one by one: a new column stays out of the proxy's
 * answers until it is added here.
 */
const accountView = ({ id, status, toolkit, created_at, updated_at }: ConnectionRow) => ({
  id,
  status,
  isDisabled: false,
  toolkit: { slug: toolkit.toLowerCase() },
  appUniqueId: toolkit.toLowerCase(),
  createdAt: created_at,
  updatedAt: updated_at,
});

function connections(call: CloudCall) {
  const toolkit = call.asked('toolkit');
  // The name is replaced by the catalog's own slug because that is what `begin` stores. An unknown
  // name is kept as it came, so it still takes part in the filter.
  const where = {
    reference_user_id: call.asked('reference_user_id'),
    toolkit: toolkit && (findToolkit(toolkit)?.slug ?? toolkit),
  };
  return call.store.list('connection', { under: call.project, where, order: 'newest' });
}

/** Begins a connection. It stands as initiated until its consent page is answered. */
function begin(
  call: CloudCall,
  project: string,
  toolkit: CatalogToolkit,
  more: Partial<ConnectionRow> = {},
): ConnectionRow {
  // `more` is spread last and so wins over the defaults: `initiate` passes the status ACTIVE for
  // an app that needs no consent, and that row is never initiated at all.
  return call.store.insert('connection', project, {
    toolkit: toolkit.slug,
    name: toolkit.name,
    status: 'INITIATED',
    account_display_name: null,
    reference_user_id: null,
    connected_at: null,
    scope: null,
    callback_url: null,
    ...more,
  });
}

/**
 * Has to agree with the `/connect/:connection` routes in the table below, which take the id back
 * out of the path.
 */
const consentAddress = (call: CloudCall, { id }: ConnectionRow) => `${call.cloud.url}/connect/${id}`;

function connect(call: CloudCall) {
  const { toolkit, reference_user_id } = readNew({ toolkit: text(), reference_user_id: text() }, call.body);
  // `needToolkit` runs before `begin`, so an unknown app is turned away without leaving a row
  // behind.
  const connection = begin(call, call.project, needToolkit(toolkit), { reference_user_id });
  return { oauth_url: consentAddress(call, connection), connection_id: connection.id };
}

function consent(call: CloudCall) {
  const connection = call.store.get('connection', call.param('connection'));
  if (!connection) throw notFound('connection');
  // The path names only the connection, so the project is found through the place of the row: its
  // parent is the project under which `begin` inserted it.
  const project = call.store.get('project', call.store.place(connection.id)!.parent)!;
  const asksKey = needToolkit(connection.toolkit).scheme === 'API_KEY';
  return page(consentPage(connection.id, connection.name, project.name, asksKey));
}

/** A key is looked at and not kept: nothing is reached from here that would want it. */
function refuseBlankKey(key: unknown, name: string): void {
  // The key is trimmed for the test, so one made of blanks counts as missing.
  if (typeof key !== 'string' || !key.trim()) throw badRequest(`Enter the API key of your ${name} account.`);
}

function answerConsent(call: CloudCall) {
  const connection = call.store.get('connection', call.param('connection'));
  if (!connection) throw notFound('connection');
  // A connection takes one answer. A second one finds it ACTIVE or FAILED and gets a conflict, and
  // so does an answer to a connection that `initiate` made active at once.
  if (connection.status !== 'INITIATED') throw conflict('This connection was already answered.');
  const { allow, api_key } = readNew({ allow: required(flag()), api_key: text() }, call.body);
  // Someone who refuses need not enter a key. The check comes before the change, so after a blank
  // key the row is still initiated and the page can be answered again.
  if (allow && needToolkit(connection.toolkit).scheme === 'API_KEY') refuseBlankKey(api_key, connection.name);
  const changed = call.store.change('connection', connection.id, {
    status: allow ? 'ACTIVE' : 'FAILED',
    connected_at: allow ? call.store.now() : null,
    account_display_name: allow ? `${connection.name} account` : null,
  });
  // When `localAddress` yields nothing, `next` is left out of the answer instead of being sent
  // empty.
  const next = localAddress(connection.callback_url);
  return { ...connectionView(changed), ...(next && { next }) };
}

function removeConnection(call: CloudCall) {
  const id = call.param('connection');
  // Two routes end here. With a project in the path the connection has to lie below that project;
  // the proxy's path has none, so there the id is looked up by itself.
  const connection = call.params.project
    ? call.needBelow('connection', call.project, id)
    : call.need('connection', id);
  call.store.remove(connection.id);
  return { deleted: true, id };
}

/**
 * The project is a parameter because one family takes it from the path and the other from
 * `user_id` in the body. A body without `arguments` runs the action with an empty object.
 */
const execute = (call: CloudCall, project: string) =>
  executeAction(
    call.store,
    project,
    call.param('action'),
    readNew({ arguments: initially(anything(), {}) }, call.body).arguments,
  );

function search(call: CloudCall) {
  // The question and the texts it is held against both pass through `searchText`, so they are
  // compared in the same form. Splitting a blank question gives an empty string, which the filter
  // drops.
  const words = searchText(call.asked('q') ?? '')
    .split(/\s+/)
    .filter(Boolean);
  const toolkit = call.asked('toolkit');
  const within = toolkit ? [needToolkit(toolkit)] : TOOLKITS;
  // Each word has to occur somewhere, in any order and also inside a longer word: `mail` and
  // `send` both fit `send gmail`. Without words `every` is true, so a blank question lists
  // everything.
  const fits = (value: string) => words.every((word) => searchText(value).includes(word));
  // The app's name is part of the searched text, so asking for an app by name finds all its
  // actions, even those that do not mention it.
  const tools = within.flatMap(({ slug, name, actions }) =>
    actions
      .filter((action) => fits(`${name} ${action.name} ${action.description}`))
      .map((action) => ({
        slug: action.slug,
        name: action.name,
        description: action.description,
        toolkit: slug.toLowerCase(),
      })),
  );
  const toolkits = within
    .filter(({ name }) => fits(name))
    .map(({ slug, name }) => ({ slug: slug.toLowerCase(), name }));
  // The window limits the actions only; the matching apps are returned in full.
  return { toolkits, tools: tools.slice(0, call.window(50).limit) };
}

const INITIATION = {
  user_id: required(text()),
  auth_config_id: required(text()),
  callback_url: text(),
  credentials: initially(anyRecord(), {}),
};

function initiate(call: CloudCall) {
  const { user_id, auth_config_id, callback_url, credentials } = readNew(INITIATION, call.body);
  // In this family `user_id` carries the id of a project. It is resolved first, so an unknown one
  // stops the request before a row is made.
  const project = call.need('project', user_id).id;
  const toolkit = byAuthConfig(auth_config_id);
  // Only OAuth apps send a person to the consent page. For the others the key is checked here, and
  // the row starts with the status, time and account name that `answerConsent` would otherwise
  // write.
  const asksPerson = toolkit.scheme === 'OAUTH2';
  if (!asksPerson) refuseBlankKey(credentials.api_key, toolkit.name);
  const connection = begin(call, project, toolkit, {
    callback_url,
    ...(!asksPerson && {
      status: 'ACTIVE' as const,
      connected_at: call.store.now(),
      account_display_name: `${toolkit.name} account`,
    }),
  });
  // Spreading `false` adds nothing, so `redirectUrl` is absent, not undefined, when the connection
  // is already active.
  return { id: connection.id, ...(asksPerson && { redirectUrl: consentAddress(call, connection) }) };
}

function byAuthConfig(id: string): CatalogToolkit {
  // Ids are not taken apart: the id of each toolkit is derived anew and compared, so
  // `authConfigId` can change its format without a change here.
  const toolkit = TOOLKITS.find((candidate) => authConfigId(candidate) === id);
  if (!toolkit) throw notFound('way to connect');
  return toolkit;
}

function accounts(call: CloudCall) {
  // The whole value is taken as the id of one project; it is not split into several.
  const project = call.asked('userIds');
  if (!project) throw badRequest('Name the project whose accounts are meant.');
  const rows = call.store.list('connection', { under: call.need('project', project).id, order: 'newest' });
  return { items: rows.map(accountView) };
}

function tools(call: CloudCall) {
  const named = (call.asked('toolkits') ?? '').split(',').filter(Boolean);
  // Unknown names drop out, because an empty array flattens to nothing. If all names are unknown
  // the list is empty, whereas a request without names gets the whole catalog.
  const chosen = named.length > 0 ? named.flatMap((name) => findToolkit(name) ?? []) : TOOLKITS;
  return chosen
    .flatMap(({ actions }) => actions)
    .slice(0, call.window(100).limit)
    .map((action) => ({
      function: { name: action.slug, description: action.description, parameters: schemaOf(action) },
    }));
}

function tool(call: CloudCall) {
  const known = findAction(call.param('action'));
  if (!known) throw notFound('action');
  const slug = known.owner.slug.toLowerCase();
  return { slug: known.found.slug, toolkit: { slug }, availableVersions: ['latest'] };
}

function configValue(call: CloudCall) {
  // For a key of another form `exec` gives null, and the empty array leaves `slug` undefined, so
  // it ends in the same not-found answer as an unknown app.
  const [, slug] = /^COMPOSIO_(.+)_AUTH_CONFIG_ID$/.exec(call.param('key')) ?? [];
  const toolkit = slug && findToolkit(slug);
  if (!toolkit) throw notFound('configuration value');
  return { value: authConfigId(toolkit) };
}

function initiationFields(call: CloudCall) {
  // OAuth apps need nothing up front. For the rest, the name `api_key` has to match what
  // `initiate` reads from `credentials`.
  if (needToolkit(call.asked('toolkit')).scheme === 'OAUTH2') return [];
  return [{ name: 'api_key', displayName: 'API key', type: 'password', required: true }];
}

const PROXY = '/proxy/composio';

export const cloudIntegrationRoutes: CloudRoutes = {
  'GET /projects/:project/integrations': (call) => connections(call).map(connectionView),
  'GET /projects/:project/integrations/apps': () =>
    TOOLKITS.map(({ slug, name }) => ({ slug: slug.toLowerCase(), name })),
  'GET /projects/:project/integrations/search': search,
  'POST /projects/:project/integrations/connect': connect,
  'GET /projects/:project/integrations/:toolkit/tools': (call) =>
    needToolkit(call.param('toolkit')).actions.map((action) => ({
      slug: action.slug,
      name: action.name,
      description: action.description,
      input_parameters: schemaOf(action),
    })),
  'POST /projects/:project/integrations/:action/execute': (call) => execute(call, call.project),
  'DELETE /projects/:project/integrations/:connection': removeConnection,
  'GET /connect/:connection': { open: true, answer: consent },
  'POST /connect/:connection': { open: true, ownPages: true, answer: answerConsent },
  [`GET ${PROXY}/connected-accounts`]: accounts,
  [`GET ${PROXY}/connected-accounts/:connection`]: (call) =>
    accountView(call.need('connection', call.param('connection'))),
  [`DELETE ${PROXY}/connected-accounts/:connection`]: removeConnection,
  [`POST ${PROXY}/connected-accounts/initiate`]: initiate,
  [`GET ${PROXY}/auth-configs/:config`]: (call) => {
    const toolkit = byAuthConfig(call.param('config'));
    return {
      id: authConfigId(toolkit),
      authScheme: toolkit.scheme,
      toolkit: { slug: toolkit.slug.toLowerCase() },
    };
  },
  [`GET ${PROXY}/toolkits/initiation-fields`]: initiationFields,
  [`GET ${PROXY}/toolkits`]: () =>
    TOOLKITS.map(({ slug, name }) => ({ slug: slug.toLowerCase(), name, logo: null })),
  [`GET ${PROXY}/triggers`]: (call) =>
    needToolkit(call.asked('toolkit')).events.map(({ slug, display_name }) => ({
      slug,
      name: slug,
      display_name,
      config: { properties: {} },
    })),
  [`GET ${PROXY}/tools`]: tools,
  [`GET ${PROXY}/tools/:action`]: tool,
  [`POST ${PROXY}/tools/:action/execute`]: (call) => {
    const { user_id } = readNew({ user_id: textOr('') }, call.body);
    return execute(call, call.need('project', user_id).id);
  },
  'GET /brimlet-config/:key': configValue,
};
