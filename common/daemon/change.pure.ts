/**
 * Something was written: what kind of thing, which one and in whose project, as far as that is known. Windows are told
 * no more than that; whoever shows it reads it again.
 */
export interface Change {
  kind: string;
  id?: string;
  projectId?: string;
}

/** Names of things are words, and ids are none. */
const isId = (part: string) => /\d/.test(part);

/**
 * What agents say and do comes many times a second, and is nothing to those who only list the talks: it has kinds of
 * its own.
 */
const TALKS: ReadonlySet<string> = new Set([
  'ai-agent-tasks',
  'conversations',
  'project-channels',
  'project-subtasks',
  'project-subtask-runs',
]);
const IN_TALKS: Readonly<Record<string, string>> = {
  messages: 'talk',
  steps: 'talk',
  artifacts: 'artifacts',
};

/**
 * What an address of the daemon or of the cloud is about. Reads and writes are named by it alike, so that a write finds
 * the reads that it has made old.
 */
export function subjectOf(address: string, query: Record<string, unknown> = {}): Change {
  const [path = '', search] = address.split('?', 2);
  const asked = { ...Object.fromEntries(new URLSearchParams(search)), ...query };
  const parts = path.split('/').filter((part) => !/^(?:|v1|quarn)$/.test(part));
  const inProject = parts[0] === 'projects' && parts.length > 2;
  const [family = '', ...inside] = inProject ? parts.slice(2) : parts;
  const id = inside.find(isId);
  const said = TALKS.has(family) && IN_TALKS[inside.findLast((part) => !isId(part)) ?? ''];
  const projectId = inProject ? parts[1] : (asked.projectId ?? asked.project);
  return {
    // The cloud has two names for apps, by where their address begins.
    kind: said || (family === 'web-apps' ? 'apps' : family),
    ...(id && { id }),
    ...(typeof projectId === 'string' && { projectId }),
  };
}

/** Requests that send something and yet change nothing that is shown. */
const ASKS = /\/(?:search|report|credential|checkpoint|dispatch-check|health|unfurl|activate)$/;

/** The change that a request has made, or nothing for one that only asked. */
export function changeBy(method: string, address: string): Change | undefined {
  if (/^(?:GET|HEAD)$/i.test(method) || ASKS.test(address.split('?', 1)[0] ?? '')) return undefined;
  return subjectOf(address);
}

/** Who else shows a kind of thing than the reads that are named after it. */
const ALSO_SHOWN: Readonly<Record<string, string>> = {
  'agent-config': 'agents authority',
  'app-env': 'apps env',
  apps: 'app-env app-folders deployments domains env',
  artifacts: 'project-artifacts project-tasks talk',
  asks: 'project-tasks',
  composio: 'integrations',
  databases: 'db',
  deploy: 'apps deployments domains git versions',
  deployments: 'apps domains git versions',
  env: 'app-env apps',
  genui: 'ai-agent-tasks ai-requests',
  git: 'undo versions',
  integrations: 'composio',
  'job-runs': 'jobs',
  'project-channels': 'talk',
  'project-files': 'app-folders design-pages git undo versions',
  'project-subtasks': 'project-artifacts project-tasks',
  'project-tasks': 'project-activity project-artifacts project-goals',
  undo: 'git',
  'workflow-service': 'workflow',
};

const mayBe = (known: string | undefined, meant: string | undefined) => !known || !meant || known === meant;

/** Whether a read about `subject` may show something else after the change. */
export function isOldAfter(change: Change, subject: Change): boolean {
  if (!mayBe(subject.projectId, change.projectId)) return false;
  if (subject.kind === change.kind) return mayBe(subject.id, change.id);
  return ALSO_SHOWN[change.kind]?.split(' ').includes(subject.kind) ?? false;
}
