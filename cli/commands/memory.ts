/*
 * Adds, searches and forgets the notes that the daemon keeps for a project. Each command builds
 * its address with `inProject`, which throws when no project is selected, so nothing is sent in
 * that case. `run` returns the daemon's answer as it came, and `print` makes the text for the
 * terminal from it.
 */
import { command, type Group } from '@/cli/command';
import { table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { FoundNotes, KeptNote } from '@/common/records/memory-note';
import { inProject } from './project';

export const memory: Group = {
  name: 'memory',
  about: 'notes: what was learned here, for the next agent',
  guide: `Whoever works here next starts without what you know now. Leave them what took you long to find out; look before
you look into something again. A choice between alternatives is a decision (\`brimlet help decision\`).`,
  commands: [
    command({
      reads: KeptNote,
      usage: 'memory add <note...>',
      about: 'Remember something for next time',
      run: (input, desk) =>
        desk.post(to('/projects/:projectId/memory', inProject(desk)), { content: input.need('note') }),
      print: ({ id }) => `Noted. Its id is ${id}.`,
    }),
    command({
      reads: FoundNotes,
      usage: 'memory search [topic...]',
      about: 'What is known about something; the latest notes without a topic',
      options: { '--limit <number>': 'how many at most, 10 unless named' },
      // Topic and limit may both be missing. The limit is passed on as the text that was typed;
      // nothing here checks that it is a number.
      run: (input, desk) =>
        desk.get(to('/projects/:projectId/memory/search', inProject(desk)), {
          q: input.text('topic'),
          limit: input.text('limit'),
        }),
      // A note with a title reads `title: memory`; one without shows its memory alone, so no stray
      // colon stands in front.
      print: ({ results }) =>
        table(
          results.map(({ id, title, memory }) => [id, title ? `${title}: ${memory}` : memory]),
          'Nothing is known about it yet.',
        ),
    }),
    command({
      usage: 'memory forget <id>',
      about: 'Drop a note that is wrong or no longer true',
      // The note's id is a part of the address, beside the project's, and there is no body.
      run: (input, desk) =>
        desk.post(
          to('/projects/:projectId/memory/:noteId/forget', { ...inProject(desk), noteId: input.need('id') }),
        ),
      print: () => 'Forgotten.',
    }),
  ],
};
