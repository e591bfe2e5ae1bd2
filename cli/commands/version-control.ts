/*
 * Saves and restores the state of a folder and exchanges its code with Brimlet, by requests that
 * carry the folder's cwd. The four sync commands are built by one function and differ in the verb
 * of their route. Their answers, and those of restore, come in several shapes, which the printers
 * tell apart by whether they are a list or which key they have.
 */
import { type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { lines, table } from '@/cli/print';
import type { Restored, RestorePoint } from '@/common/apps/restore-point';
import { to } from '@/common/daemon/routes';
import { timeAgo } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { needProject } from './project';

const APP = { '--app <id>': "another app than this folder's" };

/**
 * The verb becomes the last part of the route. Only `sync switch` has a <branch> in its usage; for
 * the others the branch is undefined.
 */
const sync = (usage: string, about: string, verb: 'pull' | 'push' | 'sync' | 'switch') =>
  command({
    usage,
    about,
    options: APP,
    run: (input: CommandInput, { place, post }: Desk) =>
      post(to(`/projects/:projectId/git/${verb}`, { projectId: needProject(place) }), {
        cwd: place.cwd,
        webAppId: input.text('app') ?? place.appId,
        branch: input.text('branch'),
      }),
    // A list holds one result for each folder and becomes a table. Of the single answers, one with
    // a `ref` needs no more than "Done."; the others bring their own message or a state. A
    // diverged state that is still ok adds which version now counts.
    print: (answer) =>
      Array.isArray(answer)
        ? table(
            answer.map(({ cwd, ok, error }) => [ok ? 'done' : 'FAILED', cwd, error]),
            'No app of this project is on this computer.',
          )
        : 'ref' in answer
          ? 'Done.'
          : lines(
              answer.message ?? (answer.state === 'empty' ? 'There is no code to bring yet.' : 'Done.'),
              answer.ok &&
                answer.state === 'diverged' &&
                'The version in this folder was sent and is the one on Brimlet now.',
            ),
    // Wrapping and flattening lets one answer and a list go through the same test: a single failed
    // folder among three gives 1. An answer without an `ok` counts as a success.
    exitCode: (answer) => ([answer].flat().some((one) => 'ok' in one && !one.ok) ? 1 : 0),
  });

/** What came of going back, and where an earlier change would be taken back if nothing did. */
function wentBack({
  filesChanged = 0,
  savedAs,
  byHand = [],
  last,
}: Restored & { last?: RestorePoint }): string {
  // Ten characters of the ref are enough to name the point, here and in the list that --list
  // prints, and the commands suggested below use the same short form.
  const saved = savedAs.slice(0, 10);
  // A missing count is taken as 0. In that case there is nothing to undo, so the earlier point is
  // offered instead, if there is one.
  if (filesChanged === 0)
    return lines(
      'The files are like that already.',
      last && `To take back "${last.label}", run \`brimlet restore ${last.ref.slice(0, 10)}\`.`,
    );
  return lines(
    `${plural(filesChanged, 'file')} put back. \`brimlet restore ${saved}\` undoes this.`,
    // What people or the app itself wrote since, such as its database, may have gone back with a change that nobody liked.
    byHand.length > 0 &&
      `No agent had changed these, and they went back as well: ${byHand.join(', ')}. Unless that was meant, bring each of them back with \`git show ${saved}:./<file> > <file>\`.`,
  );
}

const NOT_THE_APPS =
  "These are the project's own files. Each app below has checkpoints of its own, made in its folder.";

export const versionControlCommands: Group = {
  name: 'version-control',
  about: 'save the state of a folder, go back to an earlier one, bring code to and from Brimlet',
  guide: `Every app's folder is a git repository that Brimlet keeps. Before an agent's turn the app's code is brought up to date and
its state saved; after the turn the code is sent. So there is nothing to commit, and no remote to push to.

Take a checkpoint before you try something that may go wrong. \`brimlet restore\` brings the files back to the last one, with all
that was added since taken away. The present state is saved first, so that this can be taken back too. Submodules are left as
they are. What was changed there and not committed before a turn is in the submodule's own \`refs/brimlet/points\`.

Where an app was changed on two computers at once, neither version is overwritten. The other one is in the list of
\`brimlet restore --list\`. To bring the two together, run \`git merge <point>\` (the one use for it), settle in the files what git
can't decide, then run \`brimlet sync\`. The other computer gets the result with its next turn.`,
  commands: [
    command({
      usage: 'checkpoint [what...]',
      about: 'Save the state of this folder before you try something',
      // The printer gets the answer alone and not the place, so whether this folder is an app's
      // has to travel along with it.
      run: async (input, { place, post }) => ({
        ...(await post('/checkpoints', {
          cwd: place.cwd,
          label: input.text('what'),
        })),
        isApp: place.appId !== undefined,
      }),
      print: ({ isApp }) => lines('Saved. `brimlet restore` brings this state back.', !isApp && NOT_THE_APPS),
    }),
    command({
      usage: 'restore [point]',
      about: 'Bring the files of this folder back to the last checkpoint, or to another one',
      only: 'builder',
      options: { '--list': 'only show what there is to go back to' },
      run: async (input, { place: { cwd }, get, post }) => {
        // --list comes first and returns at once, so nothing is put back even when a point is
        // named with it.
        if (input.has('list')) return get('/checkpoints', { cwd });
        const restored = await post('/undo', { cwd, ref: input.text('point') });
        // The extra request is made only when no file changed and no point was asked for. Somebody
        // who named a point chose it, and needs no hint at another one.
        if (restored.filesChanged || input.has('point')) return restored;
        // Each request begins with a checkpoint: whoever is asked to take the last change back means the one before.
        return { ...restored, last: (await get('/undo', { cwd })).last };
      },
      print: (answer) =>
        'points' in answer
          ? table(
              answer.points.map(({ ref, at, label }) => [ref.slice(0, 10), timeAgo(at), `before "${label}"`]),
              'There is nothing to go back to yet.',
            )
          : wentBack(answer),
    }),
    sync('sync', 'Bring this folder and Brimlet’s copy of the code together', 'sync'),
    sync('sync pull', 'Only bring in what is new on Brimlet', 'pull'),
    sync('sync push', 'Only send what is new here', 'push'),
    sync('sync switch <branch>', 'Work on another branch of the app', 'switch'),
  ],
};
