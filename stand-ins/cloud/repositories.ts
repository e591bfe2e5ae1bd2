import { execFile, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { badRequest, conflict, notFound } from './failure';

const run = promisify(execFile);

/** Code travels as git bundles; each app and each cloud agent's workspace has one bare repository. */

export const WORKING_BRANCH = 'dev';
export const LIVE_BRANCH = 'main';

const COMMIT = /^[0-9a-f]{40}$/;

const AUTHOR = { name: 'Brimlet', email: 'cloud@brimlet.local' };

/** A person's own git settings and an outer repository must not change what happens here. */
const environment = () => {
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  return {
    ...Object.fromEntries(own),
    NODE_ENV: process.env.NODE_ENV,
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_AUTHOR_NAME: AUTHOR.name,
    GIT_AUTHOR_EMAIL: AUTHOR.email,
    GIT_COMMITTER_NAME: AUTHOR.name,
    GIT_COMMITTER_EMAIL: AUTHOR.email,
  };
};

export async function gitIn(folder: string, ...args: string[]): Promise<string> {
  const options = { cwd: folder, env: environment(), maxBuffer: 64 * 1024 * 1024, timeout: 120_000 };
  return (await run('git', args, options)).stdout.trim();
}

/** A branch name that git takes and that can't be read as an option. */
async function checked(folder: string, branch: string): Promise<string> {
  const fine = await gitIn(folder, 'check-ref-format', `refs/heads/${branch}`).then(
    () => !branch.startsWith('-'),
    () => false,
  );
  if (!fine) throw badRequest(`"${branch}" is no name for a branch.`);
  return `refs/heads/${branch}`;
}

const commitAt = (folder: string, ref: string) =>
  gitIn(folder, 'rev-parse', '--verify', '--quiet', `${ref}^{commit}`).catch(() => null);

/** One commit with these files on the working branch, in a single pass. */
function fill(folder: string, files: Record<string, string>): Promise<void> {
  const when = `${Math.floor(Date.now() / 1000)} +0000`;
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`;
  const changes = Object.entries(files).map(([path, text]) => `M 100644 inline ${path}\n${data(text)}`);
  const commit = `commit refs/heads/${WORKING_BRANCH}\ncommitter ${AUTHOR.name} <${AUTHOR.email}> ${when}\n`;
  return new Promise((done, fail) => {
    const child = spawn('git', ['fast-import', '--quiet'], {
      cwd: folder,
      env: environment(),
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    child.once('error', fail);
    child.once('close', (code) =>
      code === 0 ? done() : fail(new Error(`git fast-import ended with ${code}.`)),
    );
    child.stdin.end(`${commit}${data('Start')}${changes.join('')}`);
  });
}

export interface SourceAnswer {
  bundleBase64: string;
  branch: string;
  head: string;
  shallowBoundaries: string[];
  gitDeltaVersion: 1;
}

export interface UploadedVersion {
  ref: string;
  branch: string;
  head: string;
}

/** Of larger ones so many would fill the memory. */
const MOST_REMEMBERED = 1_000_000;

export class Repositories {
  private readonly filling = new Map<string, Promise<void>>();
  /** The last answer for each branch: whoever writes in a project asks for all of its apps. */
  private readonly answers = new Map<string, SourceAnswer>();

  constructor(private readonly folder: string) {}

  path(id: string): string {
    return join(this.folder, `${id}.git`);
  }

  /** Makes the repository with its first files. It appears whole, so a stop halfway leaves none. */
  prepare(id: string, files: Record<string, string>): Promise<void> {
    if (existsSync(this.path(id))) return Promise.resolve();
    const known = this.filling.get(id);
    if (known) return known;
    const work = this.make(id, files).finally(() => this.filling.delete(id));
    this.filling.set(id, work);
    return work;
  }

  private async make(id: string, files: Record<string, string>): Promise<void> {
    await mkdir(this.folder, { recursive: true });
    const draft = await mkdtemp(join(this.folder, '.draft-'));
    try {
      await gitIn(draft, 'init', '--quiet', '--bare', `--initial-branch=${WORKING_BRANCH}`);
      if (Object.keys(files).length > 0) await fill(draft, files);
      await rename(draft, this.path(id));
    } catch (error) {
      await rm(draft, { recursive: true, force: true });
      throw error;
    }
  }

  /** Waits for the repositories that are being made. */
  async settle(): Promise<void> {
    await Promise.allSettled(this.filling.values());
  }

  isReady(id: string): boolean {
    return existsSync(this.path(id));
  }

  async remove(id: string): Promise<void> {
    await this.filling.get(id)?.catch(() => {});
    // An upload may still write into it.
    await rm(this.path(id), { recursive: true, force: true, maxRetries: 10 });
  }

  /** The whole history of a branch. */
  async read(id: string, branch = WORKING_BRANCH): Promise<SourceAnswer> {
    if (!this.isReady(id)) throw conflict('branch is not ready', 'not_ready');
    const folder = this.path(id);
    const key = `${id} ${branch}`;
    const last = this.answers.get(key);
    if (
      last &&
      (await readFile(join(folder, 'refs/heads', branch), 'utf8').catch(() => '')).trim() === last.head
    )
      return last;
    const ref = await checked(folder, branch);
    const head = await commitAt(folder, ref);
    if (!head) throw notFound('branch');
    const { stdout } = await run('git', ['bundle', 'create', '--quiet', '-', ref], {
      cwd: folder,
      env: environment(),
      encoding: 'buffer',
      maxBuffer: 512 * 1024 * 1024,
    });
    const bundleBase64 = stdout.toString('base64');
    const answer: SourceAnswer = { bundleBase64, branch, head, shallowBoundaries: [], gitDeltaVersion: 1 };
    if (bundleBase64.length <= MOST_REMEMBERED) this.answers.set(key, answer);
    else this.answers.delete(key);
    return answer;
  }

  /**
   * Puts an uploaded bundle's `HEAD` on the branch. With a base the branch moves only while it still points
   * there; without one the upload replaces it, whatever its history.
   */
  async write(id: string, branch: string, bundle: Buffer, base?: string): Promise<UploadedVersion> {
    if (base !== undefined && !COMMIT.test(base)) throw badRequest('"baseSha" must be a full commit id.');
    const folder = this.path(id);
    const ref = await checked(folder, branch);
    if (base && (await commitAt(folder, ref)) !== base) throw moved();
    const incoming = `refs/incoming/${randomUUID()}`;
    const temporary = await mkdtemp(join(tmpdir(), 'brimlet-bundle-'));
    try {
      const file = join(temporary, 'upload.bundle');
      await writeFile(file, bundle);
      await gitIn(folder, 'fetch', '--quiet', '--no-tags', file, `+HEAD:${incoming}`).catch(() => {
        throw badRequest('This upload is not a git bundle with a HEAD that fits this repository.');
      });
      const head = await gitIn(folder, 'rev-parse', '--verify', `${incoming}^{commit}`);
      const lease = base ? [base] : [];
      await gitIn(folder, 'update-ref', ref, head, ...lease).catch((error) => {
        throw base ? moved() : error;
      });
      return { ref: await this.mint(folder, head), branch, head };
    } catch (error) {
      throw this.isReady(id) ? error : notFound('repository');
    } finally {
      await gitIn(folder, 'update-ref', '-d', incoming).catch(() => {});
      await rm(temporary, { recursive: true, force: true });
    }
  }

  /** The commit that a branch or a version's name stands for. */
  async resolve(id: string, name: string): Promise<string | null> {
    if (!this.isReady(id)) return null;
    return gitIn(
      this.path(id),
      'rev-parse',
      '--verify',
      '--quiet',
      '--end-of-options',
      `${name}^{commit}`,
    ).catch(() => null);
  }

  /** Lays the files of a commit into a folder. */
  async checkOut(id: string, commit: string, target: string): Promise<void> {
    const index = join(target, '..', `index-${randomUUID()}`);
    await mkdir(target, { recursive: true });
    const place = { GIT_DIR: this.path(id), GIT_WORK_TREE: target, GIT_INDEX_FILE: index };
    const options = { cwd: target, env: { ...environment(), ...place }, timeout: 120_000 };
    try {
      await run('git', ['read-tree', commit], options);
      await run('git', ['checkout-index', '--all', '--force'], options);
    } finally {
      await rm(index, { force: true });
    }
  }

  /** Brings a commit's files into production, as a merge that keeps both histories. */
  async publish(id: string, commit: string): Promise<string> {
    const folder = this.path(id);
    const live = await commitAt(folder, `refs/heads/${LIVE_BRANCH}`);
    const parents = [...(live ? ['-p', live] : []), '-p', commit];
    const merged = await gitIn(folder, 'commit-tree', `${commit}^{tree}`, ...parents, '-m', 'Publish');
    await gitIn(folder, 'update-ref', `refs/heads/${LIVE_BRANCH}`, merged);
    return merged;
  }

  /** The first line that a commit was described with. */
  messageOf(id: string, commit: string): Promise<string> {
    return gitIn(this.path(id), 'log', '-1', '--format=%s', commit);
  }

  /** A commit of our own with the same files. It names this version and is never part of a client's history. */
  private async mint(folder: string, head: string): Promise<string> {
    const name = randomUUID();
    const ref = await gitIn(folder, 'commit-tree', `${head}^{tree}`, '-m', `Version ${name}`);
    await gitIn(folder, 'update-ref', `refs/versions/${name}`, ref);
    return ref;
  }
}

const moved = () => conflict('The branch has moved since this upload began. Pull and try again.');
