/**
 * What pages show and people change. A request names the kinds that it changes, a read the one that it shows, and so the one
 * makes the other read again. A kind is worth having where something else changes at other times; two that always change
 * together are one.
 */
export type Kind =
  // Who works here.
  | 'account'
  | 'agent-tools'
  | 'hosted-agents'
  | 'skills'
  | 'team'
  | 'usage'
  // What they work on.
  | 'ai-requests'
  | 'ai-tasks'
  | 'asks'
  | 'cards'
  | 'channels'
  | 'conversations'
  | 'goals'
  | 'labels'
  | 'results'
  | 'runs'
  | 'talk'
  | 'tasks'
  | 'voice'
  // What a project knows.
  | 'decisions'
  | 'documents'
  | 'notes'
  | 'projects'
  | 'requirements'
  // Apps, as records, as code on this computer, and published.
  | 'app-files'
  | 'app-folders'
  | 'apps'
  | 'builds'
  | 'databases'
  | 'deployments'
  | 'design'
  | 'dev-servers'
  | 'domains'
  | 'end-users'
  | 'env'
  | 'functions'
  | 'storage'
  | 'versions'
  | 'videos'
  // The business around them.
  | 'automations'
  | 'business'
  | 'chat-apps'
  | 'connections'
  | 'executions'
  | 'payments'
  | 'workflows'
  // This computer.
  | 'bridge'
  | 'configuration'
  | 'workspace';

/** Told by the desktop process itself when they change, by no request to the daemon and no page. */
export type DesktopKind = 'bridge' | 'configuration' | 'workspace';

/** What something is about: its kind and, as far as known, which one, in whose project. */
export interface Subject<out K extends Kind = Kind> {
  kind: K;
  /** Ids by the names that the daemon's lines have for them, such as `appId`. */
  of?: Readonly<Record<string, string | null | undefined>>;
}

/**
 * They lie in the folders in which agents and their owner write, at least in part. So whoever writes a file there names
 * 'app-files' alone, and these are read again with it.
 */
const IN_FILES: ReadonlySet<Kind> = new Set<Kind>([
  'app-files',
  'builds',
  'design',
  'env',
  'results',
  'skills',
  'versions',
  'videos',
]);

const ONLY_HERE: ReadonlySet<Kind> = new Set<Kind>([
  'agent-tools',
  'app-folders',
  'bridge',
  'configuration',
  'dev-servers',
  'workspace',
]);

/** Whether it lies on this computer. All else is in the cloud, where colleagues and the owner's other computers change it, too. */
export const isOnlyHere = ({ kind }: Subject): boolean => ONLY_HERE.has(kind) || IN_FILES.has(kind);

/** Something was written. Windows are told no more than that; whoever shows it reads it again. */
export type Change = Subject;

/** Whether a read about `subject` may show something else after the change: none of the ids that both name differ. */
export const isOldAfter = (change: Change, subject: Subject): boolean =>
  (change.kind === subject.kind || (change.kind === 'app-files' && IN_FILES.has(subject.kind))) &&
  Object.entries(change.of ?? {}).every(([name, id]) => {
    const shown = subject.of?.[name];
    return !id || !shown || id === shown;
  });
