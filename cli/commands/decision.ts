/*
 * Lists, shows, records and refiles a project's decisions. Flags become the fields of a request,
 * and the row or rows that come back are printed. `show` and `update` reach a single decision by
 * the path that `one` builds. `create` gives its request to `tellWritten`, while `update` settles
 * the labels before it patches. Since `update` sends only status, app and labels, no command here
 * rewrites the text of a decision.
 */
import { type CommandInput, command, type Desk, type Group, misuse } from '@/cli/command';
import { listing } from '@/cli/listing';
import { facts, lines, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { ArchitectureDecisionRow } from '@/common/records/project-memory';
import { changedLabels, LABEL_CHANGES } from './labels';
import { inProject } from './project';
import { tellWritten } from './written';

/**
 * Builds the path and sends nothing, so `update` can give the same path to `changedLabels` and
 * then to `patch`.
 */
const one = (input: CommandInput, desk: Desk) =>
  to('/projects/:projectId/architecture-decisions/:decisionId', {
    ...inProject(desk),
    decisionId: input.need('id'),
  });

export const decision: Group = {
  name: 'decision',
  about: 'decisions: why the project is built the way it is',
  guide: `Read them before you plan, so that nobody takes back what was settled. Record one when you chose between real
alternatives: what made the choice necessary, what was chosen, and what follows from it.

What a decision says never changes. When it no longer holds, record the new one and retire the old:
\`brimlet decision update <id> --status superseded\`.`,
  commands: [
    listing({
      reads: ArchitectureDecisionRow,
      limit: 200,
      usage: 'decision list',
      about: "The project's decisions, newest first",
      options: {
        '--status <word>': 'accepted or superseded',
        '--app <id>': 'only those about this app',
        '--search <words>': 'words of the title',
      },
      // `part` comes from `listing` and is spread first, so a filter of the same name would win
      // over it. Two flags travel under other names: `--app` as `webAppId` and `--search` as `q`.
      run: (input, desk, part) =>
        desk.get(to('/projects/:projectId/architecture-decisions', inProject(desk)), {
          ...part,
          status: input.text('status'),
          webAppId: input.text('app'),
          q: input.text('search'),
        }),
      print: (decisions) =>
        table(
          decisions.map(({ id, status, title }) => [id, status, title]),
          'Nothing was decided yet.',
        ),
    }),
    command({
      reads: ArchitectureDecisionRow,
      usage: 'decision show <id>',
      about: 'One decision with its reasons',
      run: (input, desk) => desk.get(one(input, desk)),
      // The heading for what follows appears only when there are consequences, which `create` lets
      // one leave out.
      print: ({ id, title, status, context, decision, consequences }) =>
        lines(
          title,
          facts({ id, status }),
          `\nWhy: ${context}`,
          `\nWhat: ${decision}`,
          consequences && `\nWhat follows: ${consequences}`,
        ),
    }),
    command({
      reads: ArchitectureDecisionRow,
      usage: 'decision create <title...>',
      about: 'Record a decision',
      options: {
        '--context <why>': 'what made it necessary',
        '--decision <what>': 'what was chosen',
        '--consequences <text>': 'what follows from it',
        '--app <id>': 'the app it is about',
        '--label <word>...': 'a label',
      },
      run: (input, desk) => {
        const [context, chosen] = [input.text('context'), input.text('decision')];
        // An empty text counts as missing, so `--context ""` is refused as well. This comes before
        // the request, so half a decision is never sent.
        if (!context || !chosen)
          throw misuse(
            'A decision needs --context "<what made it necessary>" and --decision "<what was chosen>".',
          );
        // Without `--label` the labels stay undefined, which keeps "none were named" apart from a
        // list.
        const record = {
          title: input.need('title'),
          context,
          decision: chosen,
          consequences: input.text('consequences'),
          webAppId: input.text('app'),
          labels: input.has('label') ? input.all('label') : undefined,
        };
        // The request isn't awaited here: `tellWritten` gets the promise, and what it gives back
        // is the row that `print` reads.
        return tellWritten(
          desk,
          'decision',
          desk.post(to('/projects/:projectId/architecture-decisions', inProject(desk)), record),
        );
      },
      print: ({ id, title }) => `Recorded "${title}". Its id is ${id}.`,
    }),
    command({
      reads: ArchitectureDecisionRow,
      usage: 'decision update <id>',
      about: 'File a decision anew; its text stays as it was written',
      options: {
        '--status <word>': 'accepted or superseded',
        '--app <id>': 'the app it is about',
        ...LABEL_CHANGES,
      },
      run: async (input, desk) => {
        const path = one(input, desk);
        // Awaited before the patch is sent: if the labels can't be worked out, this throws and the
        // decision stays as it was.
        const labels = await changedLabels(input, desk, path);
        // A flag that wasn't given is undefined here, not empty, so it names no new value.
        return desk.patch(path, { status: input.text('status'), webAppId: input.text('app'), labels });
      },
      // The status comes from the answer, not from the flag, so it is also right when only the app
      // or the labels were changed.
      print: ({ title, status }) => `"${title}" is ${status}.`,
    }),
  ],
};
