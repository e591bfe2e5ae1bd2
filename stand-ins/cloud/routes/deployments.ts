/*
 * Publishes a project's apps through the deployer, reports on their deployments, logs and
 * versions, and manages the host names and domains they answer to. Handlers first settle which app
 * is meant, from the path or from the query or body, and then read or change the rows stored under
 * it. Where no app has to be named, the lists cover the whole project. Rows go through view() or
 * domainView() before they leave, which add derived fields.
 */
import { getSubdomain } from 'tldts';
import { flag, numeric, text, wordOf } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AppRow, DeploymentRow, DomainRow } from '@/stand-ins/cloud/rows';
import { appOf } from './apps';

/** Publishing apps, and the names they answer to. */

function view(call: CloudCall, { site: _, port: __, ...deployment }: DeploymentRow) {
  // The address, commit and error are sent under two names each, the stored one and a second one.
  // The site and port are taken out of the row beforehand and never reach the answer.
  const { url, commit_sha, error_message } = deployment;
  return {
    ...deployment,
    webAppName: call.store.get('app', deployment.web_app_id)?.name,
    vercel_url: url,
    git_sha: commit_sha,
    message: error_message,
  };
}

/** The app that the query or the body names, within the project of the path. */
function namedApp(call: CloudCall): AppRow {
  // The query goes first, and the body is read only when the query names no app. The lookup is
  // bound to the project, so an id from another project isn't accepted.
  const id = call.asked('webAppId') ?? readNew({ web_app_id: text() }, call.body).web_app_id;
  if (!id) throw badRequest('Name the app that is meant.');
  return call.needBelow('app', call.project, id);
}

const person = (call: CloudCall) => call.user.full_name ?? call.user.email;

/**
 * A production deployment takes no ref, so one sent along with prod has no effect. Only a preview
 * can be built from a given ref.
 */
async function deploy(call: CloudCall) {
  const app = namedApp(call);
  const { prod, ref } = readNew({ prod: flag(), ref: text() }, call.body);
  const { deployer } = call.cloud;
  if (prod) return created(view(call, await deployer.production(app, person(call))));
  return created(view(call, await deployer.preview(app, person(call), ref ?? undefined)));
}

async function promote(call: CloudCall) {
  const app = namedApp(call);
  const { version } = readNew({ version: numeric() }, call.body);
  // The version may be left out, in which case undefined is passed on. Using ?? turns only null
  // into undefined and would keep a version of 0.
  const deployment = await call.cloud.deployer.production(app, person(call), version ?? undefined, 'promote');
  return created(view(call, deployment));
}

function all(call: CloudCall) {
  const named = call.asked('webAppId');
  const where = { environment: call.asked('environment') };
  // An app's deployments lie under the app, while the project as a whole is searched by its own
  // key. Naming an app also checks that it belongs to the project.
  const place = named ? { under: call.needBelow('app', call.project, named).id } : { project: call.project };
  const rows = call.store.list('deployment', { ...place, where, order: 'newest', ...call.window(30) });
  return { deployments: rows.map((deployment) => view(call, deployment)) };
}

/**
 * An app that was never deployed is answered with null, not with a 404.
 */
function latest(call: CloudCall) {
  const found = call.store.first('deployment', { under: namedApp(call).id, order: 'newest' });
  return found ? view(call, found) : null;
}

/**
 * Passes the stored row through the deployer before it is used, so the single view and the build
 * log both work with the row that look() returns.
 */
const current = (call: CloudCall): Promise<DeploymentRow> =>
  call.cloud.deployer.look(call.need('deployment', call.param('deployment')));

async function buildLog(call: CloudCall) {
  // The deployment is looked up by its id alone, so its project is compared here. A deployment of
  // another project gives the same answer as one that doesn't exist.
  if (call.need('deployment', call.param('deployment')).project_id !== call.project)
    throw notFound('deployment');
  const { id, web_app_id, status } = await current(call);
  // Log lines are stored under the app, not under the deployment, hence the second condition.
  const lines = call.store.list('log_line', { under: web_app_id, where: { deployment_id: id } });
  return { events: lines.map(({ level, message }) => ({ type: level, text: message })), status };
}

/**
 * Serves both a first look at the log and the polling that follows. The client sends the cursor of
 * one answer as `after` in the next request.
 */
