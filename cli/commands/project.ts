/*
 * Shows the project and its apps, links a folder to a project, and gives other commands their
 * project id. `needProject` is the one check that a project is selected; `inProject` wraps it for
 * building addresses, and the commands here that need the current project call it too. `project
 * list`, `project app` and `project use` work without one, since they are how somebody finds and
 * selects a project. The link is a small JSON file in `.brimlet` below the caller's folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { answerBy, command, type Desk, type Group, misuse } from '@/cli/command';
import type { CallerPlace } from '@/cli/place';
import { facts, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import { Project } from '@/common/records/project';
import { listOf } from '@/common/records/schema';

/**
 * An empty id counts as none. It throws instead of returning undefined, so callers can put the
 * result straight into an address.
 */
export function needProject({ projectId }: CallerPlace): string {
  if (projectId) return projectId;
  throw misuse('No project is selected. Name one with --project <id>; `brimlet project list` shows them.');
}

/** For the addresses of its parts. */
export const inProject = ({ place }: Desk) => ({ projectId: needProject(place) });

export const readProjectApps = async ({ get, place }: Desk) =>
  answerBy(listOf(AppRecord), await get('/apps', { project: needProject(place) }));

/** Where an app runs on this computer, when it does. */
export async function localUrlOf({ get }: Desk, webAppId: string): Promise<string | undefined> {
  // No running server is a normal case and gives undefined, not an error.
  const { server } = await get('/dev-server', { webAppId });
  return server?.url;
}

const showProject = ({ id, name, description }: Project) => facts({ name, id, about: description });

export const project: Group = {
  name: 'project',
  about: 'the project you are in and the others of the organization',
  commands: [
    command({
      usage: 'project',
      about: 'The project you are in',
      reads: Project,
      run: (_, { get, place }) => get(to('/projects/:projectId', { projectId: needProject(place) })),
      print: showProject,
    }),
    command({
      usage: 'project list',
      about: 'The projects that can be reached from this folder',
      reads: listOf(Project),
      run: (_, { get }) => get('/projects'),
      print: (projects) =>
        table(
          projects.map(({ id, name }) => [id, name]),
          'There is no project yet. Create one in Brimlet.',
        ),
    }),
    command({
      usage: 'project app <id>',
      about: 'One app: its state, its addresses, and its folder on this computer',
      async run(input, desk) {
        const webAppId = input.need('id');
        // The three requests don't depend on each other and run side by side. If one of them
        // fails, the whole command does.
        const [app, folders, localUrl] = await Promise.all([
          desk.get(to('/apps/:appId', { appId: webAppId })),
          desk.get('/app-folders', { webAppId }),
          localUrlOf(desk, webAppId),
        ]);
        // Takes the first recorded folder that still exists; without one the folder stays
        // undefined and the app is shown all the same.
        const folder = answerBy(listOf(AppFolder), folders).find(({ exists }) => exists)?.local_path;
        return { ...app, folder, localUrl };
      },
      // `folder` and `localUrl` were added by `run` and are no part of the app's record, so they
      // are taken out before the rest is read as an `AppRecord`.
      print({ folder, localUrl, ...app }) {
        const { name, id, type, status, productionUrl: live, previewUrl } = answerBy(AppRecord, app);
        return facts({ name, id, type, status, live, preview: previewUrl, here: localUrl, folder });
      },
    }),
    command({
      usage: 'project use <id>',
      about: 'Link this folder to a project, for every later command in it',
      reads: Project,
      run: async (input, { get, place }) => {
        const answer = await get(to('/projects/:projectId', { projectId: input.need('id') }));
        // The project is read before anything is written, so an answer that is no project leaves
        // the folder's present link alone.
        const found = answerBy(Project, answer);
        if (!place.cwd) throw misuse('This folder does not exist any more. Go to another one and try again.');
        const folder = join(place.cwd, '.brimlet');
        // `recursive` also lets this pass when the folder is there already, as when a folder is
        // linked a second time.
        mkdirSync(folder, { recursive: true });
        // An empty organization id becomes undefined, and `JSON.stringify` leaves such a field out
        // of the file. Writing the file replaces an earlier link as a whole.
        const link = {
          projectId: found.id,
          orgId: found.organization_id || undefined,
          projectName: found.name,
        };
        writeFileSync(join(folder, 'project.json'), `${JSON.stringify(link, null, 2)}\n`);
        return answer;
      },
      print: ({ name }) => `This folder now belongs to ${name}.`,
    }),
  ],
};
