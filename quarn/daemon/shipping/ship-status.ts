import { isPendingStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { DeployedRef, LocalRef, ShipEnvironment, ShipStatus } from '@/common/apps/ship-status';
import type { DeployProgressEvent } from '@/common/channels/quarn';
import { Deployment, DeploymentList, type PublishRecord } from '@/common/records/deployment';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { codeFiles } from './own-files';
import { markPublishStatus, readPublishRecord } from './publish-record';
import { isGitRepo } from './repository';
import { runGit } from './run-git';
import { resolveShipState } from './ship-state.pure';
import { changedCode } from './turn-record';

/**
 * Whether somebody's work is really online. Nothing is published by itself, and a test site that looks healthy may show
 * last week's app. What can't be found out is answered as unknown, never as an error: this feeds quiet marks on pages.
 */

/** Deployments whose stored status is doubted, looked at anew in one go. */
const MAX_RECONCILE = 3;
const GIT_LIMITS = { timeoutMs: 15_000, maxChars: 8 * 1024 * 1024 };

export interface ShippedApp {
  projectId: string;
  webAppId: string;
  /** The app's folder on this computer. */
  cwd?: string;
}

export async function shipStatus(upstream: UpstreamLike, app: ShippedApp): Promise<ShipStatus> {
  const { cwd } = app;
  // Before the lists, which show a deployment only as it was when somebody last asked for it.
  const published = {
    preview: await settledRecord(upstream, app, 'preview'),
    production: await settledRecord(upstream, app, 'production'),
  };
  const [local, previewRow, productionRow] = await Promise.all([
    readLocalRef(cwd),
    latestReady(upstream, app, 'preview'),
    latestReady(upstream, app, 'production'),
  ]);
  const ours = {
    preview: unlessReplaced(published.preview, previewRow),
    production: unlessReplaced(published.production, productionRow),
  };
  const previewed = isReadyStatus(ours.preview?.status) ? ours.preview : null;
  const wentLive = isReadyStatus(ours.production?.status) ? ours.production : null;
  const shown = previewed?.localRef ?? previewRow?.sha;
  const live = wentLive?.localRef ?? productionRow?.sha;

  const folder = local.linked ? cwd : undefined;
  const [trees, localAhead, previewAhead] = await Promise.all([
    treesOf(folder, [local.head, shown, live, previewRow?.sha, productionRow?.sha]),
    countAhead(folder, shown, local.head),
    countAhead(folder, live, shown),
  ]);
  const refOf = (row: DeployedRef | null | undefined) =>
    row ? { ...row, inLocalHistory: trees.has(row.sha ?? '') } : null;
  const preview =
    refOf(previewRow) ?? (previewed && { sha: previewed.ref, url: previewed.url, at: previewed.at });
  const production = refOf(productionRow);

  // Every publish and every sync makes a commit, also of what has one: what counts is the code.
  const code = folder ? await sameCode(folder, trees) : trees;
  const content = <T extends string | undefined>(commit: T) => (code.get(commit ?? '') as T) ?? commit;
  const byContent = <T extends DeployedRef | null>(row: T) => row && { ...row, sha: content(row.sha) };
  const recordByContent = (record: PublishRecord | null) =>
    record && { ...record, localRef: content(record.localRef) };
  const state =
    previewRow === undefined || productionRow === undefined
      ? 'unknown'
      : resolveShipState({
          local: { ...local, head: content(local.head) },
          preview: byContent(preview),
          production: byContent(production),
          published: {
            preview: recordByContent(ours.preview),
            production: recordByContent(ours.production),
          },
        });
  return { local, preview, production, published, state, localAhead, previewAhead };
}

/** The record of a publish from here, unless another computer has published something else since. */
function unlessReplaced(
  record: PublishRecord | null,
  row: DeployedRef | null | undefined,
): PublishRecord | null {
  const isReplaced = isReadyStatus(record?.status) && record?.ref && row?.sha && record.ref !== row.sha;
  return isReplaced ? null : record;
}

/** How the app's own repository stands. */
export async function readLocalRef(folder: string | undefined): Promise<LocalRef> {
  if (!folder || !(await isGitRepo(folder))) return { linked: false };
  const args = ['status', '--porcelain=v2', '--branch', '--ignore-submodules=dirty', ...codeFiles(folder)];
  // What its owner does with git meanwhile must not find it locked.
  const { stdout } = await runGit(folder, args, { ...GIT_LIMITS, env: { GIT_OPTIONAL_LOCKS: '0' } });
  const lines = stdout.split('\n').filter(Boolean);
  const fact = (name: string) => new RegExp(`^# branch\\.${name} ([^(].*)$`, 'm').exec(stdout)?.[1];
  return {
    linked: true,
    branch: fact('head'),
    head: fact('oid'),
    dirty: lines.some((line) => !line.startsWith('# ')),
  };
}

/** What each of the commits holds, by commit; those that this checkout doesn't know are left out. */
async function treesOf(
  folder: string | undefined,
  commits: readonly (string | undefined)[],
): Promise<ReadonlyMap<string, string>> {
  if (!folder) return new Map();
  const asked = [...new Set(commits.filter((commit) => commit !== undefined && isCommitId(commit)))];
  const input = asked.map((commit) => `${commit}^{tree}\n`).join('');
  const { stdout } = await runGit(folder, ['cat-file', '--batch-check'], { ...GIT_LIMITS, input });
  const answers = stdout.split('\n');
  return new Map(
    asked.flatMap((commit, i) => {
      const [tree, kind] = answers[i]?.split(' ') ?? [];
      return tree && kind === 'tree' ? [[commit!, tree] as const] : [];
    }),
  );
}

/** The same with one name for all contents whose code doesn't differ. */
async function sameCode(folder: string, trees: ReadonlyMap<string, string>): Promise<Map<string, string>> {
  const names = new Map<string, string>();
  for (const tree of new Set(trees.values())) {
    const isSame = (other: string) =>
      changedCode(folder, other, tree).then(
        (changed) => changed.length === 0,
        () => false,
      );
    const others = [...new Set(names.values())];
    const found = await Promise.all(others.map(isSame));
    names.set(tree, others[found.indexOf(true)] ?? tree);
  }
  return new Map([...trees].map(([commit, tree]) => [commit, names.get(tree) ?? tree]));
}

const isCommitId = (text: string) => /^[0-9a-f]{7,64}$/i.test(text);

/** The content of one commit, under git's own name for it. */
export const treeOf = async (folder: string, commit: string): Promise<string | undefined> =>
  (await treesOf(folder, [commit])).get(commit);

/** How many commits with changes `head` has beyond `base`. */
async function countAhead(folder: string | undefined, base?: string, head?: string): Promise<number | null> {
  if (!folder || !base || !head || !isCommitId(base) || !isCommitId(head)) return null;
  const counted = await runGit(
    folder,
    ['rev-list', '--count', `${base}..${head}`, ...codeFiles(folder)],
    GIT_LIMITS,
  );
  return counted.ok && /^\d+$/.test(counted.stdout.trim()) ? Number(counted.stdout) : null;
}

/** What was published to an environment lately, the newest first; nothing when the cloud doesn't say. */
export async function listDeployments(
  upstream: UpstreamLike,
  { projectId, webAppId }: ShippedApp,
  environment: ShipEnvironment,
): Promise<Deployment[] | undefined> {
  const { data } = await upstream.call({
    path: upstreamPath('projects', projectId, 'deployments'),
    query: { webAppId, environment, limit: '10' },
    reads: DeploymentList,
  });
  return data?.deployments.filter((one) => one.environment === environment);
}

/** The newest deployment of an environment that is ready; null for none, undefined when the cloud doesn't say. */
export async function latestReady(
  upstream: UpstreamLike,
  app: ShippedApp,
  environment: ShipEnvironment,
): Promise<DeployedRef | null | undefined> {
  const rows = await listDeployments(upstream, app, environment);
  if (!rows) return undefined;
  const ready = rows.find(({ status }) => isReadyStatus(status));
  if (ready) return deployedRef(ready);

  // The list tells what was last seen of a deployment, and one is only looked at when somebody asks for it.
  const doubted = rows.filter(({ status }) => isPendingStatus(status));
  for (const row of doubted.slice(0, MAX_RECONCILE)) {
    const seen = await readDeployment(upstream, row.id);
    if (isReadyStatus(seen?.status)) return { ...deployedRef(row), url: seen?.url ?? deployedRef(row).url };
  }
  return null;
}

const deployedRef = ({ git_sha, version, url, created_at }: Deployment): DeployedRef => ({
  sha: git_sha ?? undefined,
  ...(version !== undefined && { version }),
  url: url ?? undefined,
  at: created_at,
});

export type DeploymentNow = Pick<DeployProgressEvent, 'status' | 'url' | 'message'>;

/** How one deployment stands; nothing when that can't be found out. */
export async function readDeployment(
  upstream: UpstreamLike,
  deploymentId: string,
): Promise<DeploymentNow | undefined> {
  const path = upstreamPath('deployments', deploymentId);
  const { data } = await upstream.call({ path, reads: Deployment });
  return data && { status: data.status, url: data.url ?? undefined, message: data.message ?? undefined };
}

/** A publish that was still under way when the app was closed would wait forever in its record. */
export async function settledRecord(
  upstream: UpstreamLike,
  { cwd, webAppId }: ShippedApp,
  environment: ShipEnvironment,
): Promise<PublishRecord | null> {
  const record = await readPublishRecord(cwd, webAppId, environment);
  if (!record?.deploymentId || isReadyStatus(record.status)) return record;
  const seen = await readDeployment(upstream, record.deploymentId);
  if (!seen || seen.status === 'unknown') return record;
  await markPublishStatus(cwd, webAppId, environment, record.deploymentId, seen);
  return { ...record, status: seen.status, url: seen.url ?? record.url };
}
