import type {
  AgentDetection,
  AgentInstallStatus,
  ConnectResult,
  RolesInjection,
} from '@/common/agents/detection';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { ActiveRunSummary } from '@/common/daemon/active-run';
import type { ConsolePayload } from '@/common/daemon/console';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import type { Change } from '@/common/daemon/kinds';
import type { ActiveScope, DaemonStatus, SessionHandshake } from '@/common/daemon/session';
import type { BuildLogLine } from '@/common/records/deployment';

export interface CliEnsureResult {
  installed: boolean;
  /** No `brimlet` tool was on this computer when the call began. */
  firstInstall: boolean;
  version?: string;
  binPath?: string;
  error?: string;
}

export interface InjectRolesResult {
  ok: boolean;
  result?: RolesInjection;
  reason?: string;
}

/** A question of the daemon to the owner, as pages see it: without the values the route acts on. */
export interface PendingApproval {
  id: string;
  action: string;
  projectId?: string;
  /** One sentence that says what happens. */
  summary: string;
  risk: 'low' | 'medium' | 'high';
  reversible: boolean | 'unknown';
  destinationLabel?: string;
  preview?: Record<string, unknown>;
  createdAt: number;
  expiresAt: number;
}

export interface ApprovalResolution {
  id: string;
  decision: 'allow' | 'deny';
  /** Only when nobody answered in time. */
  reason?: 'timeout';
}

export interface DeployProgressEvent {
  deployId: string;
  projectId: string;
  webAppId?: string;
  taskId?: string;
  taskTitle?: string;
  status: string;
  phase?: string;
  url?: string;
  message?: string;
  terminal?: boolean;
}

/** New lines of what an app's builds, and the published app itself, print in one environment. */
export interface LogProgressEvent {
  projectId: string;
  webAppId?: string;
  environment?: ShipEnvironment;
  entries: BuildLogLine[];
  cursor?: string | number | null;
}

/** Names a task that changed; whoever shows it reads it again. */
export interface TaskChangedEvent {
  taskId: string;
  parentTaskId?: string;
  projectId?: string;
}

export interface ConsoleFeedEvent {
  projectId: string | null;
  data: ConsolePayload | null;
  error: { status?: number; message: string } | null;
  at: number;
}

export interface DaemonDiagnostics {
  running: boolean;
  transport?: 'socket' | 'tcp';
  endpoint?: string;
  startedAt?: number;
  activeRuns: ActiveRunSummary[];
  approvals: Pick<PendingApproval, 'id' | 'action' | 'summary' | 'projectId' | 'createdAt'>[];
  healthWatch: { running: boolean; intervalMs: number; trackedTargets: number };
  progress: { deployPollers: number; logTails: number };
}

export interface SetProjectInput {
  /** Blank or absent clears the scope. */
  projectId?: string;
  orgId?: string;
  projectName?: string;
}

export type SetProjectReply = { ok: true; scoped: boolean; projectFolder?: string | null };

export interface CaptureRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type CaptureReply = { ok: true; dataUrl: string } | { ok: false; reason: string };

export interface InspectPreviewInput {
  url: string;
  /** The frame's own, for the messages between it and the page. */
  nonce: string;
}

export interface QuarnRequests {
  'quarn:getStatus': () => DaemonStatus;
  'quarn:getDiagnostics': () => DaemonDiagnostics;
  /** Undefined while no daemon runs. Never with the token. */
  'quarn:getSession': () => Omit<SessionHandshake, 'token'> | undefined;
  'quarn:getActiveScope': () => ActiveScope;
  'quarn:setActiveProject': (input: SetProjectInput) => SetProjectReply;
  'quarn:registerPreviewUrl': (url: string) => boolean;
  /** Has a framed preview tell which of its elements is clicked. False when it isn't there. */
  'quarn:inspectPreview': (input: InspectPreviewInput) => boolean;
  /** Loads the page that a framed preview has been led to anew. False when none of that address is there. */
  'quarn:reloadPreview': (url: string) => boolean;
  /** The file, line and column of an element that was pointed at in the preview at `url`. */
  'quarn:findSource': (input: { url: string; built: string }) => string | null;
  'quarn:detectAgents': () => AgentDetection[];
  'quarn:connectAgent': (input: { agent: string; projectDir?: string }) => ConnectResult;
  'quarn:agentInstallStatus': () => AgentInstallStatus;
  'quarn:ensureCli': (input?: { force?: boolean }) => CliEnsureResult;
  'quarn:injectRoles': (input?: { projectDir?: string }) => InjectRolesResult;
  'quarn:apiFetch': (request: ApiFetchRequest) => ApiFetchResult;
  'quarn:design:captureRect': (rect: CaptureRect) => CaptureReply;
  'quarn:approval:respond': (input: { id: string; allow: boolean }) => boolean;
  'quarn:approval:pending': () => PendingApproval[];
  'quarn:console:subscribe': (options: Record<string, unknown>) => void;
  'quarn:console:unsubscribe': () => void;
  'quarn:console:setExpanded': (expanded: boolean) => void;
  'quarn:console:refresh': () => void;
  /** For what a page wrote without the daemon. */
  'quarn:announceChange': (change: Change) => void;
}

export interface QuarnPushes {
  'quarn:scope:changed': ActiveScope;
  'quarn:console:feed': ConsoleFeedEvent;
  'quarn:approval:request': PendingApproval;
  'quarn:approval:resolved': ApprovalResolution;
  'quarn:deploy:progress': DeployProgressEvent;
  'quarn:logs:progress': LogProgressEvent;
  'quarn:tasks:changed': TaskChangedEvent;
  'quarn:changed': Change;
}