function output(call: CloudCall) {
  const named = call.asked('webAppId');
  const place = named ? { under: call.needBelow('app', call.project, named).id } : { project: call.project };
  const after = call.asked('after');
  const where = { environment: call.asked('environment'), created_at: after ? { above: after } : undefined };
  // 100 lines unless the query asks for another number, and never more than 1000.
  const limit = Math.min(call.askedNumber('lines', 100), 1000);
  // With a cursor the lines right behind it are wanted, so reading starts at the oldest; starting
  // at the newest would skip lines whenever more than the limit had piled up. Without a cursor the
  // latest lines are wanted.
  const order = after ? ('oldest' as const) : ('newest' as const);
  const found = call.store.list('log_line', { ...place, where, order, limit });
  const lines = after ? found : found.reverse();
  // When nothing new has come, the cursor that was sent is returned, so polling keeps its place.
  // It is null only if there was neither a line nor a cursor.
  return {
    entries: lines.map(({ created_at: ts, level, message }) => ({ ts, level, message })),
    cursor: lines.at(-1)?.created_at ?? after ?? null,
  };
}

/** Of an app, of a cloud agent's workspace, or of all that the project has. */
function versions(call: CloudCall) {
  const agent = call.asked('agentId');
  // An agent takes precedence over an app when both are named. With neither, the owner is empty
  // and the whole project is searched.
  const owner = agent
    ? call.needBelow('hosted_agent', call.project, agent)
    : call.asked('webAppId') && namedApp(call);
  const place = owner ? { under: (owner as { id: string }).id } : { project: call.project };
  // The newest come first, so each find() below returns the latest deployment that fits.
  const ready = call.store.list('deployment', { ...place, where: { status: 'ready' }, order: 'newest' });
  // The version that the app's latest ready production deployment carries, or undefined if there
  // is none.
  const liveVersion = (app: string) =>
    ready.find(({ environment, web_app_id }) => environment === 'production' && web_app_id === app)?.version;
  return call.store
    .list('version', { ...place, order: 'newest', limit: call.window(20).limit })
    .map(({ ref, head, message, branch, created_at }) => {
      // A preview belongs to a version if it was built from either its ref or its head.
      const preview = ready.find(
        ({ environment, commit_sha }) => environment === 'preview' && [ref, head].includes(commit_sha),
      );
      // A version counts as deployed while its preview has the same number as the live one. With
      // preview 4 and production 4 this is true; once production is at 5 it is false.
      const deployed = preview !== undefined && preview.version === liveVersion(preview.web_app_id);
      return { ref, message, branch, createdAt: created_at, url: preview?.url ?? null, deployed };
    });
}

/** A name that an app was given here, as a host of this server. */
const fullHostname = (call: CloudCall, hostname: string) => `${hostname}.${new URL(call.cloud.url).host}`;

/** Where an app is found: by its name, once it has one and something is online there. */
function webInfo(call: CloudCall) {
  const { id, preview_url, production_url } = appOf(call);
  const nameIn = (environment: 'preview' | 'production') =>
    call.store.first('hostname', { under: id, where: { environment } })?.hostname ?? null;
  const addressOf = (url: string | null, hostname: string | null) =>
    url && hostname ? `http://${fullHostname(call, hostname)}` : url;
  const hostname = nameIn('production');
  return {
    web_app_id: id,
    preview_url: addressOf(preview_url, nameIn('preview')),
    production_url: addressOf(production_url, hostname),
    hostname,
  };
}

/**
 * Gives an app its name in one environment, or replaces the one it has there. There is one row per
 * app and environment, so the former name is free again afterwards.
 */
function publishName(call: CloudCall) {
  const app = appOf(call);
  // 63 characters is the longest that DNS allows for one label, and the name becomes the first
  // label in front of the server's host.
  const place = { environment: wordOf('production', 'preview'), hostname: required(text(), { max: 63 }) };
  const { environment, hostname: sent } = readNew(place, call.body);
  // Lower case comes before both checks, so "Bakery" and "bakery" count as the same name.
  const hostname = sent.toLowerCase();
  // Dots are refused because the name has to stay a single label. "my-shop" and "a" pass, "-shop"
  // and "shop-" don't.
  if (!/^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(hostname))
    throw badRequest('An address holds letters, digits and hyphens.');
  const holder = call.store.first('hostname', { where: { hostname } });
  const known = call.store.first('hostname', { under: app.id, where: { environment } });
  // Rows are compared, not apps: sending the same name again is fine, but a name that the app uses
  // in production can't also serve its preview.
  if (holder && holder.id !== known?.id) throw conflict('This address is already taken. Choose another one.');
  if (known) call.store.change('hostname', known.id, { hostname });
  else call.store.insert('hostname', app.id, { environment, hostname });
  return { hostname, full_hostname: fullHostname(call, hostname) };
}

/** The records that a person sets where the domain was bought. */
function recordsFor(domain: string) {
  // Of "shop.bakery.co.uk" one buys "bakery.co.uk".
  const name = getSubdomain(domain);
  // "shop.bakery.co.uk" gives a CNAME for "shop". For "bakery.co.uk" the subdomain is empty, and
  // the answer is an A record, since DNS allows no CNAME at the top of a zone.
  return name
    ? [{ type: 'CNAME', name, value: 'localhost' }]
    : [{ type: 'A', name: '@', value: '127.0.0.1' }];
}

