import { messageOf } from '@/common/text/error-message.pure';
import { stripControlSequences } from '@/common/text/terminal-text.pure';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { killTree } from '@/system/child-registry';
import { freePort, portOpen, waitForPort } from '@/system/loopback';
import { startNpx } from '@/system/npx';
import { serialQueue } from '@/system/serial-queue';
import type { WorkspaceKind } from './workspace-paths';

/**
 * The servers that show what is being made in a workspace. They take long to come up and stay until the app quits, so
 * that a page may ask for its own each time it is opened.
 */

/** A first run fetches the tool, which can take a while. */
const READY_TIMEOUT_MS = 90_000;
const MAX_OUTPUT = 4_000;
const SHOWN_OUTPUT = 1_500;

/** A fixed version: what is fetched and run is what was tried. */
const VIDEO_TOOL = 'hyperframes@0.9.84';

const PREVIEW_HOST = 'app-videos.localhost';

export interface Workspace {
  kind: WorkspaceKind;
  workspacePath: string;
}

export interface CreativePreview extends Workspace {
  port: number;
  url: string;
}

export type PreviewStartResult =
  | { ok: true; server: CreativePreview /** It ran already. */; reused: boolean }
  | { ok: false; error: string /** What the system or the server said. */; detail?: string };

interface Entry {
  shown: CreativePreview;
  child: ReturnType<typeof startNpx>;
  output: string;
  /** Ends the wait for a server that has gone. */
  gone: AbortController;
}

const servers = new Map<string, Entry>();
const queue = serialQueue();
const keyOf = ({ kind, workspacePath }: Workspace) => `${kind}::${workspacePath}`;

/** What `npx` is to run; nothing for what can't be shown. It stays in the foreground, so that it ends with the app. */
function commandFor({ kind }: Workspace, port: number) {
  if (kind !== 'video-editings') return undefined;
  return {
    args: ['--yes', VIDEO_TOOL, 'preview', '--port', String(port), '--foreground', '--no-open'],
    // Pages show it under this name, where it doesn't get to see the user's session.
    env: { HYPERFRAMES_PREVIEW_ALLOWED_HOSTS: `${PREVIEW_HOST}:${port}` },
  };
}

/** Any number of starts of one workspace give one server. Never rejects. */
export const startPreview = (workspace: Workspace): Promise<PreviewStartResult> =>
  queue(keyOf(workspace), () => start(workspace));

async function start(workspace: Workspace): Promise<PreviewStartResult> {
  const key = keyOf(workspace);
  const known = servers.get(key);
  if (known && (await portOpen(known.shown.port))) return { ok: true, server: known.shown, reused: true };
  if (known) await end(key);

  const port = await freePort().catch(() => 0);
  if (!port) return { ok: false, error: "Couldn't find a free port for the preview." };
  const command = commandFor(workspace, port);
  if (!command) return { ok: false, error: 'Brimlet does not know how to preview that workspace.' };
  const env = { ...(await agentPathEnv()), ...command.env };
  let entry: Entry;
  try {
    const child = startNpx(command.args, { cwd: workspace.workspacePath, env, fetch: true });
    const { kind, workspacePath } = workspace;
    const shown = { kind, workspacePath, port, url: `http://localhost:${port}` };
    entry = { shown, child, output: '', gone: new AbortController() };
  } catch (error) {
    return { ok: false, error: "Couldn't start the preview server.", detail: messageOf(error) };
  }
  servers.set(key, entry);
  follow(key, entry);

  if (await waitForPort(port, READY_TIMEOUT_MS, entry.gone.signal)) {
    return { ok: true, server: entry.shown, reused: false };
  }
  await end(key);
  const detail = entry.output.slice(-SHOWN_OUTPUT);
  return { ok: false, error: "The preview server didn't come up.", detail };
}

function follow(key: string, entry: Entry): void {
  const { child } = entry;
  // Whatever it asks, nobody answers: it is to fail where that can be told.
  child.stdin.on('error', () => {}).end();
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (part: string) => {
      // The whole text, since a sequence can arrive in two parts.
      entry.output = stripControlSequences(entry.output + part).slice(-MAX_OUTPUT);
    });
  }
  const gone = () => {
    if (servers.get(key) === entry) servers.delete(key);
    entry.gone.abort();
  };
  child.once('exit', gone);
  child.once('error', (error) => {
    entry.output ||= error.message;
    gone();
  });
}

async function end(key: string): Promise<void> {
  const entry = servers.get(key);
  if (!entry) return;
  await killTree(entry.child);
  if (servers.get(key) === entry) servers.delete(key);
}

/** False when none was running. */
export async function stopPreview(kind: WorkspaceKind, workspacePath: string): Promise<boolean> {
  const key = keyOf({ kind, workspacePath });
  const running = servers.has(key);
  await end(key);
  return running;
}

/** For the end of the app, which none of them may outlive. */
export async function stopAllPreviews(): Promise<void> {
  await Promise.all([...servers.keys()].map(end));
}

export const listPreviews = (): CreativePreview[] => [...servers.values()].map(({ shown }) => shown);
