/*
 * Lists, shows, writes and revises a project's documents by way of the daemon. The commands share
 * two helpers: one reads the filing options, the other builds the path of a single document from
 * the id that was typed. Showing leaves the editor's blocks out of the result, and an update works
 * out the labels before it sends anything. Creating and updating both hand their request to
 * `tellWritten`, and what comes back is what gets printed.
 */
import { answerBy, type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { listing } from '@/cli/listing';
import { facts, lines, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { DOC_KINDS } from '@/common/memory/doc-kinds';
import { DocumentRow } from '@/common/records/project-memory';
import { type Read, textOr, withMore } from '@/common/records/schema';
import { changedLabels, LABEL_CHANGES } from './labels';
import { inProject } from './project';
import { tellWritten } from './written';

/** Without the blocks, which are for the editor: as text they would drown what the document says. */
const Written = withMore(DocumentRow, { markdown: textOr('') });
/**
 * The blocks are taken out of the type as well, so that no `print` can come to rely on them.
 */
type Shown = Omit<Read<typeof Written>, 'contentJson'>;

/**
 * Made from the list itself, so the help text follows when a kind is added.
 */
const KINDS = DOC_KINDS.join(', ');

const FILING = {
  '--kind <kind>': `what it is: ${KINDS}`,
  '--app <id>': 'the app it is about',
  '--label <word>...': 'a label',
};

/**
 * Shared by create and update. An absent `--label` gives undefined, which is not the same as an
 * empty list of labels.
 */
const filed = (input: CommandInput) => ({
  kind: input.text('kind'),
  webAppId: input.text('app'),
  labels: input.has('label') ? input.all('label') : undefined,
});

/**
 * Needs the `<id>` of the usage line, so it serves only commands that declare one.
 */
const one = (input: CommandInput, desk: Desk) =>
  to('/projects/:projectId/documents/:documentId', { ...inProject(desk), documentId: input.need('id') });

export const doc: Group = {
  name: 'doc',
  about: 'documents: how something works, or is meant to',
  guide: `A document is written once and then revised, never copied. Look first whether there is one. Its text is markdown; the
owner reads it in Brimlet, and a file of it lies under \`.brimlet/docs\` in the project's folder. Change the document and
not the file: \`brimlet doc show <id> --markdown\` gives the text, \`brimlet doc update <id> --markdown <text>\` takes the
new one, whole.`,
  commands: [
    listing({
      reads: DocumentRow,
      limit: 200,
      usage: 'doc list',
      about: "The project's documents, the latest change first",
      options: {
        ...FILING,
        '--label <word>': 'only those with this label',
        '--search <words>': 'words of the title',
      },
      // `part` is what `listing` asks for of the whole list. It is spread first, so a filter named
      // below wins over a key of the same name. Filters that weren't given stay undefined.
      run: (input, desk, part) =>
        desk.get(to('/projects/:projectId/documents', inProject(desk)), {
          ...part,
          kind: input.text('kind'),
          webAppId: input.text('app'),
          label: input.text('label'),
          q: input.text('search'),
        }),
      print: (documents) =>
        table(
          documents.map(({ id, docKind, title }) => [id, docKind, title]),
          'There are no documents.',
        ),
    }),
    command<Shown | string>({
      usage: 'doc show <id>',
      about: 'One document with its text',
      options: { '--markdown': 'the text alone' },
      // Returns two shapes: the bare text with `--markdown`, otherwise the document. That is why
      // the type of the command is a union and `print` has to tell them apart.
      run: async (input, desk) => {
        const path = one(input, desk);
        // The text has to be asked for with `markdown`. The blocks are bound to `_` only to keep
        // them out of `shown`.
        const { contentJson: _, ...shown } = answerBy(Written, await desk.get(path, { markdown: '1' }));
        return input.has('markdown') ? shown.markdown : shown;
      },
      // A bare text is printed with nothing around it, so it can be edited and given back whole to
      // `doc update`.
      print: (shown) => {
        if (typeof shown === 'string') return shown;
        const { id, title, docKind, labels, markdown } = shown;
        return lines(title, facts({ id, kind: docKind, labels: labels.join(', ') }), `\n${markdown}`);
      },
    }),
    command({
      reads: DocumentRow,
      usage: 'doc create <title...>',
      about: 'Write a document',
      options: {
        '--markdown <text>': 'its text',
        ...FILING,
        '--work-item <id>': 'the card of the board it belongs to; a card has one document at most',
      },
      // The request is already under way when `tellWritten` gets it, as a promise. Only the title
      // is required; the other fields may be undefined.
      run: (input, desk) =>
        tellWritten(
          desk,
          'document',
          desk.post(to('/projects/:projectId/documents', inProject(desk)), {
            title: input.need('title'),
            markdown: input.text('markdown'),
            workItemId: input.text('work-item'),
            ...filed(input),
          }),
        ),
      print: ({ id, title }) => `Wrote "${title}". Its id is ${id}.`,
    }),
    command({
      reads: DocumentRow,
      usage: 'doc update <id>',
      about: 'Revise a document',
      options: {
        '--markdown <text>': 'the new text, whole',
        '--title <text>': 'a new title',
        ...FILING,
        ...LABEL_CHANGES,
      },
      // The order matters: the path serves both the label changes and the patch, and the labels
      // must be known before the patch is sent.
      run: async (input, desk) => {
        const path = one(input, desk);
        const labels = await changedLabels(input, desk, path);
        const [title, markdown] = [input.text('title'), input.text('markdown')];
        // `labels` stands after the spread because `filed` brings a `labels` of its own. The later
        // key wins, even when its value is undefined.
        return tellWritten(desk, 'revision', desk.patch(path, { title, markdown, ...filed(input), labels }));
      },
      print: ({ title }) => `Updated "${title}".`,
    }),
  ],
};
