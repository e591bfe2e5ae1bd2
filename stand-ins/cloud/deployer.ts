import { rm } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { build } from './builder';
import { conflict, notFound } from './failure';
import { Hosting } from './hosting';
import { notePage } from './pages/notes';
import { type Repositories, WORKING_BRANCH } from './repositories';
import type { AppRow, DeploymentRow, Site } from './rows';
import type { Store } from './store';
import { environmentOf } from './variables';

/** Publishes apps: previews of what is being worked on, and what is in production. */

type Environment = DeploymentRow['environment'];
type Trigger = DeploymentRow['trigger_type'];

/** Kinds of apps that are published without an address. */
const WITHOUT_ADDRESS = ['mobile', 'worker', 'desktop', 'python-script-flow'];
const LOG_LINES = 5000;
/** Where an app names its addresses. */
const URLS = [
  'preview_url',
  'preview_deployment_url',
  'production_url',
  'production_deployment_url',
] as const;

const urlOf = (port: number) => `http://localhost:${port}`;

interface Build {
  abort: AbortController;
  /** What came of it, unless it was stopped. */
  outcome: { site: Site } | { error: string } | null;
  /** Set while that gets into the record. */
  settled?: Promise<DeploymentRow>;
  /** Nothing of it goes on any more. */
  finished: Promise<void>;
}

const isOpen = ({ status }: DeploymentRow) => status === 'queued' || status === 'building';

export class Deployer {
  private readonly builds = new Map<string, Build>();
  private readonly hosting: Hosting;

  constructor(
    private readonly store: Store,
    private readonly repositories: Repositories,
    private readonly folder: string,
    /** Shows a page that names the app, its version and its environment, in place of a real build. */
    private readonly onlyNames: boolean,
  ) {
    this.hosting = new Hosting(
      (deployment) => environmentOf(store, deployment.web_app_id, deployment.environment),
      (deployment, level, message) => this.log(deployment, level, message),
    );
  }

  private log(
    deployment: DeploymentRow,
    level: 'info' | 'stdout' | 'stderr' | 'error',
    message: string,
  ): void {
    // A program's last words may come after the server has stopped.
    if (!this.store.isOpen) return;
    const { id: deployment_id, web_app_id, environment } = deployment;
    this.store.insert('log_line', web_app_id, { deployment_id, environment, level, message });
  }

  /** Publishes a version for trying out: the named one, or the newest work. */
  async preview(app: AppRow, by: string, ref?: string, trigger: Trigger = 'manual'): Promise<DeploymentRow> {
    const commit = await this.repositories.resolve(app.id, ref ?? `refs/heads/${WORKING_BRANCH}`);
    if (!commit)
      throw ref ? notFound('version') : conflict('This app has no code to publish yet.', 'not_ready');
    const version = this.store.next(`version:${app.id}`);
    return this.begin(app, {
      environment: 'preview',
      version,
      commit_sha: commit,
      trigger_type: trigger,
      triggered_by: by,
    });
  }

  /** Publishes a preview that is ready, the newest unless a version is named. */
  async production(
    app: AppRow,
    by: string,
    version?: number,
    trigger: Trigger = 'manual',
  ): Promise<DeploymentRow> {
    const where = { environment: 'preview', version };
    const previews = this.store.list('deployment', { under: app.id, where, order: 'newest' });
    const ready = (await Promise.all(previews.map((each) => this.look(each)))).find(
      ({ status }) => status === 'ready',
    );
    if (!ready)
      throw conflict(
        version === undefined
          ? 'There is no preview that is ready. Publish a preview first.'
          : `Version ${version} was never ready.`,
        'not_ready',
      );
    const commit_sha = await this.repositories.publish(app.id, ready.commit_sha);
    return this.begin(app, {
      environment: 'production',
      version: ready.version,
      commit_sha,
      trigger_type: trigger,
      triggered_by: by,
    });
  }

  /** Publishes again what each environment shows now, because its surroundings changed. */
  redeploy(app: AppRow, trigger: Trigger): void {
    for (const environment of ['preview', 'production'] as const) {
      const newest = this.store.first('deployment', {
        under: app.id,
        where: { environment },
        order: 'newest',
      });
      if (!newest) continue;
      const { version, commit_sha, triggered_by } = newest;
      this.begin(app, { environment, version, commit_sha, trigger_type: trigger, triggered_by });
    }
  }

  private begin(
    app: AppRow,
    fields: Pick<DeploymentRow, 'environment' | 'version' | 'commit_sha' | 'trigger_type' | 'triggered_by'>,
  ): DeploymentRow {
    const { environment } = fields;
    this.cancel(this.store.list('deployment', { under: app.id, where: { environment } }));
    const deployment = this.record(app, fields);
    this.store.prune('log_line', app.id, LOG_LINES);
    this.start(app, deployment);
    return deployment;
  }

