/*
 * Checks which paths get a card of their own, and how extensions and kinds are read from names.
 */
import { expect, it } from 'vitest';
import { classifyArtifactKind, isDeliverableFile } from './deliverable-files.pure';
import { extensionOf } from './extensions.pure';

it('files what an owner can look at, and no source, package or build output', () => {
  // "distribution" passes although "dist" is refused, since folder names are compared whole.
  const yes = ['design/Home.html', 'reports/margins.xlsx', 'distribution/cover.png', 'design\\Home.html'];
  const no = [
    'app/index.tsx',
    'package.json',
    'node_modules\\pkg\\logo.png',
    '.next/static/hero.webp',
    'dist/report.pdf',
    'app/.hidden.png',
    '.env',
    '  ',
  ];
  // What remains after filtering are the paths judged wrongly, so a failure names them.
  expect(yes.filter((path) => !isDeliverableFile(path))).toEqual([]);
  expect(no.filter(isDeliverableFile)).toEqual([]);
});

it('names extensions and kinds', () => {
  expect(['a.tar.gz', '.env', 'Makefile', 'x/Home.HTML'].map(extensionOf)).toEqual(['gz', '', '', 'html']);
  expect(['r.CSV', 'a.py', 'x.avif', 'Makefile'].map(classifyArtifactKind)).toEqual([
    'sheet',
    'code',
    'image',
    'other',
  ]);
});
