import { recordOf } from '@/common/daemon/json.pure';
import { writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';

export interface Incident {
  source: 'health' | 'deploy';
  /** What stays the same for as long as the problem is true. */
  key: string;
  projectId: string;
  title: string;
  summary: string;
  appId?: string;
}

/** Problems that this process has put on the board and that are not known to be over. */
const filed = new Set<string>();

const keyOf = (source: Incident['source'], key: string) => `${source}:${key}`;

/**
 * Puts a problem on its project's board, once for as long as it lasts, as soon as the cloud can take it. One that it
 * refuses is filed again by the next call. Gives whether there is something new.
 */
export async function openIncident(outbox: Outbox, incident: Incident): Promise<boolean> {
  const { source, key, projectId, title, summary, appId } = incident;
  const name = keyOf(source, key);
  if (filed.has(name)) return false;
  // Before the call: on a slow network a second report of the same problem may come while it runs.
  filed.add(name);
  const task = writeToCloud(outbox, `incidents of ${projectId}`, {
    path: '/project-tasks',
    method: 'POST',
    // The computer may be linked to another project by the time a build of this one fails.
    query: { project: projectId },
    body: {
      title,
      summary: redact(summary),
      category: 'incident',
      createdByKind: 'system',
      ...(appId && { targets: [{ kind: 'app', appId }] }),
    },
    changes: [],
  });
  void task.taken.then(({ ok, data }) => {
    if (ok) emitTaskChanged({ taskId: String(recordOf(data).id ?? ''), projectId });
    else filed.delete(name);
  });
  return (await task.answer)?.ok !== false;
}

/**
 * The problem is over: its next occurrence is filed anew. The task stays as it is, because whether it is done is
 * for its owner to say; a ticket that vanishes tells nobody that there was an outage.
 */
export function closeIncident(source: Incident['source'], key: string): void {
  filed.delete(keyOf(source, key));
}

export const isIncidentOpen = (source: Incident['source'], key: string): boolean =>
  filed.has(keyOf(source, key));

/** What the board says about a failed build. */
export function deployIncident(
  appName: string,
  environment: string,
  reason?: string | null,
): Pick<Incident, 'title' | 'summary'> {
  const [title, what] =
    environment === 'production'
      ? [
          `${appName} could not be updated`,
          `A new version of ${appName} was meant to go live and the build failed, so your customers are still seeing the previous version.`,
        ]
      : [
          `${appName} failed to build`,
          `A test build of ${appName} failed, so the change cannot be checked before it goes out. Customers are not affected.`,
        ];
  const said = reason ? ` The build said: ${reason.trim().replace(/(?<![.!?…])$/, '.')}` : '';
  return { title, summary: `${what}${said} This was opened automatically; nobody has looked at it yet.` };
}
