/*
 * Types the channels between pages and the desktop process for the bridge and for configuration.
 * Request maps pair a channel name with a function: its parameters are what the page passes, its
 * return type what it gets back. Push maps pair a name with a payload. The channel index merges
 * them into `PageRequests` and `PagePushes`, so a changed signature here changes the types derived
 * there.
 */
import type { BridgeResult, BridgeState, BridgeStatus, SecurityPolicy } from '@/common/bridge/bridge-types';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import type {
  ConfigurationArea,
  ConfigurationOwner,
  DesktopConfiguration,
  DetectedBrowser,
  FolderCheck,
  TerminalConfig,
} from '@/common/records/desktop-configuration';

/** Without a bridge client the two reads answer null. */
export interface BridgeRequests {
  'bridge:getStatus': () => BridgeStatus | null;
  'bridge:connect': () => BridgeResult;
  'bridge:forceReconnect': () => BridgeResult;
  'bridge:disconnect': () => BridgeResult;
  'bridge:login': (userId: string, projectId: string, accessToken: string) => BridgeResult;
  'bridge:logout': () => BridgeResult;
  'bridge:getActivityLog': (limit?: number) => BridgeActivityEntry[];
  'bridge:clearActivityLog': () => BridgeResult;
  'bridge:updateSecurity': (policy: Partial<SecurityPolicy>) => BridgeResult;
  'bridge:getSecurity': () => SecurityPolicy | null;
  'bridge:setEnabled': (enabled: boolean) => BridgeResult;
}

/**
 * Calls that change something answer the whole view, so a page can show the result without reading
 * again. Blocking takes the command's text, but unblocking takes its id.
 */
export interface ConfigurationRequests {
  'configuration:read': (owner: ConfigurationOwner) => ConfigurationView;
  /** Replaces one area whole. */
  'configuration:save': (owner: ConfigurationOwner, changes: DesktopConfiguration) => ConfigurationView;
  'configuration:blockCommand': (owner: ConfigurationOwner, command: string) => ConfigurationView;
  'configuration:unblockCommand': (owner: ConfigurationOwner, commandId: string) => ConfigurationView;
  'configuration:allowFolder': (owner: ConfigurationOwner, path: string) => ConfigurationView;
  'configuration:checkFolders': (paths: string[]) => FolderCheck[];
  /** What is named there and doesn't exist, as a sentence for the page. */
  'configuration:checkShell': (shell: TerminalConfig['shell']) => string | null;
  'configuration:detectBrowsers': () => { browsers: DetectedBrowser[] };
}

/** Every area with its values, and which of them hold because they were saved. */
export interface ConfigurationView extends Required<DesktopConfiguration> {
  /**
   * Needed because `Required` makes each area present, so presence alone can't tell a saved area
   * from an unsaved one.
   */
  saved: ConfigurationArea[];
}

/**
 * A payload of `undefined` means that the event's name is the whole message.
 */
export interface BridgePushes {
  'bridge:stateChanged': BridgeState;
  'bridge:activity': BridgeActivityEntry;
  'bridge:tokenExpired': undefined;
  'bridge:deviceNotRegistered': undefined;
}