  /** Ends the builds among them that go on. Left open, one would start over as soon as somebody looks. */
  private cancel(deployments: readonly DeploymentRow[]): void {
    for (const { id } of deployments.filter(isOpen)) {
      this.builds.get(id)?.abort.abort();
      this.store.change('deployment', id, { status: 'cancelled' });
    }
  }

  private record(app: AppRow, fields: Partial<DeploymentRow>): DeploymentRow {
    return this.store.insert('deployment', app.id, {
      project_id: app.project_id,
      web_app_id: app.id,
      ...fields,
      status: 'queued',
      url: null,
      error_message: null,
      site: null,
      port: null,
    });
  }

  /** A preview that was never built, for looking at the screens: a page that names the app, or a failure. */
  async example(app: AppRow, result: 'ready' | 'error'): Promise<DeploymentRow> {
    await this.repositories.prepare(app.id, {});
    const commit_sha = (await this.repositories.resolve(app.id, `refs/heads/${WORKING_BRANCH}`)) ?? '';
    const version = this.store.next(`version:${app.id}`);
    const fields = {
      environment: 'preview',
      version,
      commit_sha,
      trigger_type: 'manual',
      triggered_by: 'Example',
    } as const;
    const deployment = this.record(app, fields);
    const page: Site = { kind: 'page', html: notePage(app.name, `Example page of version ${version}.`) };
    const site: Site = WITHOUT_ADDRESS.includes(app.type) ? { kind: 'none' } : page;
    const outcome = result === 'ready' ? { site } : { error: 'Example: the build failed.' };
    return this.settle(app, deployment, outcome);
  }

  private start(app: AppRow, deployment: DeploymentRow): Build {
    const made: Build = { abort: new AbortController(), outcome: null, finished: Promise.resolve() };
    this.builds.set(deployment.id, made);
    made.finished = this.finish(app, deployment, made)
      .catch((error) => console.error(`[cloud] "${app.name}" could not be put online:`, error))
      .finally(() => this.builds.delete(deployment.id));
    return made;
  }

  /** Builds it and puts it online, whether or not anybody watches. */
  private async finish(app: AppRow, deployment: DeploymentRow, made: Build): Promise<void> {
    try {
      made.outcome = { site: await this.make(app, deployment, made.abort.signal) };
    } catch (error) {
      // Another one took its place, or the server stops and starts it over next time.
      if (made.abort.signal.aborted) return;
      const { message } = error as Error;
      made.outcome = { error: message };
      this.log(deployment, 'error', message);
    }
    const now = this.store.get('deployment', deployment.id);
    if (now) await this.look(now);
  }

  private async make(app: AppRow, deployment: DeploymentRow, signal: AbortSignal): Promise<Site> {
    if (WITHOUT_ADDRESS.includes(app.type)) return { kind: 'none' };
    const { version, environment } = deployment;
    if (this.onlyNames)
      return {
        kind: 'page',
        html: notePage(app.name, `Version ${version}, ${environment}. This page stands for the app.`),
      };
    const folder = join(this.folder, deployment.id);
    // A build that a stopped server left halfway starts over.
    await rm(folder, { recursive: true, force: true });
    await this.repositories.checkOut(app.id, deployment.commit_sha, folder);
    const variables = environmentOf(this.store, app.id, environment);
    return build({
      folder,
      variables,
      signal,
      log: (level, message) => this.log(deployment, level, message),
    });
  }

  /** The deployment as it stands now, with what its build came to. */
  async look(deployment: DeploymentRow): Promise<DeploymentRow> {
    if (!isOpen(deployment)) return deployment;
    const app = this.store.get('app', deployment.web_app_id)!;
    const made = this.builds.get(deployment.id) ?? this.start(app, deployment);
    const { outcome } = made;
    if (!outcome) return this.store.change('deployment', deployment.id, { status: 'building' });
    made.settled ??= this.settle(app, deployment, outcome);
    return made.settled;
  }

  private async settle(
    app: AppRow,
    deployment: DeploymentRow,
    outcome: NonNullable<Build['outcome']>,
  ): Promise<DeploymentRow> {
    if ('error' in outcome) {
      const serving = deployment.environment === 'preview' ? app.preview_url : app.production_url;
      if (!serving) this.store.change('app', app.id, { deployment_status: 'error' });
      return this.store.change('deployment', deployment.id, {
        status: 'error',
        error_message: outcome.error,
      });
    }
    const ready = { status: 'ready', site: outcome.site } as const;
    if (outcome.site.kind !== 'none') return this.goOnline(deployment, ready);
    return this.markLive(this.store.change('deployment', deployment.id, ready), {});
  }

  private markLive(deployment: DeploymentRow, addresses: Partial<AppRow>): DeploymentRow {
    this.store.change('app', deployment.web_app_id, { ...addresses, deployment_status: 'live' });
    return deployment;
  }

