/*
 * Tests the functions that turn noted files into the library's groups, narrow and merge those
 * groups, and write sizes, dates and storage keys. They are called with plain records, so nothing
 * is rendered or fetched. Times and locale are given wherever a result would otherwise depend on
 * the day or the machine.
 */
import { expect, test } from 'vitest';
import {
  deliverableSize,
  filesOfProjectTask,
  groupDate,
  mergedGroups,
  narrowGroups,
} from './deliverables.pure';
import { fileLabel } from './resource-summaries';

// Row 2 goes for its kind and row 3 for its `ref_type`, though it is an image. Row 1 is named by
// its path and not by its title, while row 5, whose address ends in no file name, falls back to
// its title. Rows 6 and 7 give the same path in different fields and come out as one.
test('takes the files out of what agents noted down, each once and with its real place', () => {
  const rows = [
    { id: '1', kind: 'document', title: 'Report', local_path: '/home/ada/my report.md', size_bytes: 5 },
    { id: '2', kind: 'checks', title: 'Checks', data: { passed: 1, total: 1 } },
    { id: '3', kind: 'image', title: 'Page', local_path: '/tmp/page.png', ref_type: 'page_check' },
    { id: '4', kind: 'pdf', title: 'Offer.pdf', cloud_url: 'https://files.example/offer.pdf' },
    { id: '5', kind: 'sheet', title: 'Prices', cloud_url: 'https://sheets.example' },
    { id: '6', kind: 'image', title: 'Label.svg', local_path: '/a/Label.svg' },
    { id: '7', kind: 'image', title: 'Label.svg', data: { localPath: '/a/Label.svg' } },
  ];
  expect(filesOfProjectTask(rows).map(({ name, url }) => [name, url])).toEqual([
    ['my report.md', 'file:///home/ada/my%20report.md'],
    ['Offer.pdf', 'https://files.example/offer.pdf'],
    ['Prices', 'https://sheets.example'],
    ['Label.svg', 'file:///a/Label.svg'],
  ]);
});

test('finds files by kind, name, title and description', () => {
  const file = (name: string, description: string | null = null, title = name) => ({
    id: name,
    name,
    title,
    url: `/${name}`,
    type: 'file',
    mime_type: null,
    file_size: 1,
    description,
  });
  const groups = [
    {
      taskId: 'a',
      title: 'A',
      createdAt: '',
      artifacts: [file('plan.pdf', 'The spring offer'), file('a.png', 'Cafe\u0301 in Riga')],
    },
    { taskId: 'b', title: 'B', createdAt: '', artifacts: [file('notes.md', null, 'The reminder')] },
  ];
  const found = (...given: [Parameters<typeof narrowGroups>[1], string]) =>
    narrowGroups(groups, ...given).map(({ taskId, artifacts }) => [
      taskId,
      ...artifacts.map(({ name }) => name),
    ]);
  // Found through the description, whatever the case and the spaces around it.
  expect(found('all', ' SPRING ')).toEqual([['a', 'plan.pdf']]);
  expect(found('all', 'the remind')).toEqual([['b', 'notes.md']]);
  // The description holds a plain e followed by a combining accent, yet it is found by é as one
  // character and by e without any accent.
  for (const typed of ['Café', 'cafe']) expect(found('all', typed)).toEqual([['a', 'a.png']]);
  expect(found('documents', '')).toEqual([
    ['a', 'plan.pdf'],
    ['b', 'notes.md'],
  ]);
  // Category and search must both hold: "plan" matches a file, but not an image.
  expect(found('images', 'plan')).toEqual([]);
});

test('what a deleted task made goes, and what lies further back than was read stays', () => {
  const made = (taskId: string, day: number) => ({
    taskId,
    title: taskId,
    createdAt: `2026-03-0${day}T10:00:00Z`,
    artifacts: [],
  });
  const known = [made('new', 4), made('deleted', 3), made('old', 1)];
  // The read reaches back to March 2. "deleted" is from March 3 and wasn't read again, so it goes;
  // "old" is from March 1, before that limit, and stays.
  const now = mergedGroups(known, [made('newest', 5), made('new', 4)], Date.parse('2026-03-02T00:00:00Z'));
  expect(now.map(({ taskId }) => taskId)).toEqual(['newest', 'new', 'old']);
});

test('writes sizes, dates and keys short', () => {
  // Pairs around the limits: 10239 bytes are just under 10 KB and keep a decimal, 10240 don't.
  // 1048575 is one byte short of a megabyte, so it is still counted in KB and rounds to 1024.
  // Beyond GB there is no unit, hence 2048 GB.
  const sizes = [0, 512, 1536, 10239, 10240, 1048575, 1048576, 5 * 1024 ** 3, 2 * 1024 ** 4];
  expect(sizes.map(deliverableSize)).toEqual([
    '',
    '512 B',
    '1.5 KB',
    '10.0 KB',
    '10 KB',
    '1024 KB',
    '1.0 MB',
    '5.0 GB',
    '2048 GB',
  ]);
  // The year is left out only for dates in the year of `now`, here 2026.
  const now = new Date(2026, 11, 30);
  expect(['2026-03-04T12:00:00Z', '2025-03-04T12:00:00Z', 'x'].map((at) => groupDate(at, now, 'en'))).toEqual(
    ['Mar 4', 'Mar 4, 2025', ''],
  );
  expect(['reports/2024/', 'a.txt', '/'].map(fileLabel)).toEqual(['2024', 'a.txt', '']);
});
