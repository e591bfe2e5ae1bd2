/*
 * Answers what pages ask over the `quarn:` channels, by handing each request to the daemon, its
 * feed, its approvals or the preview helpers. Handlers that need the listening server wait for
 * `whenKnown` on each call, and most then have an answer of their own for a daemon that can't run.
 * The others use parts that exist before it listens and answer at once. Console subscriptions are
 * tied to the window that asked, through a set of page ids shared by the whole module.
 */
import type { ConnectResult } from '@/common/agents/detection';
import type { CaptureRect, CaptureReply, DaemonDiagnostics, QuarnRequests } from '@/common/channels/quarn';
import type { Kind } from '@/common/daemon/kinds';
import { messageOf } from '@/common/text/error-message.pure';
import { windowOf } from '@/desktop/windows';
import { detectAgent, detectAgentsAnew, tellOfAgentTools } from '@/quarn/cli/agent-detector';
import { agentInstallStatus, connectAgent } from '@/quarn/cli/connect-agent';
import type { ConsoleFeeder } from '@/quarn/daemon/console/console-feed';
import { getHealthWatchStatus } from '@/quarn/daemon/console/health-watch';
import { findSource } from '@/quarn/daemon/design/source-position';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import type { QuarnDaemon } from '@/quarn/daemon/server/server';
import { getProgressStatus } from '@/quarn/daemon/shipping/deploy-poller';
import { announceChange } from '@/system/changes';
import { answerPages } from '@/system/page-channels';
import { activeScope, setActiveProject } from './active-project';
import type { AppDaemon } from './app-daemon';
import { ensureCliInstalled } from './cli-refresh';
import { ensurePreviewReachable, registerQuarnPreviewUrl } from './preview-headers';
import { inspectPreview, reloadPreview } from './preview-inspector';
import { injectRolesIntoMainAgent } from './roles-injection';

/** The pages that frame previews: the studio, projects with their apps, dashboard, home and workspace. */
const PREVIEW_REGISTER_PATHS = [
  '/quarn',
  '/projects',
  '/dashboard',
  '/home',
  '/collab',
  '/library',
  '/command-deck',
];

/** What pages write in the cloud themselves, past the daemon that keeps the command center up to date. */
const IN_COMMAND_CENTER: readonly Kind[] = ['ai-tasks', 'tasks'];

/** Answers the pages' channels to the daemon. */
export function registerQuarnIpc(daemon: AppDaemon): void {
  // These can be taken once because they stay the same for the life of the `AppDaemon`. Its
  // `server` can't: it is set when the daemon comes up and cleared when it stops, so handlers ask
  // for it anew each time.
  const { feed, parts } = daemon;
  const { approvals, openProject } = parts;

  answerPages<QuarnRequests>({
    'quarn:apiFetch': (_, request) => daemon.ask(request),
    'quarn:getStatus': async () => {
      const server = await daemon.whenKnown();
      return server
        ? { running: true, endpoint: server.getEndpoint(), port: server.getPort() }
        : { running: false };
    },
    'quarn:getDiagnostics': async () => diagnostics(await daemon.whenKnown()),
    'quarn:getSession': async () => {
      const server = await daemon.whenKnown();
      // The token is taken out here, so the page gets the rest of the session without the key.
      const { token: _kept, ...session } = server?.getSession() ?? {};
      // Without a server this gives undefined and not the empty object that the line above falls
      // back to.
      return server && session;
    },

    'quarn:getActiveScope': () => activeScope(openProject),
    'quarn:setActiveProject': (_, input) => setActiveProject(daemon, input ?? {}),

    'quarn:detectAgents': detectAgentsAnew,
    'quarn:connectAgent': (_, input) => connect(daemon, input),
    'quarn:agentInstallStatus': agentInstallStatus,
    'quarn:ensureCli': (_, input) => ensureCliInstalled({ force: input?.force === true }),
    'quarn:injectRoles': async (_, input) => {
      try {
        // The daemon may be undefined here; the injection is called all the same, and whatever it
        // throws reaches the page as a reason.
        return await injectRolesIntoMainAgent(await daemon.whenKnown(), { projectDir: input?.projectDir });
      } catch (error) {
        return { ok: false, reason: messageOf(error) };
      }
    },

    'quarn:approval:respond': (_, { id, allow }) => approvals.resolveApproval(id, allow === true),
    'quarn:approval:pending': () => approvals.listPendingApprovals(),

    'quarn:console:subscribe': ({ pageId }, options) => {
      // Only a literal `true` expands the feed, so missing options mean a collapsed one.
      feed.subscribeConsoleFeed(pageId, options?.expanded === true);
      forgetWhenClosed(feed, pageId);
    },
    'quarn:console:unsubscribe': ({ pageId }) => feed.unsubscribeConsoleFeed(pageId),
    'quarn:console:setExpanded': ({ pageId }, expanded) =>
      feed.setConsoleFeedExpanded(pageId, expanded === true),
    'quarn:console:refresh': refreshConsoleFeed,

    'quarn:announceChange': (_, change) => {
      announceChange(change);
      if (IN_COMMAND_CENTER.includes(change.kind)) refreshConsoleFeed();
    },

    'quarn:registerPreviewUrl': async ({ pageId, url: page }, url) => {
      const { pathname } = new URL(page);
      // Matches a whole path segment: `/projects` and `/projects/p1` pass, `/projects-old`
      // doesn't. The path is that of the calling page, not of the preview it wants to register.
      if (!PREVIEW_REGISTER_PATHS.some((path) => pathname === path || pathname.startsWith(`${path}/`))) {
        return false;
      }
      // The preview is made reachable only once its address has been registered; if that is
      // refused, the page gets the refusal and the second step never runs.
      return registerQuarnPreviewUrl(pageId, url) && ensurePreviewReachable(url);
    },
    'quarn:inspectPreview': ({ pageId }, input) =>
      inspectPreview(windowOf(pageId)?.webContents.mainFrame.frames ?? [], input),
    'quarn:reloadPreview': ({ pageId }, url) =>
      reloadPreview(windowOf(pageId)?.webContents.mainFrame.frames ?? [], url),
    'quarn:findSource': (_, { url, built }) => findSource(url, built),
    'quarn:design:captureRect': ({ pageId }, rect) => captureRect(pageId, rect),
  });
}

