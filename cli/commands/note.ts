/*
 * Leaves a fact on the notes of a plan, or reads them, depending on whether a fact was given. Both
 * ways name the board by the same folder and task id, or a step would read from another place than
 * it wrote to. Both answers go through `showNotes`, so the one to a new note must carry the list
 * of notes as well.
 */
import { answerBy, command, type Group } from '@/cli/command';
import { lines } from '@/cli/print';
import type { TeamNote } from '@/common/daemon/routes/memory';
import { ProjectTask } from '@/common/records/project-task';
import { readPlan, taskOf } from './task';

const showNotes = ({ notes }: { notes: TeamNote[] }) =>
  notes.length > 0
    ? lines(...notes.map(({ role, text }) => `- ${text}  (${role})`))
    : 'Nobody has left a note yet.';

export const note: Group = {
  name: 'note',
  about: 'short facts for the other steps of a plan',
  guide: `Every step of a plan is told the notes of the others when it starts. Leave what they will need and can't guess: an
address, a key you added, where you put something, a decision you had to make.`,
  commands: [
    command({
      usage: 'note [fact...]',
      about: 'Leave a fact for the rest of the plan, or read what the others left',
      options: { '--task <id>': "another task than this run's own" },
      run: async (input, desk) => {
        const { post, get, place } = desk;
        // The run's own task id is used as it is, without a request. For another one the plan is
        // read first, and the id in its record counts, not the text that was typed.
        const named = taskOf(input, desk, 'task');
        // The other steps look under the plan's id, in the project's folder.
        const taskId = named === place.taskId ? named : answerBy(ProjectTask, await readPlan(named, desk)).id;
        const board = { cwd: place.projectRoot ?? place.cwd, taskId };
        const text = input.text('fact');
        // An empty fact counts as none and reads the notes. The role goes along only when writing,
        // for `showNotes` to put behind the text.
        return text ? post('/team-notes', { ...board, text, role: place.role }) : get('/team-notes', board);
      },
      print: showNotes,
    }),
  ],
};
