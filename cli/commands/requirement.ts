/*
 * Lists, shows, creates and updates the requirements of the selected project. List and create use
 * the address of the collection; show and update share `one`, which adds the requirement's id. The
 * daemon's answer is what gets printed, so create can name the new id, and update shows the title
 * and status as they are afterwards.
 */
import { type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { facts, lines, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { RequirementRow } from '@/common/records/project-memory';
import { listOf } from '@/common/records/schema';
import { inProject } from './project';

/**
 * Spread into the options of both create and update, so the two describe the status in the same
 * words. The words themselves are not checked here.
 */
const STATUS = { '--status <word>': 'how far it has got: draft, agreed, done …' };

/**
 * Throws when no project is selected or, through `need`, when the id is missing, and so before any
 * request goes out.
 */
const one = (input: CommandInput, desk: Desk) =>
  to('/projects/:projectId/requirements/:requirementId', {
    ...inProject(desk),
    requirementId: input.need('id'),
  });

export const requirement: Group = {
  name: 'requirement',
  about: 'requirements: what the product must do',
  guide: `One requirement says one thing that users can do or rely on. Set its status to done once the product does it.`,
  commands: [
    command({
      reads: listOf(RequirementRow),
      usage: 'requirement list',
      about: "The project's requirements, newest first",
      run: (_, desk) => desk.get(to('/projects/:projectId/requirements', inProject(desk))),
      // Rows keep the order of the answer; nothing is sorted here, so "newest first" rests on the
      // daemon.
      print: (requirements) =>
        table(
          requirements.map(({ id, status, title }) => [id, status, title]),
          'There are no requirements.',
        ),
    }),
    command({
      reads: RequirementRow,
      usage: 'requirement show <id>',
      about: 'One requirement in full',
      run: (input, desk) => desk.get(one(input, desk)),
      // The line break in front sets the body apart from the facts by a blank line. Without a body
      // there is no such gap, since `&&` then passes on the empty value itself.
      print: ({ id, title, status, body }) => lines(title, facts({ id, status }), body && `\n${body}`),
    }),
    command({
      reads: RequirementRow,
      usage: 'requirement create <title...>',
      about: 'Record what the product must do',
      options: { '--body <text>': 'what exactly is required', ...STATUS },
      // Only the title is required. Body and status are undefined when they were not given, which
      // leaves the status of a new requirement to the daemon.
      run: (input, desk) =>
        desk.post(to('/projects/:projectId/requirements', inProject(desk)), {
          title: input.need('title'),
          body: input.text('body'),
          status: input.text('status'),
        }),
      print: ({ id, title }) => `Recorded "${title}". Its id is ${id}.`,
    }),
    command({
      reads: RequirementRow,
      usage: 'requirement update <id>',
      about: 'Move a requirement on, or say it better',
      options: { ...STATUS, '--title <text>': 'a new title', '--body <text>': 'what exactly is required' },
      // Here no field is required: whoever only moves the status sends title and body as
      // undefined, not as empty text.
      run: (input, desk) =>
        desk.patch(one(input, desk), {
          title: input.text('title'),
          body: input.text('body'),
          status: input.text('status'),
        }),
      // Both come from the answer, so the title is shown even if only the status was changed.
      print: ({ title, status }) => `"${title}" is ${status}.`,
    }),
  ],
};
