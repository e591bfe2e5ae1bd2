import type {
  CapabilityCall,
  CapabilityParams,
  Circumstances,
  ToolDefinition,
  ToolResolution,
} from '@/common/bridge/bridge-types';
import type { DaemonLine, TypesOf } from '@/common/daemon/routes';
import type { RecordKind } from '@/common/daemon/routes/named';
import type { NamesIn } from '@/common/router.pure';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { CloudAccess, Upstream } from '@/quarn/daemon/cloud/upstream';
import type { Autonomy } from './approval-rules.pure';
import type { Approvals } from './approvals';
import type { OpenProject } from './project-scope';
import type { OrgLookup, RequestScope } from './project-scope.pure';
import type { TypedRequest, TypedResponse } from './terms';

/** What the shell hands the daemon. Read live on every use, so that signing in or out counts at once. */
export interface QuarnHostContext extends CloudAccess {
  /** The project the bridge is signed in to; it doubles as the default project. */
  getWorkspaceId(): string | undefined;
  getDefaultProjectId(): string | undefined;
}

/** The live agent run a request comes from. */
export interface RouteRunContext {
  id: string;
  projectId: string;
  autonomy?: Autonomy;
  origin?: string;
}

/** What a live run tells the request pipeline about itself. */
export interface LiveRun {
  projectId: string;
  autonomy?: Autonomy;
  origin?: string;
}

/**
 * What the areas of the daemon work with. It is put together once, by `daemonParts`, and handed down from there: with every
 * call, turn and plan. A function asks for those parts that it uses, so that a test sees what it must give.
 */
export interface DaemonParts {
  host: QuarnHostContext;
  /** The way to the cloud backend. */
  upstream: Upstream;
  /** What must reach the cloud, however long that takes. */
  outbox: Outbox;
  /** What waits for the owner's yes. */
  approvals: Approvals;
  openProject: OpenProject;
  /** Where it keeps what no other computer has. */
  dataFolder: string;
  desktop: Desktop;
  /** Called whenever somebody is about to work in a project's folder, to bring there in the background what agents need. */
  equipFolder(folder: string, isNew: boolean): void;
}

/** Both ways to the cloud backend. */
export type CloudParts = Pick<DaemonParts, 'upstream' | 'outbox'>;

// biome-ignore lint/suspicious/noExplicitAny: a function for many routes knows neither
type Unsaid = { takes: any; gives: any };
type TermsOf<Of> = [Of] extends [never] ? Unsaid : [Of] extends [DaemonLine] ? TypesOf<Of> : Unsaid;

/**
 * A request on its way to its answer, with everything a route gets to know about it. `Of` is the route's line,
 * `Call<'GET /apps/:appId'>`, or for what several share the names in their paths, `Call<'appId'>`: they are there by these
 * names.
 */
export type Call<Of extends string = never> = {
  request: TypedRequest<TermsOf<Of>['takes']>;
  response: TypedResponse<TermsOf<Of>['gives']>;
  daemon: DaemonParts;
  host: DaemonParts['host'];
  upstream: DaemonParts['upstream'];
  /** Decoded path parts after `/v1/`. */
  segments: string[];
  query: URLSearchParams;
  /** In upper case. */
  method: string;
  run?: RouteRunContext;
  scope: RequestScope;
  /** The app's own call, not one of an agent or a shell. */
  internal: boolean;
  orgOf: OrgLookup;
} & Readonly<Record<Of extends DaemonLine ? NamesIn<Of> : Of, string>>;

/** Writes the whole answer, also where it refuses. */
export type Answer<Name extends string = never> = (call: Call<Name>) => unknown;

export interface Route<Name extends string = never> {
  /** Only the app's own pages may ask for it. What they do there, in the words that follow "Only the owner can". */
  ownerOnly?: string;
  /** The longest body it takes, in characters, where files are sent. */
  limit?: number;
  answer: Answer<Name>;
}

export type Routes<Line extends string = string> = Readonly<Record<Line, Route>>;

/**
 * Finds the project of a record by its id; nothing where it belongs to none. What isn't there is refused. `own` is the
 * caller's project, for records that can only be found there.
 */
export type FindProject = (daemon: DaemonParts, id: string, own: string) => Promise<string | undefined>;
export type ProjectFinders = Readonly<Record<RecordKind, FindProject>>;

/**
 * What the daemon's server calls of the areas above it; `quarn/host/daemon-wiring` hands it over.
 * A hook whose area isn't there is left out.
 */
export interface DaemonHooks {
  routes: readonly Routes[];
  projectFinders: ProjectFinders;
  getActiveRun?(runKey: string): LiveRun | undefined;
  /** Delivers what earlier runs still owe the wallet. */
  flushPendingSettlements?(upstream: Upstream): Promise<{ sent: number; kept: number }>;
  /** Returns the function that stops the watch. */
  startHealthWatch?(daemon: DaemonParts): () => void;
  stopAllPreviewRoots?(): void;
  /** The daemon moved to another door while it ran: whoever finds it through the session file must be told. */
  sessionChanged?(): void;
}

/** What the daemon uses of the desktop around it. In plain Node there is nothing of it. */
export interface Desktop {
  openPageWindow?: OpenPageWindow;
  /** Nothing while the desktop hasn't set it up. */
  toolEngine?(): ToolEngine | null;
}

/** What agents can do on this computer. The cloud's agents use the same one, so both share its browser. */
export interface ToolEngine {
  getTools(): ToolDefinition[];
  /** Checks a call against the owner's rules, also those of the caller's project. It asks nobody. */
  resolveToolCall(name: string, params: CapabilityParams, projectId?: string): ToolResolution;
  /** Asks the owner about a call. The second value makes sure, before it runs, that it is still what they were asked. */
  askAbout<T>(
    call: CapabilityCall,
    ask: (circumstances: Circumstances) => Promise<T>,
    projectId?: string,
  ): Promise<[answer: T, goOn: (() => Promise<void>) | undefined]>;
  executeCapability(
    capability: string,
    method: string,
    params: CapabilityParams,
    projectId?: string,
    goOn?: () => Promise<void>,
  ): Promise<unknown>;
}

/**
 * Opens a page that nobody sees, to find out how it fares or to photograph it. The page is a stranger: it gets nothing of the
 * app's. Whoever opens one closes it.
 */
export type OpenPageWindow = (
  size: { width: number; height: number },
  events?: PageWindowEvents,
) => PageWindow;

export interface PageWindowEvents {
  console?(message: { level: string; text: string; source: string; line: number }): void;
  /** A document that didn't load: the page itself, or one framed in it. */
  loadFailed?(failure: { code: number; description: string; url: string; isMainFrame: boolean }): void;
  requestDone?(request: { status: number; url: string }): void;
}

export interface PageWindow {
  /** Resolves when the page has loaded, wherever it led from there; rejects when it doesn't load. */
  load(url: string): Promise<void>;
  loadFile(path: string): Promise<void>;
  title(): string;
  /** A PNG of what the window would show, scaled down to `width` if given. */
  capture(width?: number): Promise<Buffer>;
  close(): void;
}