/** Gives an agent the `brimlet` tool, its teaching, the way to the daemon, and the team it leads. */
async function connect(
  app: AppDaemon,
  input: { agent: string; projectDir?: string },
): Promise<ConnectResult> {
  const { agent, projectDir } = input ?? {};
  // A call without any input ends here too, since it is read as an empty object. The check comes
  // before the wait for the daemon, so a bad request is answered even while the daemon is still
  // coming up.
  if (!agent) return { ok: false, error: { code: 'bad_request', message: 'Missing agent.' } };
  const daemon = await app.whenKnown();
  if (!daemon) {
    const message = 'Brimlet Code daemon not running; cannot write session.';
    return { ok: false, error: { code: 'not_connected', message } };
  }
  try {
    // Awaited before connecting, so `detected` tells what was found before this call changed
    // anything.
    const detected = await detectAgent(agent);
    const connection = await connectAgent(agent, daemon.getSession(), projectDir);
    // Roles are an extra: if giving them fails, the agent still counts as connected and `roles` is
    // undefined. A failure of the two steps above ends in the `catch` below and fails the whole
    // call.
    const injected = await injectRolesIntoMainAgent(daemon, { fallbackMain: agent, projectDir }).catch(
      () => undefined,
    );
    tellOfAgentTools();
    return { ok: true, detected, ...connection, roles: injected?.result };
  } catch (error) {
    return { ok: false, error: { code: 'internal', message: messageOf(error) } };
  }
}

function diagnostics(daemon: QuarnDaemon | undefined): DaemonDiagnostics {
  // Read before the daemon is looked at, because both are reported even when it isn't running.
  const background = {
    healthWatch: getHealthWatchStatus(),
    progress: getProgressStatus(),
  };
  if (!daemon) return { running: false, activeRuns: [], approvals: [], ...background };
  // A socket path decides both fields: with one, the transport is `socket` and the path is the
  // endpoint; without one it is `tcp` and the daemon's own endpoint.
  const socketPath = daemon.getSocketPath();
  return {
    running: true,
    transport: socketPath ? 'socket' : 'tcp',
    endpoint: socketPath ?? daemon.getEndpoint(),
    startedAt: daemon.getStartedAt(),
    activeRuns: listActiveRuns(),
    approvals: daemon.parts.approvals
      .listPendingApprovals()
      .map(({ id, action, summary, projectId, createdAt }) => ({
        id,
        action,
        summary,
        projectId,
        createdAt,
      })),
    ...background,
  };
}

/**
 * Ids of the pages whose window already has a `closed` listener. Pages may subscribe again and
 * again, and without this each time would add another listener to the same window.
 */
const watching = new Set<number>();

/** A window that is closed has no chance to end its subscription. */
function forgetWhenClosed(feed: ConsoleFeeder, pageId: number): void {
  // An id that is already watched and one without a window both give undefined, and nothing is
  // added.
  const window = watching.has(pageId) ? undefined : windowOf(pageId);
  if (!window) return;
  watching.add(pageId);
  window.once('closed', () => {
    // Frees the id along with the listener, so that a later subscription under it is watched
    // again.
    watching.delete(pageId);
    feed.unsubscribeConsoleFeed(pageId);
  });
}

/** A picture of a part of the calling window: only the process can draw what a page shows. */
async function captureRect(pageId: number, rect: CaptureRect): Promise<CaptureReply> {
  const window = windowOf(pageId);
  if (!window) return { ok: false, reason: 'no window' };
  const { x = 0, y = 0, width, height } = rect ?? {};
  // `Number.isFinite` converts nothing, so a missing rectangle, a width of `'10'`, NaN and zero
  // are all turned down before the window is asked to draw.
  if (!(Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0)) {
    return { ok: false, reason: 'nothing to capture' };
  }
  try {
    // The corner is rounded and kept from going negative: x -4.2 becomes 0, and y 10.6 becomes 11.
    const image = await window.webContents.capturePage({
      x: Math.max(0, Math.round(x)),
      y: Math.max(0, Math.round(y)),
      width: Math.round(width),
      height: Math.round(height),
    });
    return { ok: true, dataUrl: image.toDataURL() };
  } catch (error) {
    return { ok: false, reason: messageOf(error) };
  }
}
