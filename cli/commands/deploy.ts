/*
 * Publishes an app, waits for its build, and shows or changes what is online. For `deploy`,
 * `follow` asks for the build log until the status is final or time runs out, `placeOf` then picks
 * the address to show, and `handOver` gives a test result to the run. `deployments` lists what was
 * published, prints build logs, and makes a version live by `promote` or `rollback`, which share
 * `makeLive`. `versions` lists the saved states of the code. Nothing is kept between commands
 * here; each one asks anew through its desk.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { answerBy, type CommandInput, command, type Desk, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import { refuseToShip } from '@/cli/role-limits';
import { isFailedStatus, isFinalStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import { withoutAddress } from '@/common/apps/without-address.pure';
import { to } from '@/common/daemon/routes';
import { AppVersion } from '@/common/records/app-version';
import { BuildLog, Deployment, SentDeployment } from '@/common/records/deployment';
import {
  anything,
  listIn,
  listOf,
  optional,
  type Read,
  readAs,
  record,
  text,
  withMore,
} from '@/common/records/schema';
import { timeAgo } from '@/common/text/relative-time.pure';
import { needProject, readProjectApps } from './project';

/**
 * Two fields are added on this side: `follow` sets `log` for a failed build, and `placeOf` sets
 * `note` for a finished one without an address.
 */
const Published = withMore(SentDeployment, {
  /** The end of its build log, when the build failed. */
  log: optional(text()),
  /** Where the app reaches its people, when it has no address. */
  note: optional(text()),
});
type Published = Read<typeof Published>;

const APP = { '--app <id>': "another app than this folder's" };

/** Deployments as they came. */
const Listed = record({ deployments: listIn(anything()) });

/**
 * Checks only the outer shape and leaves the entries unknown, so each caller decides how strict to
 * be: `follow` tries them one by one, `rollback` wants the whole list to fit.
 */
async function listed({ get, place }: Desk, webAppId?: string, environment?: string): Promise<unknown[]> {
  const path = to('/projects/:projectId/deployments', { projectId: needProject(place) });
  return answerBy(Listed, await get(path, { webAppId, environment })).deployments;
}

const logOf = ({ get, place }: Desk, deploymentId: string) =>
  get(
    to('/projects/:projectId/deployments/:deploymentId/logs', {
      projectId: needProject(place),
      deploymentId,
    }),
  );

/**
 * The pause between two looks at the build. The wait can outlast its limit by about one pause: a
 * look at 99 seconds is still followed by one at 102.
 */
const LOOK_MS = 3_000;
/** The shells of most agents end a command after two minutes. */
const PATIENCE_MS = 100_000;
/**
 * Of a log with 300 lines, the last 20 are shown; a shorter log is shown whole.
 */
const LAST_LINES = 20;

/** Waits until the build is over, or until it takes too long to wait for. */
async function follow(desk: Desk, sent: object, until: number): Promise<object> {
  const { id } = answerBy(Published, sent);
  for (;;) {
    // The app publishes on, also while it can't be asked.
    const log = readAs(BuildLog, await logOf(desk, id).catch(() => undefined));
    // `log` is undefined when the request failed or the answer didn't fit, and then the loop goes
    // on as for an unfinished build. The look comes before the check of the time, so a build that
    // ends just at the limit is still reported.
    if (log && isFinalStatus(log.status)) {
      // No app is named, so a deployment published with `--app` is found too. If the list can't be
      // had, `seen` is undefined, spreading it adds nothing, and the outcome still comes back.
      const all = await listed(desk).catch(() => []);
      const seen = all.find((one) => readAs(Deployment, one)?.id === id);
      const last = log.events.slice(-LAST_LINES).map(({ text }) => text);
      // The order matters: the listed entry overrides what was sent, and the status from the log
      // overrides both, since it is the one that ended the wait.
      return {
        ...sent,
        ...(seen as object),
        status: log.status,
        ...(isFailedStatus(log.status) && { log: lines(...last) }),
      };
    }
    // Time is up, so the first answer goes back unchanged. With `--watch`, `until` is infinite and
    // this is never true.
    if (Date.now() >= until) return sent;
    await sleep(LOOK_MS);
  }
}

