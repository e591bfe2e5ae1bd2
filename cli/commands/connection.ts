/*
 * Shows the app accounts connected to a project, finds what can be done in them and does it. Each
 * command pairs a `run`, which makes one request under the current project through the desk, with
 * a `print` that turns the answer into text. The slug that `tools` and `search` print first is
 * what `run` takes. `run` and `connect` also set the exit code from the answer, because a request
 * can go well without the action or the sign-in page coming of it.
 */
import { command, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import { connectionName } from '@/common/connections/toolkits.pure';
import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { ComposioTool, ConnectionList, StartedConnection } from '@/common/records/connection';
import { listIn, listOf, record, textOr, withMore } from '@/common/records/schema';
import { inProject } from './project';

/** What an action takes; what it can't do without is marked. */
const parametersOf = ({ parameters: { properties, required } }: ComposioTool) =>
  Object.keys(properties)
    .map((name) => (required.includes(name) ? `${name}*` : name))
    .join(', ');

export const connection: Group = {
  name: 'connection',
  about: "the owner's accounts at other companies' apps: mail, calendars, documents, chat",
  guide: `An app is named by its toolkit, such as googlesheets, and an action by its slug, such as GOOGLESHEETS_ADD_ROW. What you do
there is real: mail arrives and records change. An account is connected by the owner, who signs in or enters a key on the
page that \`brimlet connection connect\` names. Never ask for a password or a key yourself.`,
  commands: [
    command({
      usage: 'connection list',
      about: 'The accounts that are connected, and whether they can be used',
      reads: ConnectionList,
      run: (_, desk) => desk.get(to('/projects/:projectId/integrations', inProject(desk))),
      print: (connections) =>
        table(
          connections.map(({ toolkit, status, account_display_name }) => [
            toolkit,
            status,
            account_display_name,
          ]),
          'No app is connected.',
        ),
    }),
    command({
      usage: 'connection tools <toolkit>',
      about: 'What can be done in an app, and what each action takes; it can’t do without those marked *',
      reads: listOf(ComposioTool),
      run: (input, desk) =>
        desk.get(
          to('/projects/:projectId/integrations/:toolkit/tools', {
            ...inProject(desk),
            toolkit: input.need('toolkit'),
          }),
        ),
      // `parametersOf` puts the star behind a name: with properties `query` and `limit`, of which
      // only `query` is required, the middle cell reads `query*, limit`.
      print: (actions) =>
        table(
          actions.map((action) => [action.slug, parametersOf(action), action.description]),
          'This app offers no actions.',
        ),
    }),
    command({
      usage: 'connection search <query...>',
      about: 'Find an action across all apps',
      reads: record({ tools: listIn(ComposioTool) }),
      options: { '--toolkit <word>': 'only in this app', '--limit <number>': 'so many at most' },
      // The limit goes out as the text that was typed; no number is made of it here.
      run: (input, desk) =>
        desk.get(to('/projects/:projectId/integrations/search', inProject(desk)), {
          q: input.need('query'),
          toolkit: input.text('toolkit'),
          limit: input.text('limit'),
        }),
      // Parameters are left out here; `connection tools` prints them for one app.
      print: ({ tools }) =>
        table(
          tools.map(({ slug, description }) => [slug, description]),
          'No app has an action like that.',
        ),
    }),
    command<unknown>({
      usage: 'connection run <toolSlug>',
      about: 'Do it, in the account that is connected',
      acts: true,
      options: { '--body <json>': 'what the action takes, as one JSON object' },
      run(input, desk) {
        // Without `--body` the action is sent an empty object, so one that needs nothing can be
        // run by its slug alone.
        const sent = parseExactly(input.text('body') ?? '{}');
        // Valid JSON isn't enough: `42` parses, but has no named arguments. It is refused here,
        // before anything is done in the account.
        if (!isRecord(sent)) throw misuse(`--body takes one JSON object, such as '{"query": "invoices"}'.`);
        return desk.post(
          to('/projects/:projectId/integrations/:tool/execute', {
            ...inProject(desk),
            tool: input.need('toolSlug'),
          }),
          { arguments: sent },
        );
      },
      // A string is printed bare, since `JSON.stringify` would put it in quotes and turn its line
      // breaks into `\n`.
      print: (result) => (typeof result === 'string' ? result : JSON.stringify(result, null, 2)),
      // The request went well, and the other company still said no.
      exitCode: (result) => (isRecord(result) && result.successful === false ? 1 : 0),
    }),
    command({
      usage: 'connection connect <toolkit>',
      about: 'The page on which the owner connects an app',
      reads: withMore(StartedConnection, { toolkit: textOr('') }),
      // The toolkit comes after the spread, so the word that was typed wins over one in the
      // answer. `print` needs it to name the app.
      async run(input, desk) {
        const toolkit = input.need('toolkit');
        return {
          ...(await desk.post(to('/projects/:projectId/integrations/connect', inProject(desk)), { toolkit })),
          toolkit,
        };
      },
      print: ({ toolkit, redirectUrl }) =>
        redirectUrl
          ? lines(
              `Ask the owner to connect ${connectionName(toolkit)} on this page, then go on:`,
              redirectUrl,
            )
          : `${connectionName(toolkit)} gave no page to sign in on. Tell the owner that it can't be connected now.`,
      // Without a page there is nothing for the owner to open, so a script that goes by the exit
      // code stops here.
      exitCode: ({ redirectUrl }) => (redirectUrl ? 0 : 1),
    }),
  ],
};
