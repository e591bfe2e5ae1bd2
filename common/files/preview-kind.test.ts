/*
 * Runs small tables of inputs against the two ways of choosing a preview, by a file's record and
 * by its name alone, and against the reading and writing of delimited tables. The cases share no
 * state, so their order doesn't matter.
 */
import { expect, it } from 'vitest';
import { parseCsv, toCsv } from './csv.pure';
import {
  artifactPreviewKind,
  getFilePreviewType,
  isBinaryPreviewFile,
  isTextFile,
  previewKindOf,
} from './preview-kind.pure';

it('tells the preview of a record, by the first rule that fits', () => {
  // The word "document" inside this type already fits the document rule, which stands ahead of the
  // pptx one.
  const slides = 'application/vnd.openxmlformats-officedocument.presentationml.presentation';
  // An image has no endings in the rules, so photo.png needs a type or MIME type. The ending of
  // clip.webm fits the video rule before audio/webm is tried against the audio one.
  const records: [name: string, kind: string, type?: string, mime?: string][] = [
    ['report.pptx', 'document', undefined, slides],
    ['report.pptx', 'pptx'],
    ['photo.png', 'generic', 'other'],
    ['photo.png', 'image', 'other', 'IMAGE/PNG'],
    ['index.html', 'html', 'code'],
    ['clip.webm', 'video', undefined, 'audio/webm'],
    ['DATA.CSV', 'spreadsheet'],
    ['notes.txt', 'code'],
    ['Dockerfile', 'generic'],
    ['gitignore', 'generic'],
  ];
  expect(records.map(([name, , type, mime_type]) => previewKindOf({ name, type, mime_type }))).toEqual(
    records.map(([, kind]) => kind),
  );
  const listed = { 'notes.txt': 'generic', 'take 1.AIFF': 'audio', 'app.ts': 'code' };
  expect(Object.keys(listed).map((name) => artifactPreviewKind({ name }))).toEqual(Object.values(listed));
});

it('tells how a file of a folder is looked at', () => {
  // The dot of ".env" is at index 0, so it counts as no ending; in "app.env" it is at 3 and "env"
  // is looked up.
  const types = { '.env': 'generic', 'app.env': 'code', Makefile: 'code', README: 'generic', 'a.TSV': 'csv' };
  expect(Object.keys(types).map(getFilePreviewType)).toEqual(Object.values(types));
  expect([isTextFile('a.pdf'), isBinaryPreviewFile('a.xls'), isBinaryPreviewFile('a.csv')]).toEqual([
    false,
    true,
    false,
  ]);
});

it('reads tables as spreadsheet programs write them', () => {
  // Semicolon, tab or a leading sep= line can part the cells, and a quote inside an unquoted cell
  // is plain text.
  const texts: [text: string, rows: string[][]][] = [
    [
      'a,b\r\n"1, ""x""\ny",2\r\n\r\n',
      [
        ['a', 'b'],
        ['1, "x"\ny', '2'],
      ],
    ],
    [
      '\uFEFFPreis;Ort\n1,50;"Bad; Ems"',
      [
        ['Preis', 'Ort'],
        ['1,50', 'Bad; Ems'],
      ],
    ],
    [
      'a\tb\n,\t',
      [
        ['a', 'b'],
        [',', ''],
      ],
    ],
    ['\uFEFFsep=|\r\na|b,c', [['a', 'b,c']]],
    ['5" pipe,2', [['5" pipe', '2']]],
    ['', []],
  ];
  for (const [text, rows] of texts) expect(parseCsv(text)).toEqual(rows);
  expect(parseCsv('a\nb\nc', 2)).toEqual([['a'], ['b']]);
});

it('writes figures of a table with all their places', () => {
  // JavaScript itself would print 1.5e-7 and 1e21 with exponents.
  const figures = [0.00000015, 1.5e-7, -2e-9, 1e21, -1.25e22, 0.5, -3, 0];
  expect(toCsv([[...figures, null, 'a,b']])).toBe(
    '0.00000015,0.00000015,-0.000000002,1000000000000000000000,-12500000000000000000000,0.5,-3,0,,"a,b"',
  );
});