/**
 * Where the app is seen from now on. The address of one deployment goes on showing that version, to whoever was given it.
 * That a build went well doesn't tell that anybody can open it.
 */
async function placeOf(
  desk: Desk,
  { status, url, web_app_id }: Published,
  prod: boolean,
): Promise<Pick<Published, 'url' | 'note'> | undefined> {
  // Spreading undefined changes nothing, so an unfinished or failed deployment keeps the fields it
  // has.
  if (!isReadyStatus(status)) return undefined;
  const apps = await readProjectApps(desk).catch(() => []);
  // The deployment's own app comes first, because `--app` may have named another one than this
  // folder's.
  const app = apps.find(({ id }) => id === (web_app_id ?? desk.place.appId));
  // `||` also passes over an empty address. Without `--prod` the app's `previewUrl` is taken, and
  // if there is none, the `url` of this one deployment.
  const address = (prod ? app?.productionUrl : app?.previewUrl) || url;
  return address ? { url: address } : { note: withoutAddress(app?.type).words };
}

/** What an agent puts on the test site is a result that the owner wants to see. */
async function handOver({ place, post }: Desk, { status, url, webAppName }: Published): Promise<void> {
  // Needs all three: a run to show it in, an address to open, and a build that is ready. A failure
  // of the request below is swallowed, since the app is online either way.
  if (!place.runId || !url || !isReadyStatus(status)) return;
  await post(to('/runs/:runId/artifacts', { runId: place.runId }), {
    url,
    kind: 'app',
    title: webAppName ?? undefined,
  }).catch(() => {});
}

export const deploy: Group = {
  name: 'deploy',
  about: 'put the app of this folder on the test site, or live',
  guide: `It saves the state of the app's folder, builds it online and prints the address at which it can be tried. Nothing has to be
committed before. An app can be published once a minute.

\`brimlet deploy --prod\` makes what the test site shows live for customers. That is the owner's decision: the owner is
asked, and it exits with 5 when the owner has not allowed it.`,
  commands: [
    command({
      usage: 'deploy',
      about: 'Publish the app of this folder to the test site and print its address',
      options: {
        '--prod': 'make what the test site shows live for customers, once the owner allows it',
        '--watch': 'wait for the end of the build however long it takes, not only a minute or two',
        ...APP,
      },
      reads: Published,
      async run(input, desk) {
        const { appId, cwd } = desk.place;
        const prod = input.has('prod');
        // Stands before the post, so a refusal that throws leaves nothing published.
        if (prod) refuseToShip(desk.place);
        const path = to('/projects/:projectId/deploy', { projectId: needProject(desk.place) });
        const sent = await desk.post(path, {
          prod,
          cwd,
          webAppId: input.text('app') ?? appId,
        });
        const patience = input.has('watch') ? Number.POSITIVE_INFINITY : PATIENCE_MS;
        // The clock starts once the post has been answered, so the time it took isn't taken from
        // the patience.
        const answer = await follow(desk, sent, Date.now() + patience);
        const published = { ...answer, ...(await placeOf(desk, answerBy(Published, answer), prod)) };
        // Comes after `placeOf`, so that the run gets the lasting address. What goes live isn't
        // handed over.
        if (!prod) await handOver(desk, answerBy(Published, published));
        return published;
      },
      // Three outcomes: ready, over without being ready, and still building. `log` is set only for
      // a failed status, so another final one falls back to `message`.
      print: ({ status, url, note, message, log, skipped, warn }) =>
        lines(
          isReadyStatus(status)
            ? `${skipped ? 'Nothing has changed since it was published' : 'Published'}${url ? `: ${url}` : '.'}`
            : isFinalStatus(status)
              ? log || message || 'It was not published.'
              : 'It is still being built. `brimlet deployments` tells when it is online.',
          note,
          warn,
        ),
      // A build that is still going when the patience ends exits with 0; 1 is kept for one that is
      // over and not ready.
      exitCode: ({ status }) => (isFinalStatus(status) && !isReadyStatus(status) ? 1 : 0),
    }),
  ],
};

