import type { BridgePushes, BridgeRequests } from './bridge';
import type { DesktopPushes, DesktopRequests } from './desktop';
import type { FilesPushes, FilesRequests } from './files';
import type { QuarnPushes, QuarnRequests } from './quarn';
import type { ShellPushes, ShellRequests } from './shell';
import type { WorkspacePushes, WorkspaceRequests } from './workspace';

/**
 * Every request a page can make of the desktop process: channel name to the function it calls.
 * The preload, the handler and the page all take their types from here.
 */
interface PageRequests
  extends QuarnRequests,
    ShellRequests,
    DesktopRequests,
    FilesRequests,
    WorkspaceRequests,
    BridgeRequests {}

/** Every message the process pushes to pages: channel name to the payload it carries. */
export interface PagePushes
  extends QuarnPushes,
    ShellPushes,
    DesktopPushes,
    FilesPushes,
    WorkspacePushes,
    BridgePushes {}

export type RequestChannel = keyof PageRequests;
export type PushChannel = keyof PagePushes;
export type RequestArgs<C extends RequestChannel> = Parameters<PageRequests[C]>;
export type RequestAnswer<C extends RequestChannel> = Awaited<ReturnType<PageRequests[C]>>;
