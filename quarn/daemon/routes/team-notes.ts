import { textOf } from '@/common/daemon/json.pure';
import { projectRootOf } from '@/quarn/daemon/apps/app-workspace';
import { addTeamNote, readTeamNotes } from '@/quarn/daemon/context/team-notes';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passFolder } from './record-scope';

/** Short facts that the steps of a plan leave for each other. They lie in the project's folder and never leave it. */
export const handleTeamNotes: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  if (segments[0] !== 'team-notes') return false;
  if (method !== 'GET' && method !== 'POST') {
    sendError(response, 'bad_request', 'GET or POST required for /team-notes.', 405);
    return true;
  }
  if (method === 'POST' && (await refuseUnreadableBody(context))) return true;
  const fields = method === 'POST' ? await readFields(request) : Object.fromEntries(query);
  const folder = projectRootOf(textOf(fields.cwd)?.trim() ?? '');
  const taskId = textOf(fields.taskId)?.trim() ?? '';
  if (!(await passFolder(context, folder))) return true;
  if (method === 'GET') {
    sendData(response, { notes: readTeamNotes(folder, taskId) });
    return true;
  }
  const text = textOf(fields.text)?.trim() ?? '';
  if (!folder || !taskId) {
    sendError(response, 'bad_request', 'cwd and taskId are required to leave a note for the team.');
  } else if (!text) {
    sendError(response, 'bad_request', 'A note needs something to say.');
  } else {
    const { role, agent } = fields;
    const notes = await addTeamNote(folder, taskId, { text, role: textOf(role), agent: textOf(agent) });
    sendData(response, { notes });
  }
  return true;
};
