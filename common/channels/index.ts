import type { BridgePushes, BridgeRequests, ConfigurationRequests } from './bridge';
import type {
  BrowserRequests,
  DesktopPushes,
  ExtensionRequests,
  PermissionRequests,
  ScreenContextRequests,
  VoiceDesktopRequests,
} from './desktop';
import type { AttachmentRequests, CollabRequests, FilesPushes, TerminalRequests } from './files';
import type { QuarnPushes, QuarnRequests } from './quarn';
import type {
  ApprovalSurfaceRequests,
  ChatWindowRequests,
  DeckRequests,
  DesktopAuthRequests,
  DialogRequests,
  MainWindowRequests,
  NativeServiceRequests,
  ShellPushes,
  StartRequests,
  TalkRequests,
  UnsavedRequests,
  UpdaterRequests,
  VoiceHudRequests,
} from './shell';
import type { WorkflowRequests, WorkspacePushes, WorkspaceRequests } from './workspace';

/**
 * Every request a page can make of the desktop process: channel name to the function it calls. The preload, the handler
 * and the page all take their types from here. Each family is answered whole, in one place.
 */
export interface PageRequests
  extends BridgeRequests,
    ConfigurationRequests,
    BrowserRequests,
    ExtensionRequests,
    VoiceDesktopRequests,
    PermissionRequests,
    ScreenContextRequests,
    CollabRequests,
    AttachmentRequests,
    TerminalRequests,
    QuarnRequests,
    StartRequests,
    MainWindowRequests,
    UnsavedRequests,
    NativeServiceRequests,
    DialogRequests,
    UpdaterRequests,
    DesktopAuthRequests,
    DeckRequests,
    ChatWindowRequests,
    VoiceHudRequests,
    TalkRequests,
    ApprovalSurfaceRequests,
    WorkspaceRequests,
    WorkflowRequests {}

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
