/** What the bridge may do on this computer. The three lists that refuse or ask can grow, never shrink below the defaults. */
export interface SecurityPolicy {
  /** When not empty, a file path must match one of these patterns. */
  allowedPaths: string[];
  /** Refused before anything else, also when only named inside a command. */
  blockedPaths: string[];
  /** When not empty, a command must begin with one of these. */
  allowedCommands: string[];
  blockedCommands: string[];
  maxFileSizeBytes: number;
  rateLimitPerMinute: number;
  /** `capability.method` keys that need the user's approval. */
  requireApprovalFor: string[];
}

/** The `bridge` record of the app configuration: this computer's identity and its sign-in to the cloud. */
export interface BridgeConfig {
  enabled: boolean;
  /** WebSocket base; the client adds the bridge path. */
  serverUrl: string;
  coreApiUrl: string;
  autoConnect: boolean;
  /** This computer towards the cloud; the cloud's own id of its record is `bridgeDeviceId`. */
  deviceId: string;
  deviceName: string;
  platform?: string;
  /** Secret: bearer of the WebSocket and of the daemon's calls. Never leaves the process. */
  authToken?: string;
  userId?: string;
  projectId?: string;
  projectName?: string;
  bridgeDeviceId?: string;
  security: SecurityPolicy;
  alwaysAllowRules?: string[];
}

export type BridgeState = 'disconnected' | 'connecting' | 'connected' | 'error';

/** What pages and the tray read of the bridge. It never carries the token. */
export interface BridgeStatus {
  state: BridgeState;
  enabled: boolean;
  deviceId: string;
  deviceName: string;
  platform?: string;
  serverUrl: string;
  isLoggedIn: boolean;
  userId?: string;
  projectId?: string;
  projectName?: string;
  bridgeDeviceId?: string;
  /** Milliseconds since the epoch; absent while not connected. */
  connectedSince?: number;
  requestsToday: number;
  loginInProgress: boolean;
}

export type CapabilityParams = Record<string, unknown>;

/** What an agent asks of this computer, as it is checked, shown to the user and run. */
export interface CapabilityCall {
  capability: string;
  method: string;
  params: CapabilityParams;
}

/** How things are as the owner is asked about a call. They decide by it, and its parameters don't tell. */
export interface Circumstances {
  notes: readonly string[];
  /** Something goes that nobody can bring back. */
  isFinal: boolean;
}

export interface CapabilityRequest extends CapabilityCall {
  /** Chosen by the cloud, echoed unchanged; any JSON value. */
  id: unknown;
}

export interface ToolParameter {
  name: string;
  type: 'string' | 'number' | 'boolean' | 'array';
  description: string;
  required: boolean;
}

/** A capability method under the name agents call it by. */
export interface ToolDefinition {
  name: string;
  description: string;
  category: string;
  capability: string;
  method: string;
  parameters: ToolParameter[];
}

/** A tool as agents see it. */
export type ToolListing = Omit<ToolDefinition, 'capability' | 'method'>;

/** What a tool name leads to, once the hard checks have passed. `params` are those to run it with. */
export type ToolResolution =
  | {
      status: 'ok';
      capability: string;
      method: string;
      params: CapabilityParams;
      requiresApproval: boolean;
      /** The owner wants to be asked each time, whatever they allowed before. */
      everyTime?: boolean;
    }
  | { status: 'error'; reason: string };

/** The older answer style of page channels. */
export type BridgeResult = { success: true } | { success: false; error: string };
