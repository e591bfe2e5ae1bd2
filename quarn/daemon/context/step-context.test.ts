/*
 * Checks the texts that a step of a plan is given: designs and artifacts of earlier work,
 * attachments, and the notes of its team. Files are real and lie in a temporary folder made anew
 * for each test, while the cloud is a stub that answers with the rows a test passes in. A design
 * is written to disk and described by a row at once, so a test can change the row alone and make
 * the two disagree.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { markdownToBlocks } from '@/quarn/daemon/memory/markdown-blocks';
import { answeringCloud } from '@/test/answering-cloud';
import { attachmentPromptLines, taskAttachmentPromptLines } from './step-attachments.pure';
import { handoverBlock } from './step-handover';
import { addTeamNote, readTeamNotes, teamMemoryBlock } from './team-notes';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'step-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** What a step in `folder` is handed over, given the cloud's documents and artifacts. */
const handover = (documents: object[], artifacts: object[] = [], more: object = {}) => {
  // Filters by kind before it cuts at the limit, so rows of another kind take no room; any other
  // path gets the artifacts.
  const call = async ({ path, query }: { path: string; query?: { kind?: string; limit?: number } }) => ({
    ok: true,
    status: 200,
    data:
      path === '/documents'
        ? documents.filter((row) => 'doc_kind' in row && row.doc_kind === query?.kind).slice(0, query?.limit)
        : artifacts,
  });
  return handoverBlock({ upstream: answeringCloud(call), taskId: 't', cwd: folder, ...more });
};
const design = (id: string, text: string, more: object = {}) => {
  mkdirSync(join(folder, '.brimlet/docs'), { recursive: true });
  writeFileSync(join(folder, '.brimlet/docs', `${id}.md`), text);
  // The id doubles as the date, so a higher digit counts as newer.
  return { id, title: `Design ${id}`, doc_kind: 'architecture', updated_at: id, ...more };
};

it('hands over the designs that concern a step, the nearest first, and only what is in its folder', async () => {
  // The oldest of the three, yet expected first: belonging to the step's app is compared before
  // the date.
  const ofApp = design('1', 'The shop stores orders.', { web_app_id: 'shop' });
  const others = [design('2', 'All of it.'), design('3', 'The blog.', { web_app_id: 'blog' })];
  // More than the 40 rows asked for at a time, so they would crowd out the designs if the kinds
  // were not asked for separately.
  const plans = Array.from({ length: 50 }, () => design('4', 'x', { doc_kind: 'plan' }));
  const block = await handover([...plans, ...others, ofApp], [], {
    webAppId: 'shop',
  });
  expect(block.indexOf('The shop stores')).toBeLessThan(block.indexOf('All of it.'));
  expect(block).toContain('--- Architecture: Design 1 (brimlet doc show 1) ---');
  expect(block).not.toContain('The blog.');
  // Two designs remain and both are shown, so no sentence about further ones comes before this.
  expect(block).toContain('\n\nBUILD WHAT THESE DESCRIBE.');

  // The heading takes 51 of the 6,000 characters and 2 are set aside, which leaves 5,947 of the
  // 20,000. The other row has no file under its id, so it is only counted as 1 more.
  const long = await handover([design('5', 'y'.repeat(20_000)), { ...design('6', 'z'), id: 'lost' }]);
  expect(long.length).toBeLessThan(9_000);
  expect(long).toMatch(/truncated — run `brimlet doc show 5 --markdown`/);
  expect(long).toContain('There is 1 more design document');

  // Blocks in the row win over the file, which still has the old text.
  const changed = { ...design('8', 'Old.'), content_json: markdownToBlocks('Changed elsewhere.') };
  expect(await handover([{ ...changed, file_path: '.brimlet/docs/8.md' }])).toContain(
    '\nChanged elsewhere.\n',
  );

  // Lies beside the temporary folder, so the clean-up after the test doesn't reach it. Neither a
  // relative nor an absolute path to it may yield even a heading.
  writeFileSync(`${folder}.secret`, 'secret');
  const outside = { ...design('7', ''), file_path: `../${folder.split('/').at(-1)}.secret` };
  expect(await handover([outside, { ...outside, file_path: `${folder}.secret` }])).toBe('');
  rmSync(`${folder}.secret`);
});

