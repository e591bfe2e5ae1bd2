import { constants, existsSync } from 'node:fs';
import { access, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { IDisposable, IPty } from '@lydell/node-pty';
import type { TerminalRequests } from '@/common/channels/files';
import { messageOf } from '@/common/text/error-message.pure';
import { windowOf } from '@/desktop/windows';
import { askLoginShell, withFoldersToCome } from '@/quarn/cli/agent-path';
import { withBrimletPathAsync } from '@/quarn/cli/brimlet-path';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import {
  bindTerminal,
  onTerminalData,
  onTerminalExit,
  unbindTerminal,
} from '@/quarn/daemon/runs/terminal-capture';
import { withoutOwnMode } from '@/system/own-mode.pure';
import { answerPages, pageChannels } from '@/system/page-channels';
import { runProcess } from '@/system/run-process';

/** The owner's shells, shown by the pages. Each window takes what belongs to its own terminals by their ids. */
interface Terminal {
  pty: IPty;
  /** The page that shows it. */
  pageId: number;
  disposables: IDisposable[];
  exited: Promise<void>;
}

const terminals = new Map<string, Terminal>();
let created = 0;

export function setupTerminalIPC(outbox: Outbox): void {
  answerPages<TerminalRequests>({
    'terminal:create': ({ pageId }, cwd, options) => {
      endWithPage(outbox, pageId);
      return createTerminal(outbox, pageId, cwd, options?.injectBrimletPath === true);
    },
    'terminal:write': (_page, id, data) => running(id).write(data),
    'terminal:resize': (_page, id, cols, rows) => {
      const pty = running(id);
      try {
        pty.resize(Math.max(1, cols), Math.max(1, rows));
      } catch (error) {
        console.error(`[Terminal] Resize failed for ${id}:`, error);
      }
    },
    'terminal:destroy': (_page, id) => destroyTerminal(outbox, id),
    'terminal:bindConversation': (_page, id, conversationId) => {
      bindTerminal(id, conversationId);
      return { ok: true as const };
    },
  });
}

function destroyTerminal(outbox: Outbox, id: string): void {
  unbindTerminal(outbox, id);
  const terminal = terminals.get(id);
  if (!terminal) return;
  void end(id, terminal);
  console.log(`[Terminal] Destroyed terminal ${id}`);
}

const followed = new WeakSet<object>();

/** Once the page has gone, or was loaded anew, nobody would ever see its terminals again. */
function endWithPage(outbox: Outbox, pageId: number): void {
  const window = windowOf(pageId);
  if (!window || followed.has(window)) return;
  followed.add(window);
  const endAll = () => {
    for (const [id, terminal] of terminals) if (terminal.pageId === pageId) destroyTerminal(outbox, id);
  };
  window.webContents.on('did-navigate', endAll);
  window.webContents.on('render-process-gone', endAll);
  window.once('closed', endAll);
}

/** Resolves once every shell is gone, so that none outlives the app. */
export async function cleanupTerminalIPC(): Promise<void> {
  await Promise.all([...terminals].map(([id, terminal]) => end(id, terminal)));
  console.log('[Terminal] All terminals cleaned up');
}

async function createTerminal(
  outbox: Outbox,
  pageId: number,
  cwd: string,
  injectBrimletPath: boolean,
): Promise<{ id: string }> {
  try {
    const { spawn } = await import('@lydell/node-pty');
    const id = `terminal-${++created}`;
    const shell = userShell();
    const folder = cwd || homedir();
    // The shell would start all the same, only to end at once.
    const found = await stat(folder).catch(() => undefined);
    if (!found?.isDirectory()) throw new Error(`There is no folder ${folder} on this computer any more.`);
    // Windows has no start-up files that name what was installed since. On a Mac only a login shell reads those that name what
    // Homebrew installs, and an app opened from the Dock knows the system's programs alone.
    if (process.platform === 'win32') await askLoginShell();
    const isHanded = process.platform !== 'linux';
    const env =
      injectBrimletPath || isHanded
        ? withFoldersToCome(await withBrimletPathAsync())
        : withoutOwnMode(process.env);
    const own = injectBrimletPath ? await ownNpmFolder(env) : undefined;
    const pty = spawn(shell, [], {
      name: 'xterm-256color',
      cols: 80,
      rows: 24,
      cwd: folder,
      env: { ...env, ...own, TERM: 'xterm-256color', COLORTERM: 'truecolor' },
    });

    const disposables = [
      pty.onData((data) => {
        pageChannels().broadcast('terminal:data', { id, data });
        onTerminalData(id, data);
      }),
      pty.onExit(({ exitCode }) => {
        pageChannels().broadcast('terminal:exit', { id, exitCode });
        onTerminalExit(outbox, id, exitCode);
        forget(id);
      }),
    ];
    const exited = new Promise<void>((resolve) => pty.onExit(() => resolve()));
    terminals.set(id, { pty, pageId, disposables, exited });
    console.log(`[Terminal] Created terminal ${id} (shell: ${shell}, cwd: ${folder})`);
    return { id };
  } catch (error) {
    console.error('[Terminal] Failed to create terminal:', error);
    throw new Error(`Failed to create terminal: ${messageOf(error)}`);
  }
}

/** What Node.js brings along. */
const FROM_NODE = ['npm', 'corepack'];

/**
 * For agents that are installed with npm: where its installer for a Mac has put Node.js, only an administrator may add something.
 * Whoever has done so already goes on there.
 */
async function ownNpmFolder(env: NodeJS.Dict<string>): Promise<NodeJS.Dict<string> | undefined> {
  if (process.platform === 'win32') return undefined;
  const { ok, stdout } = await runProcess('npm', ['prefix', '--global'], { env, timeoutMs: NPM_MS });
  if (!ok) return undefined;
  const shared = join(stdout.trim(), 'lib/node_modules');
  const there = await readdir(shared).catch((): string[] => []);
  if ((await isOpenTo(shared)) || there.some((name) => !FROM_NODE.includes(name))) return undefined;
  return { npm_config_prefix: join(homedir(), '.npm-global') };
}
const NPM_MS = 5_000;

/** Also where npm has yet to make the folder, as one that its owner has chosen. */
const isOpenTo = (folder: string): Promise<boolean> =>
  access(folder, constants.W_OK).then(
    () => true,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' && isOpenTo(dirname(folder)),
  );

function userShell(): string {
  if (process.platform === 'win32') return process.env.COMSPEC || 'powershell.exe';
  return process.env.SHELL || (existsSync('/bin/zsh') ? '/bin/zsh' : '/bin/sh');
}

function running(id: string): IPty {
  const terminal = terminals.get(id);
  if (!terminal) throw new Error(`Terminal ${id} not found`);
  return terminal.pty;
}

function forget(id: string): void {
  for (const disposable of terminals.get(id)?.disposables ?? []) disposable.dispose();
  terminals.delete(id);
}

const GRACE_MS = 2_000;

/** Hangs up, as closing a terminal window does; a shell that doesn't mind is forced. */
async function end(id: string, { pty, exited }: Terminal): Promise<void> {
  forget(id);
  kill(pty);
  const force = setTimeout(() => process.platform !== 'win32' && kill(pty, 'SIGKILL'), GRACE_MS);
  await exited;
  clearTimeout(force);
}

function kill(pty: IPty, signal?: string): void {
  try {
    pty.kill(signal);
  } catch {
    // It has ended already.
  }
}