/** The app in whose folder one stands, or the only one there is. */
export async function meantApp(input: CommandInput, desk: Desk): Promise<string> {
  const named = input.text('app') ?? desk.place.appId;
  if (named) return named;
  // Takes the first app and gathers the rest: with one app `more` is empty and it is meant; with
  // none or several, the caller has to name it.
  const [only, ...more] = await readProjectApps(desk);
  if (only && more.length === 0) return only.id;
  throw misuse('Name the app with --app <id>, or go to its folder.');
}

const makeLive = ({ post, place }: Desk, webAppId: string, version?: string) =>
  post(to('/projects/:projectId/deployments/promote', { projectId: needProject(place) }), {
    webAppId,
    version,
  });

/**
 * Unlike `deploy`, going live isn't waited for, so the text sends the reader to the list.
 */
const printLive = ({ version }: Deployment) =>
  `Version ${version} is going live. \`brimlet deployments\` tells when it is online.`;

export const deployments: Group = {
  name: 'deployments',
  about: 'what was published, and how it went',
  commands: [
    command({
      usage: 'deployments',
      about: 'What was published lately, to which site, and where it can be seen',
      options: APP,
      reads: listOf(Deployment),
      run: (input, desk) => listed(desk, input.text('app') ?? desk.place.appId),
      // The last cell holds the address or, without one, the first line of the message, since a
      // longer one would break the row.
      print: (all) =>
        table(
          all.map(({ id, webAppName, version, environment, status, url, message, created_at }) => [
            id,
            webAppName,
            `version ${version}`,
            environment === 'production' ? 'live site' : 'test site',
            status,
            created_at && timeAgo(created_at),
            url ?? message?.split('\n', 1)[0],
          ]),
          'Nothing was published yet.',
        ),
    }),
    command({
      reads: BuildLog,
      usage: 'deployments logs <id>',
      about: 'What the build of one of them printed',
      run: (input, desk) => logOf(desk, input.need('id')),
      print: ({ events, status }) => lines(...events.map(({ text }) => text), `It is now: ${status}.`),
    }),
    command({
      usage: 'deployments promote [version]',
      about: 'Make a version of the test site live, the newest unless named, once the owner allows it',
      options: APP,
      reads: Deployment,
      async run(input, desk) {
        // Checked before `meantApp`, which may have to ask for the project's apps.
        refuseToShip(desk.place);
        return makeLive(desk, await meantApp(input, desk), input.text('version'));
      },
      print: printLive,
    }),
    command({
      usage: 'deployments rollback',
      about: 'Go back to the version that was live before, once the owner allows it',
      options: APP,
      reads: Deployment,
      async run(input, desk) {
        refuseToShip(desk.place);
        const webAppId = await meantApp(input, desk);
        const live = answerBy(listOf(Deployment), await listed(desk, webAppId, 'production'));
        const online = live.filter(({ status }) => isReadyStatus(status));
        // Counts the first ready entry as the live one, so it relies on the newest coming first.
        // It compares versions rather than taking the second entry, because one version can be
        // listed twice: with 7, 7, 6, 5 it picks 6.
        const before = online.find(({ version }) => version !== online[0]?.version);
        if (!before) throw misuse('No other version was live before this one.');
        // Made into text, as `makeLive` takes the version the way `promote` gets it from the
        // command line.
        return makeLive(desk, webAppId, String(before.version));
      },
      print: printLive,
    }),
  ],
};

export const versions: Group = {
  name: 'versions',
  about: "the saved versions of an app's code, as the owner sees them",
  commands: [
    command({
      usage: 'versions',
      about: "The saved versions of the app's code, the newest first, and which one is live",
      options: APP,
      reads: listOf(AppVersion),
      run: (input, { get, place }) =>
        get(to('/projects/:projectId/versions', { projectId: needProject(place) }), {
          webAppId: input.text('app') ?? place.appId,
        }),
      // Only the first seven characters of `ref` are printed, which keeps the column narrow:
      // `0a1b2c3d4e` shows as `0a1b2c3`.
      print: (all) =>
        table(
          all.map(({ ref, message, createdAt, url, deployed }) => [
            ref.slice(0, 7),
            createdAt && timeAgo(createdAt),
            deployed ? 'live' : '',
            message,
            url,
          ]),
          'No version was saved yet. `brimlet deploy` makes one.',
        ),
    }),
  ],
};