it('lists what others made', async () => {
  const made = {
    id: 'a',
    path: 'src/cart.ts',
    kind: 'code',
    description: 'The cart',
    subtask_title: 'Build it',
  };
  const others = Array.from({ length: 29 }, (_, i) => ({ ...made, path: `src/${i}.ts` }));
  // Written, and then handed over with words of its own.
  const block = await handover([], [{ ...made, description: null }, made, ...others]);
  expect(block.split('\n').slice(1, 2)).toEqual(['  src/cart.ts — code — The cart (from "Build it")']);
  // The two rows for the cart become one, which makes 30 paths: 12 are listed and 18 counted.
  expect(block).toContain('…and 18 more');
  expect(
    await handoverBlock({ upstream: { call: async () => Promise.reject() }, taskId: 't', cwd: folder }),
  ).toBe('');
});

it('names what was attached once, on one line each', () => {
  const attached = (...attachments: unknown[]) => readAs(ProjectTask, { id: 't', attachments })!.attachments;
  const file = { type: 'file', value: ' a.png ', note: 'the\n\n crash ' };
  expect(
    attachmentPromptLines(
      attached({ value: ' ' }, null, {}, file, { type: 'url', value: 'https://x' }),
    ).slice(2),
  ).toEqual(['- file: a.png — the crash', '- link: https://x', '']);
  expect(attachmentPromptLines([])).toEqual([]);
  // Values are compared without their outer spaces, so the step's own mention displaces the
  // task's, note included.
  expect(taskAttachmentPromptLines(attached(file), attached({ value: 'a.png' }))).toEqual([]);
  expect(taskAttachmentPromptLines(attached(file), [])[2]).toBe('- file: a.png — the crash');
});

it('lets the steps of a plan know what the others found, and never leaves the folder of the notes', async () => {
  expect(await addTeamNote(folder, 't', { text: ' The API is\n on :4000 ', role: 'api' })).toHaveLength(1);
  // The same words in other letter case and spacing add nothing, and the first author stays.
  expect(await addTeamNote(folder, 't', { text: 'the api is on :4000', role: 'web' })).toMatchObject([
    { role: 'api' },
  ]);
  const added = Array.from({ length: 25 }, (_, i) => ({ text: `${i} ${'x'.repeat(1_000)}` }));
  await Promise.all(added.map((note) => addTeamNote(folder, 't', note)));
  const notes = readTeamNotes(folder, 't');
  // One note and 25 more make 26, of which the newest 24 stay: the first note and number 0 are
  // gone. Adding them at once loses none, and each text is cut to 400 characters.
  expect([notes.length, notes.at(-1)?.text.length, notes[0]?.text.slice(0, 2)]).toEqual([24, 400, '1 ']);
  const board = join(folder, '.brimlet/team-notes');
  writeFileSync(join(board, 'escape.json'), '[{"text": "mended by hand",}]');
  // The climbing id still ends up in the notes' own folder, on the broken file, whose content is
  // set aside and not overwritten.
  await addTeamNote(folder, '../../escape', { text: 'x' });
  expect(readTeamNotes(folder, 'escape')).toMatchObject([{ role: 'teammate', text: 'x' }]);
  expect(readdirSync(board).filter((name) => name.includes('unreadable'))).toHaveLength(1);

  const row = (id: string, status: string, more = {}) =>
    readAs(ProjectTask, { id, title: id, status, ...more })!;
  const steps = [
    row('Cart', 'ready', { role: 'api', agent_type: 'codex', result_summary: 'Orders are stored.' }),
    row('Pages', 'working', { role: 'web', scope_paths: ['src/pages'] }),
    row('Me', 'working'),
  ];
  const block = teamMemoryBlock({ steps, currentStepId: 'Me', notes: notes.slice(0, 1) });
  expect(block).toContain('DONE BEFORE YOU:\n  - Cart (api on codex) — Orders are stored.');
  expect(block).toContain('  - Pages (web) — has src/pages\n');
  expect(block).not.toContain('- Me');
  expect(teamMemoryBlock({ steps: steps.slice(2), currentStepId: 'Me' })).toBeUndefined();
  // Both statuses count as done, so 11 steps leave one over the cap.
  const many = Array.from({ length: 11 }, (_, i) => row(`Step ${i}`, i % 2 ? 'accepted' : 'completed'));
  expect(teamMemoryBlock({ steps: many, currentStepId: '' })).toContain('…and 1 earlier steps.');
});
