/*
 * Lists, shows and installs skills through the daemon. Each request carries the folder from
 * `folderOf`, so all three commands look at the same place: the project's root, or the caller's
 * folder outside of a project. Only `skills install` changes something, and its exit code follows
 * the `success` in the answer.
 */
import { command, type Group } from '@/cli/command';
import type { CallerPlace } from '@/cli/place';
import { facts, lines } from '@/cli/print';

/** The skills of the project's folder come first, where there is one. */
const folderOf = ({ projectRoot, cwd }: CallerPlace) => projectRoot ?? cwd;

export const skillsCommands: Group = {
  name: 'skills',
  about: 'guides to narrow subjects, installed on this computer',
  guide: `A skill is a guide in a \`SKILL.md\`, sometimes with scripts beside it. Read one before you follow it. Installing one
brings somebody else's instructions onto this computer, so the owner is asked first.`,
  commands: [
    command({
      usage: 'skills list',
      about: 'The skills that can be used here',
      run: (_, { get, place }) => get('/skills', { projectDir: folderOf(place) }),
      // An empty list joins to an empty text, which `||` replaces with the message.
      print: ({ skills }) => skills.join('\n') || 'There are no skills on this computer.',
    }),
    command({
      usage: 'skills show <name>',
      about: 'What a skill says and brings',
      run: (input, { get, place }) =>
        get('/skills/detail', { name: input.need('name'), projectDir: folderOf(place) }),
      // Directories are among the entries but not counted as files: `SKILL.md`, `scripts` and
      // `scripts/run.sh` make 2.
      print: ({ name, path, description, body, files, hasExecutable }) =>
        lines(
          name,
          facts({
            about: description,
            folder: path,
            files: files.filter(({ directory }) => !directory).length,
            'brings programs': hasExecutable ? 'yes' : 'no',
          }),
          `\n${body}`,
        ),
    }),
    command({
      usage: 'skills install <repository>',
      about: 'Install skills from a repository such as owner/name, once the owner agrees',
      only: 'builder',
      options: {
        '--skill <name>': 'this one alone',
        '--global': 'for every project on this computer',
      },
      // Without `--skill` no single skill is named. `global` is sent as true or left undefined,
      // never as false.
      run: (input, { post, place }) =>
        post('/skills/install', {
          repo: input.need('repository'),
          skill: input.text('skill'),
          projectDir: folderOf(place),
          global: input.has('global') || undefined,
        }),
      // A failed install arrives as an answer, not as an exception, so the error takes the first
      // line. The output follows in both cases, as it may tell what went wrong.
      print: ({ success, output, error }) => lines(success ? 'Installed.' : error, output),
      exitCode: ({ success }) => (success ? 0 : 1),
    }),
  ],
};