  /** It is ready once it has its addresses: whoever hears of it looks there at once. */
  private async goOnline(
    deployment: DeploymentRow,
    ready: Pick<DeploymentRow, 'status' | 'site'>,
  ): Promise<DeploymentRow> {
    const { id, web_app_id, environment } = deployment;
    const port = await this.openDeployment(deployment);
    const stable = urlOf(await this.openAddress(web_app_id, environment));
    const url = urlOf(port);
    return this.markLive(
      this.store.change('deployment', id, { ...ready, url, port }),
      environment === 'preview'
        ? { preview_url: stable, preview_deployment_url: url }
        : { production_url: stable, production_deployment_url: url },
    );
  }

  private async openDeployment({ id, port }: DeploymentRow): Promise<number> {
    const answer = (incoming: IncomingMessage, response: ServerResponse) =>
      this.hosting.serve(this.store.get('deployment', id)!, incoming, response);
    return this.hosting.open(id, answer, port);
  }

  /** The address of an environment, which always shows what was last ready there. */
  private async openAddress(app: string, environment: Environment): Promise<number> {
    const known = this.store.first('address', { under: app, where: { environment } });
    const name = `${app}:${environment}`;
    if (known && this.hosting.isOpen(name)) return known.port;
    const answer = (incoming: IncomingMessage, response: ServerResponse) =>
      this.serve(app, environment, incoming, response);
    const port = await this.hosting.open(name, answer, known?.port ?? null);
    if (known) this.store.change('address', known.id, { port });
    else this.store.insert('address', app, { environment, port });
    return port;
  }

  /** Answers a request with what an environment of the app shows. */
  async serve(
    app: string,
    environment: Environment,
    incoming: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const where = { environment, status: 'ready' };
    const newest = this.store.first('deployment', { under: app, where, order: 'newest' });
    if (newest) return this.hosting.serve(newest, incoming, response);
    response.writeHead(404, { 'content-type': 'text/html; charset=utf-8' });
    response.end(notePage('Not published yet', 'This app has nothing to show at this address.'));
  }

  /** The app that a published name or a connected domain stands for. */
  named(host: string): { app: string; environment: Environment } | null {
    const name = host.toLowerCase().replace(/:\d+$/, '');
    if (/^(localhost|[\d.]+|\[.*\])$/.test(name)) return null;
    const [hostname, ...rest] = name.split('.');
    const own =
      rest.join('.') === 'localhost' ? this.store.first('hostname', { where: { hostname } }) : undefined;
    if (own) return { app: this.store.place(own.id)!.parent, environment: own.environment };
    const domain = this.store.first('domain', { where: { domain: name, status: 'active' } });
    return domain ? { app: this.store.place(domain.id)!.parent, environment: 'production' } : null;
  }

  /**
   * After a restart, every address answers again, or gives way to a new one where another program has its port by now.
   * What was being built is built after all.
   */
  async resume(): Promise<void> {
    const deployments = this.store.list('deployment', { where: { status: 'ready', port: { above: 0 } } });
    const addresses = this.store.list('address');
    this.hosting.promise([...deployments, ...addresses].map(({ port }) => Number(port)));
    for (const deployment of deployments) {
      const port = await this.openDeployment(deployment);
      if (port === deployment.port) continue;
      const url = urlOf(port);
      this.store.change('deployment', deployment.id, { url, port });
      this.move(deployment.web_app_id, deployment.url, url);
    }
    for (const { id, environment, port } of addresses) {
      const app = this.store.place(id)!.parent;
      this.move(app, urlOf(port), urlOf(await this.openAddress(app, environment)));
    }
    const unfinished = this.store.list('deployment').filter(isOpen);
    await Promise.all(unfinished.map((deployment) => this.look(deployment)));
  }

  /** Has the app name its new address wherever it names the old one. */
  private move(app: string, from: string | null, to: string): void {
    const known = this.store.get('app', app);
    const moved = URLS.filter((field) => known?.[field] === from).map((field) => [field, to]);
    if (from !== to && moved.length > 0) this.store.change('app', app, Object.fromEntries(moved));
  }

  /** Takes an app offline and deletes what was built of it. */
  async remove(app: AppRow): Promise<void> {
    const deployments = this.store.list('deployment', { under: app.id });
    this.cancel(deployments);
    for (const { id } of deployments) {
      await this.builds.get(id)?.finished;
      this.hosting.end(id);
      await rm(join(this.folder, id), { recursive: true, force: true });
    }
    for (const environment of ['preview', 'production']) this.hosting.end(`${app.id}:${environment}`);
  }

  async close(): Promise<void> {
    for (const { abort } of this.builds.values()) abort.abort();
    this.hosting.close();
    await Promise.all([...this.builds.values()].map(({ finished }) => finished));
    // One of them may just have gone online.
    this.hosting.close();
  }
}