function domainView(domain: DomainRow) {
  const required_records = recordsFor(domain.domain);
  const shown = { ...domain, required_records, verification: [] };
  // An active domain goes out without a diagnosis. With any other status the same records are
  // repeated as the next step to take.
  if (domain.status === 'active') return shown;
  return {
    ...shown,
    diagnosis: {
      code: 'wrong_records',
      title: 'The domain does not point here yet',
      message: 'Set these records where you bought the domain, then check again.',
      next_steps: [{ title: 'Set the records', records: required_records }],
    },
  };
}

/**
 * Finds a domain by its id or its name, but only among those of the app in the path. The name is
 * lowered because addDomain() stores it that way.
 */
function domain(call: CloudCall): DomainRow {
  const name = call.param('domain');
  const found = call.store
    .list('domain', { under: appOf(call).id })
    .find((each) => each.id === name || each.domain === name.toLowerCase());
  if (!found) throw notFound('domain');
  return found;
}

function addDomain(call: CloudCall) {
  const app = appOf(call);
  const name = readNew({ domain: required(text()) }, call.body)
    .domain.trim()
    .toLowerCase();
  // At least one dot is needed, so "localhost" is refused and "shop.localhost" passes. The last
  // label must have two characters or more.
  if (!/^([a-z0-9-]+\.)+[a-z0-9-]{2,}$/.test(name)) throw badRequest('This is no domain name.');
  // The search isn't limited to the app or the project, so a domain can be in use only once in the
  // whole store.
  if (call.store.first('domain', { where: { domain: name } }))
    throw conflict('This domain is already in use.');
  // A new domain starts as misconfigured and therefore comes back with its diagnosis;
  // checkDomain() is what can make it active.
  return created(
    domainView(
      call.store.insert('domain', app.id, {
        domain: name,
        status: 'misconfigured',
        is_primary: false,
        verified: false,
        last_checked_at: null,
      }),
    ),
  );
}

/** Names that always mean this computer need no records; others would have to point here first. */
function checkDomain(call: CloudCall) {
  const { id, domain: name } = domain(call);
  // The name alone decides and no DNS is asked: "shop.test" becomes active, "shop.com" stays
  // misconfigured. The status and the verified flag are set together and so always agree.
  const active = /\.(localhost|test)$/.test(name);
  const status = active ? 'active' : 'misconfigured';
  return domainView(
    call.store.change('domain', id, { status, verified: active, last_checked_at: call.store.now() }),
  );
}

function makePrimary(call: CloudCall) {
  // The domain is looked up before anything changes, so an unknown one leaves the present primary
  // in place.
  const { id } = domain(call);
  // Clearing comes before setting, which leaves one primary per app. A domain that was primary
  // already is cleared and set again.
  for (const other of call.store.list('domain', { under: appOf(call).id, where: { is_primary: true } }))
    call.store.change('domain', other.id, { is_primary: false });
  return domainView(call.store.change('domain', id, { is_primary: true }));
}

const PROJECT = '/projects/:project';
const DOMAINS = `${PROJECT}/web-apps/:app/domains`;

export const cloudDeploymentRoutes: CloudRoutes = {
  [`POST ${PROJECT}/deploy`]: deploy,
  [`GET ${PROJECT}/deployments`]: all,
  [`GET ${PROJECT}/deployments/latest`]: latest,
  'GET /deployments/:deployment': async (call) => view(call, await current(call)),
  [`GET ${PROJECT}/deployments/:deployment/logs`]: buildLog,
  [`POST ${PROJECT}/deployments/promote`]: promote,
  [`GET ${PROJECT}/logs`]: output,
  [`GET ${PROJECT}/versions`]: versions,
  [`GET ${PROJECT}/web-apps/:app/web-info`]: webInfo,
  [`POST ${PROJECT}/web-apps/:app/deployments/publish`]: publishName,
  [`GET ${DOMAINS}`]: (call) => call.store.list('domain', { under: appOf(call).id }).map(domainView),
  [`POST ${DOMAINS}`]: addDomain,
  [`POST ${DOMAINS}/:domain/primary`]: makePrimary,
  [`POST ${DOMAINS}/:domain/check`]: checkDomain,
  [`DELETE ${DOMAINS}/:domain`]: (call) => {
    // The lookup turns the path's name or id into the row's id, and ends in a 404 if the app has
    // no such domain.
    const { id } = domain(call);
    call.store.remove(id);
    return { deleted: true, id };
  },
};
