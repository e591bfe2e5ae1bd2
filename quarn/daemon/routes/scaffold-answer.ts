import type { ServerResponse } from 'node:http';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { ScaffoldRefusal, type ScaffoldResult } from '@/quarn/daemon/workbench/scaffold-util';
import { passAppHere } from './apps';

interface ScaffoldWords {
  noFolder: string;
  /** For a failure that brings no words of its own. */
  failed: string;
}

interface Scaffold<Name extends string> extends ScaffoldWords {
  /** The last part of `apps/:appId/…`. */
  part: string;
  fields: readonly Name[];
  /** What is wrong with them, first things first. */
  problemIn(fields: Record<Name, string>): string | false | undefined;
  write(folder: string, fields: Record<Name, string>): Promise<ScaffoldResult>;
}

/** The route that gives an agent app a new part. */
export const scaffoldRoute =
  <Name extends string>(scaffold: Scaffold<Name>): RouteHandler =>
  async (request, response, context) => {
    const [family, appId = '', part, ...more] = context.segments;
    if (context.method !== 'POST' || family !== 'apps' || part !== scaffold.part || more.length > 0)
      return false;
    const sent = await readFields(request);
    const fields = Object.fromEntries(
      scaffold.fields.map((name) => [name, String(sent[name] ?? '').trim()]),
    ) as Record<Name, string>;
    const problem = scaffold.problemIn(fields);
    if (problem) sendError(response, 'bad_request', problem);
    else if (await passAppHere({ ...context, appId }))
      await answerScaffold(response, context, appId, scaffold, (folder) => scaffold.write(folder, fields));
    return true;
  };

export async function answerScaffold(
  response: ServerResponse,
  context: RouteContext,
  appId: string,
  { noFolder, failed }: ScaffoldWords,
  write: (folder: string) => Promise<ScaffoldResult>,
): Promise<void> {
  const folder = await resolveAppFolder(context, appId);
  if (!folder) return sendError(response, 'bad_request', noFolder);
  try {
    sendData(response, await write(folder));
  } catch (error) {
    const { message } = error as Error;
    if (error instanceof ScaffoldRefusal) sendError(response, 'bad_request', message);
    else sendError(response, 'internal', message || failed, 500);
  }
}
