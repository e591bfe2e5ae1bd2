import type { ScaffoldResult } from '@/common/apps/scaffold-result';
import { messageOf } from '@/common/text/error-message.pure';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call } from '@/quarn/daemon/server/types';

type ScaffoldCall = Omit<Call<'appId'>, 'response'> & { response: TypedResponse<ScaffoldResult> };

interface ScaffoldWords {
  noFolder: string;
  /** For a failure that brings no words of its own. */
  failed: string;
}

interface Scaffold<Name extends string> extends ScaffoldWords {
  fields: readonly Name[];
  /** What is wrong with them, first things first. */
  problemIn(fields: Record<Name, string>): string | false | undefined;
  write(folder: string, fields: Record<Name, string>): Promise<ScaffoldResult>;
}

/** Gives an agent app a new part. What is wrong with the request is said before its folder is looked for. */
export const scaffolding =
  <Name extends string>(scaffold: Scaffold<Name>) =>
  async (call: ScaffoldCall): Promise<void> => {
    const sent = await readFields(call.request);
    const fields = Object.fromEntries(
      scaffold.fields.map((name) => [name, String(sent[name] ?? '').trim()]),
    ) as Record<Name, string>;
    const problem = scaffold.problemIn(fields);
    if (problem) throw new Refusal(problem);
    await answerScaffold(call, scaffold, (folder) => scaffold.write(folder, fields));
  };

export async function answerScaffold(
  call: ScaffoldCall,
  { noFolder, failed }: ScaffoldWords,
  write: (folder: string) => Promise<ScaffoldResult>,
): Promise<void> {
  const { response, appId } = call;
  const folder = await resolveAppFolder(call, appId);
  if (!folder) throw new Refusal(noFolder);
  try {
    sendData(response, await write(folder));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    sendError(response, 'internal', messageOf(error) || failed, 500);
  }
}
