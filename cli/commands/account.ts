/*
 * Tells who is signed in, which project applies and what the project's records say about a query.
 * Each command has a `run` that fetches the daemon's answer and a `print` that turns it into lines
 * of text. The status command may ask twice, because the project can be known while the account
 * isn't.
 */
import { answerBy, command, type Group, misuse } from '@/cli/command';
import { facts, table } from '@/cli/print';
import { FoundRecords, Whereabouts, WhoAmI } from '@/common/records/whereabouts';
import { messageOf } from '@/common/text/error-message.pure';

/**
 * Gives "Shop (p1)" for a named thing, the bare id for one without a name, and undefined for null,
 * which lets callers fall back with `??`.
 */
const nameOf = (thing: { id?: string; name?: string } | null) =>
  thing?.name ? `${thing.name} (${thing.id})` : thing?.id;

const WHY_THIS_PROJECT: Readonly<Record<string, string>> = {
  run: 'because this agent was started on it',
  folder: 'because of this folder',
  active: 'because it is open in Brimlet',
};

export const whoamiCommands: Group = {
  name: 'whoami',
  about: 'who is signed in on this computer',
  commands: [
    command({
      reads: WhoAmI,
      usage: 'whoami',
      about: 'Who is signed in on this computer, with organization and project',
      run: (_, { get }) => get('/whoami'),
      print: ({ user, organization, project, device }) =>
        facts({
          user: user?.email ?? nameOf(user),
          organization: nameOf(organization),
          project: nameOf(project),
          computer: nameOf(device),
        }),
    }),
  ],
};

export const status: Group = {
  name: 'status',
  about: 'the project you are in and its latest deploy',
  commands: [
    command({
      reads: Whereabouts,
      usage: 'status',
      about: 'The project you are in, why it is this one, and its latest deploy',
      run: async (input, { get }) => {
        const found = await get('/status', { project: input.text('project') });
        // With a user in the first answer there is nothing left to ask.
        if (answerBy(Whereabouts, found).user) return found;
        // That much is said without the account, too. It may be the project alone that can't be read.
        try {
          // The await has to stay inside the try, or a failed request would end the whole command.
          return { ...found, user: answerBy(WhoAmI, await get('/whoami')).user };
        } catch (error) {
          // The failure becomes a field of the answer, so `print` can still show the project
          // beside the reason.
          return { ...found, unknown: messageOf(error) };
        }
      },
      print: ({ user, unknown, project, latestDeploy: deploy, scope }) =>
        facts({
          user: user ? (user.email ?? nameOf(user)) : `not known: ${unknown ?? 'try again in a moment'}`,
          project: nameOf(project) ?? 'none selected',
          chosen: scope?.source && WHY_THIS_PROJECT[scope.source],
          folder: scope?.projectRoot,
          'latest deploy':
            deploy && [deploy.status, deploy.environment, deploy.url].filter(Boolean).join(', '),
        }),
    }),
  ],
};

export const searchCommands: Group = {
  name: 'search',
  about: 'everything written down in the project: documents, decisions, cards, tasks, notes and messages',
  commands: [
    command({
      reads: FoundRecords,
      usage: 'search <query...>',
      about: "Search the project's documents, decisions, requirements, cards, tasks, notes and messages",
      options: { '--max <number>': 'how many results, 20 unless named' },
      run: (input, { get, place }) => {
        const maxResults = input.text('max');
        if (maxResults && !/^[1-9]\d*$/.test(maxResults)) throw misuse('--max takes a whole number.');
        return get('/search', { q: input.need('query'), maxResults, project: place.projectId });
      },
      print: ({ results }) =>
        table(
          results.map(({ kind, id, title, excerpt }) => [
            kind,
            id,
            excerpt ? `${title} — ${excerpt}` : title,
          ]),
          'Nothing was found.',
        ),
    }),
  ],
};
