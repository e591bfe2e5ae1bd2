import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { APP_MARKER, projectOfFolder } from '@/common/daemon/folder-project.pure';
import { isRecord } from '@/common/daemon/json.pure';

export type ShellEnvironment = Readonly<Record<string, string | undefined>>;

/** Where the tool was started, and the agent's run it belongs to. */
export interface CallerPlace {
  /** Absent when the folder was deleted under the shell. */
  cwd?: string;
  runId?: string;
  /** The teammate of that run; the manager's runs have none or "pm". */
  role?: string;
  /** The task a run belongs to: the plan, also when the run does one step of it. */
  taskId?: string;
  /** The step a run does. */
  stepId?: string;
  /** The owner wants a plan, and nothing changed yet. */
  plansOnly: boolean;
  /** Whether the run answers the owner about a task, so that it can record what the owner decides. */
  answersOwner: boolean;
  conversationId?: string;
  channel?: { id: string; messageId?: string };
  /** Named by hand, else the run's, else the folder's, else the one that is open in the app. */
  projectId?: string;
  /** The folder whose marker names the project. */
  projectRoot?: string;
  /** The app in whose folder this is. */
  appId?: string;
}

export function findPlace(env: ShellEnvironment, named?: string): CallerPlace {
  const cwd = currentFolder();
  const folder =
    cwd === undefined ? undefined : projectOfFolder(cwd, { home: homedir(), parentOf: dirname, readMarker });
  // The variables of a run that has none of something are empty.
  const read = (name: string) => env[name] || undefined;
  const parent = read('BRIMLET_PARENT_TASK_ID');
  const own = read('BRIMLET_PROJECT_TASK_ID');
  const channelId = read('BRIMLET_PROJECT_CHANNEL_ID');
  return {
    cwd,
    runId: read('BRIMLET_RUN_ID'),
    role: read('BRIMLET_ROLE') ?? read('BRIMLET_AGENT_ROLE'),
    taskId: parent ?? own,
    stepId: parent ? own : undefined,
    plansOnly: read('BRIMLET_PLAN_ONLY') === '1',
    answersOwner: read('BRIMLET_OWNER_DELEGATED_APPROVAL') === '1' || (own !== undefined && !parent),
    conversationId: read('BRIMLET_CONVERSATION_ID'),
    channel: channelId ? { id: channelId, messageId: read('BRIMLET_PROJECT_CHANNEL_MESSAGE_ID') } : undefined,
    projectId: named ?? read('BRIMLET_PROJECT_ID') ?? folder?.projectId,
    projectRoot: folder?.root,
    // Whoever names another project means none of the apps here.
    appId: cwd && (!named || named === folder?.projectId) ? appOfFolder(cwd) : undefined,
  };
}

/** Not beyond the home folder, whose marker would claim the whole computer. */
function appOfFolder(cwd: string): string | undefined {
  for (let folder = cwd; folder !== homedir() && folder !== dirname(folder); folder = dirname(folder)) {
    const appId = readMarker(folder, APP_MARKER)?.appId;
    if (typeof appId === 'string' && appId) return appId;
  }
  return undefined;
}

function currentFolder(): string | undefined {
  try {
    return process.cwd();
  } catch {
    return undefined;
  }
}

function readMarker(folder: string, name: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(join(folder, name), 'utf8'));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
