import { textOf } from '@/common/daemon/json.pure';
import { projectRootOf } from '@/quarn/daemon/apps/app-workspace';
import { addTeamNote, noteBoard, readTeamNotes } from '@/quarn/daemon/context/team-notes';
import { passFolder } from '@/quarn/daemon/server/record-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { existingFolder } from './turn-start';

/** Short facts that the steps of a plan leave for each other. They lie in the project's folder and never leave it. */
export const teamNoteRoutes = routes({
  async 'GET /team-notes'(call) {
    const place = await placeIn(call, Object.fromEntries(call.query));
    if (place) sendData(call.response, { notes: readTeamNotes(place.folder, place.taskId) });
  },
  'POST /team-notes': addNote,
  '* /team-notes': refuse,
});

function refuse() {
  throw new Refusal('GET or POST required for /team-notes.', 405);
}

/** The project's folder and the task whose notes are meant. When it gives nothing, the request has been answered. */
async function placeIn(call: Call, fields: Record<string, unknown>) {
  const folder = projectRootOf(textOf(fields.cwd)?.trim() ?? '');
  const taskId = textOf(fields.taskId)?.trim() ?? '';
  return (await passFolder(call, folder)) ? { folder, taskId } : undefined;
}

async function addNote(call: Call<'POST /team-notes'>): Promise<void> {
  const { response } = call;
  const fields = await sentFields(call);
  const place = await placeIn(call, fields);
  if (!place) return;
  const { folder, taskId } = place;
  const text = textOf(fields.text)?.trim() ?? '';
  if (!folder || !noteBoard(taskId)) {
    throw new Refusal('cwd and taskId are required to leave a note for the team.');
  }
  if (!text) throw new Refusal('A note needs something to say.');
  const note = { text, role: textOf(fields.role), agent: textOf(fields.agent) };
  // A note is for those who work there: no folder is made for it.
  const notes = await addTeamNote(existingFolder(folder), taskId, note).catch(() => {
    const message =
      'The note couldn’t be written into the project’s folder, so nobody will read it. Make sure that there is room on the disk, then leave it again.';
    throw new Refusal(message, 500, 'internal');
  });
  sendData(response, { notes });
}
