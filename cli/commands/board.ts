/*
 * Reads and writes the cards of the owner's board through a project's work-items routes. `one`
 * makes the address of a single card, `fieldsOf` turns the shared options into a body for `create`
 * and `update`, and `nameOf` names a card in the confirmations. A new card passes through
 * `tellWritten`, an update first works out its labels, and a move patches the status alone.
 */
import { type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { facts, lines, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import { WorkItemRow } from '@/common/records/work-item';
import { WORK_ITEM_PRIORITIES, WORK_ITEM_STATUSES } from '@/common/tasks/work-items.pure';
import { changedLabels, LABEL_CHANGES } from './labels';
import { inProject } from './project';
import { tellWritten } from './written';

/**
 * Shared by `create` and `update`. The title is not among them, since one takes it as an argument
 * and the other as an option.
 */
const FIELDS = {
  '--description <text>': 'what done means',
  '--priority <word>': WORK_ITEM_PRIORITIES.join(', '),
  '--label <word>...': 'a label',
  '--app <id>': 'the app it is about',
  '--owner <name>': 'who answers for it',
};

/**
 * What wasn't named stays undefined, which differs from an empty value. Labels need the question
 * `has` for that, because `all` gives a list even when there is nothing in it. `--label a --label
 * b` gives both in one list.
 */
const fieldsOf = (input: CommandInput) => ({
  description: input.text('description'),
  priority: input.text('priority'),
  labels: input.has('label') ? input.all('label') : undefined,
  webAppId: input.text('app'),
  ownerHuman: input.text('owner'),
});

/**
 * A card may have no key, and the filter then leaves just the title in quotes. With the key B-7
 * and the title Mend it, this gives B-7 "Mend it".
 */
const nameOf = ({ key, title }: WorkItemRow) => [key, `"${title}"`].filter(Boolean).join(' ');

const one = (input: CommandInput, desk: Desk) =>
  to('/projects/:projectId/work-items/:cardId', { ...inProject(desk), cardId: input.need('id') });

export const board: Group = {
  name: 'board',
  about: "the owner's board of cards, beside the team's tasks",
  guide: `The board is the owner's own list. The work you were given and its steps are tasks (\`brimlet help task\`), never
cards. File a card only when the owner asks for one.`,
  commands: [
    command({
      reads: listOf(WorkItemRow),
      usage: 'board list',
      about: 'The cards, newest first',
      options: {
        '--app <id>': 'only those about this app; "none" for those about no single one',
        '--label <word>': 'only those with this label',
      },
      // The word "none" for --app is sent as it is; telling it from an app's id is left to the
      // route.
      run: (input, desk) =>
        desk.get(to('/projects/:projectId/work-items', inProject(desk)), {
          app: input.text('app'),
          label: input.text('label'),
        }),
      print: (cards) =>
        table(
          cards.map(({ id, key, status, priority, title }) => [id, key, status, priority, title]),
          'The board is empty.',
        ),
    }),
    command({
      reads: WorkItemRow,
      usage: 'board show <id>',
      about: 'One card in full',
      run: (input, desk) => desk.get(one(input, desk)),
      // The line break in front of the description sets it apart from the facts. A card without
      // one gets no such gap.
      print: (card) =>
        lines(
          card.title,
          facts({
            id: card.id,
            key: card.key,
            status: card.status,
            priority: card.priority,
            owner: card.ownerHuman,
            labels: card.labels.join(', '),
          }),
          card.description && `\n${card.description}`,
        ),
    }),
    command({
      reads: WorkItemRow,
      usage: 'board create <title...>',
      about: 'File a card',
      options: FIELDS,
      // The post is handed over as a promise, without waiting for it here, so `tellWritten` is the
      // one that learns how it ended.
      run: (input, desk) => {
        const card = { title: input.need('title'), ...fieldsOf(input) };
        return tellWritten(
          desk,
          'workItem',
          desk.post(to('/projects/:projectId/work-items', inProject(desk)), card),
        );
      },
      print: (card) => `Filed ${nameOf(card)}. Its id is ${card.id}.`,
    }),
    command({
      reads: WorkItemRow,
      usage: 'board update <id>',
      about: 'Change a card',
      options: { '--title <text>': 'a new title', ...FIELDS, ...LABEL_CHANGES },
      // The address is made once, since the labels and the patch must concern the same card.
      run: async (input, desk) => {
        const path = one(input, desk);
        const labels = await changedLabels(input, desk, path);
        // `labels` has to stand after the spread: `fieldsOf` brings a `labels` of its own, and
        // what `changedLabels` worked out, undefined included, must replace it.
        return desk.patch(path, { title: input.text('title'), ...fieldsOf(input), labels });
      },
      print: (card) => `Updated ${nameOf(card)}.`,
    }),
    command({
      reads: WorkItemRow,
      usage: 'board move <id> <status>',
      about: `Move a card: ${WORK_ITEM_STATUSES.join(', ')}`,
      // The new status isn't compared with WORK_ITEM_STATUSES here. The confirmation shows the
      // status of the card that came back, not the typed word.
      run: (input, desk) => desk.patch(one(input, desk), { status: input.need('status') }),
      print: (card) => `${nameOf(card)} is now ${card.status}.`,
    }),
  ],
};
