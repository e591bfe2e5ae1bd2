// @vitest-environment jsdom
import { utils, write } from '@e965/xlsx';
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { openWorkbook, readSlides, readWordDocument } from './office-files';

const pack = (files: Record<string, string>) => {
  // Of the test's own realm: the packer knows no other bytes.
  const bytes = Object.entries(files).map(([name, text]) => [name, new Uint8Array(strToU8(text))]);
  // Level 0 stores the parts uncompressed. The copy has a buffer of its own that begins with the
  // archive's first byte; the last test needs that when it lays a DataView over `bomb.buffer`.
  return new Uint8Array(zipSync(Object.fromEntries(bytes), { level: 0 }));
};

/**
 * A cell's `s` counts the `xf` entries from 0, so their order matters to the tests below: 1 is a
 * percentage, 2 a date, 3 a number with "days", 4 a time of day, 5 added-up hours, 6 at least four
 * digits.
 */
const STYLES =
  '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy"/><numFmt numFmtId="165" formatCode="0.0&quot; days&quot;"/><numFmt numFmtId="166" formatCode="[h]:mm"/><numFmt numFmtId="167" formatCode="[$-414]0000;-0000"/></numFmts><cellXfs><xf numFmtId="0"/><xf numFmtId="9"/><xf numFmtId="164"/><xf numFmtId="165"/><xf numFmtId="20"/><xf numFmtId="166"/><xf numFmtId="167"/></cellXfs></styleSheet>';

/**
 * Sheets, ids and relations stand in different orders, so a sheet is found only by following its
 * `r:id`. One target is absolute and loses its slash, the other gets `xl/` put before it. The
 * shared string joins "Mar" and "gin" and leaves out the reading aid "x".
 */
const book = (sheet: string, styles = STYLES) =>
  pack({
    'xl/workbook.xml':
      '<x:workbook xmlns:x="a" xmlns:r="b"><x:sheets><x:sheet name="Margins" sheetId="7" r:id="r2"/><x:sheet name="Costs" sheetId="2" r:id="r1"/></x:sheets></x:workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="r1" Target="/xl/worksheets/costs.xml"/><Relationship Id="r2" Target="worksheets/margins.xml"/></Relationships>',
    'xl/sharedStrings.xml': '<sst><si><r><t>Mar</t></r><r><t>gin</t></r><rPh><t>x</t></rPh></si></sst>',
    'xl/styles.xml': styles,
    'xl/worksheets/margins.xml': `<worksheet><sheetData>${sheet}</sheetData></worksheet>`,
    'xl/worksheets/costs.xml': '<worksheet><sheetData><row><c><v>3</v></c></row></sheetData></worksheet>',
  });

it('reads what the cells of a workbook mean', async () => {
  // B1 is missing, so the reader has to fill the gap with an empty text. 45292.5 is noon of
  // 2024-01-01: 45292 less 25569 is 19723 days after 1970 began.
  const cells =
    '<c r="A1" t="s"><v>0</v></c><c r="C1" s="1"><v>0.42</v></c><c r="D1" s="2"><v>45292.5</v></c>';
  // Cells without `r` take the next free column. Style 4 drops whole days, so 45292.4375 is 10:30;
  // style 5 keeps them, so 1.7708 days are 42:30. 0.00234 days are 202 seconds, and seconds show
  // only when they aren't zero.
  const more =
    '<c r="A9" s="3"><v>0.30000000000000004</v></c><c t="b"><v>1</v></c><c t="inlineStr"><is><t>Hi</t></is></c>' +
    '<c s="4"><v>0</v></c><c s="4"><v>45292.4375</v></c><c s="5"><v>1.77083333333333</v></c><c s="5"><v>0.00234</v></c>';
  // The third row lies beyond the limit of two and must not turn up. Row number 9 adds no blank
  // rows before it.
  const bytes = book(`<row r="1">${cells}</row><row r="9">${more}</row><row><c><v>9</v></c></row>`);
  expect(await openWorkbook(bytes, 2)).toEqual({
    names: ['Margins', 'Costs'],
    name: 'Margins',
    rows: [
      ['Margin', '', '42%', '2024-01-01 12:00'],
      ['0.3\u00a0days', 'TRUE', 'Hi', '00:00', '10:30', '42:30', '00:03:22'],
    ],
  });
  expect(await openWorkbook(bytes, 2, 'Costs')).toMatchObject({ name: 'Costs', rows: [['3']] });
});

it('keeps all digits of postal codes and article numbers', async () => {
  // The format's bracket is taken off and its first section `0000` asks for four digits: 571 is
  // padded, 99840 is long enough, and the minus of -7 stays outside the padding.
  const cells = [571, 99840, -7].map((code) => `<c s="6"><v>${code}</v></c>`).join('');
  // The article number has 13 digits; whole numbers skip the rounding to 12 that would spoil its
  // last one.
  const bytes = book(`<row>${cells}<c><v>4006381333931</v></c><c s="3"><v>571</v></c></row>`);
  const { rows } = await openWorkbook(bytes, 1);
  expect(rows).toEqual([['0571', '99840', '-0007', '4006381333931', '571.0\u00a0days']]);
});

it.each([
  ['#,##0.00 €', [310.5, 1950, -0.001], ['310.50 €', '1,950.00 €', '0.00 €']],
  ['_-* #,##0.00\\ [$kr.-406]_-;\\-* #,##0.00\\ [$kr.-406]_-', [1234567.005], ['1,234,567.01 kr.']],
  ['&quot;$&quot;#,##0.00_);[Red]\\(&quot;$&quot;#,##0.00\\)', [-5], ['-$5.00']],
  ['[$CHF] #,##0', [1950], ['CHF 1950']],
  // More than decimals and a currency: the number itself.
  ['0.0,,&quot; M&quot;', [2500000], ['2500000']],
  ['#,##0.##', [310.5], ['310.5']],
  ['0.00E+00', [1950], ['1950']],
])('shows amounts in %s as the workbook does', async (format, amounts, shown) => {
  const cells = amounts.map((amount) => `<c s="0"><v>${amount}</v></c>`).join('');
  // The format lands inside an XML attribute, which is why the table above writes its quotes as
  // `&quot;`.
  const styles = `<styleSheet><numFmts><numFmt numFmtId="170" formatCode="${format}"/></numFmts><cellXfs><xf numFmtId="170"/></cellXfs></styleSheet>`;
  const { rows } = await openWorkbook(book(`<row>${cells}</row>`, styles), 1);
  // The reader puts no-break spaces between amount and currency; the table has plain ones to stay
  // legible.
  expect(rows).toEqual([shown.map((text) => text.replaceAll(' ', '\u00a0'))]);
});

it('reads workbooks from before 2007 and of a Mac too', async () => {
  // The blank second row counts towards the limit of three though it isn't shown, so "June" falls
  // away.
  const old = utils.book_new(utils.aoa_to_sheet([['Month', 'Sum'], [], ['May', 12.5], ['June']]), 'Sales');
  utils.book_append_sheet(old, utils.aoa_to_sheet([[true]]), 'Notes');
  const bytes = new Uint8Array(write(old, { type: 'array', bookType: 'xls' }));
  expect(await openWorkbook(bytes, 3)).toEqual({
    names: ['Sales', 'Notes'],
    name: 'Sales',
    rows: [
      ['Month', 'Sum'],
      ['May', '12.5'],
    ],
  });
  expect(await openWorkbook(bytes, 3, 'Notes')).toMatchObject({ name: 'Notes', rows: [['TRUE']] });
  // 600 bytes still begin with the two that lead to the old reader, so it is that reader which has
  // to refuse them.
  await expect(openWorkbook(bytes.slice(0, 600), 3)).rejects.toThrow('can’t show this kind of file');

  // A Mac counted its days from 1904.
  for (const bookType of ['xls', 'xlsx'] as const) {
    for (const date1904 of [false, true]) {
      // The two counts differ by 1462 days and mean the same date.
      const day = date1904 ? 45_027 : 46_489;
      // Only dates may shift with the 1904 setting: the time 0.5, the plain 9 and the amount have
      // to come out alike in all four rounds.
      const days = utils.aoa_to_sheet([[day, day, 0.5, 9, 1250.5]]);
      const formats = { A1: 'm/d/yy', B1: 'dd.mm.yyyy', C1: 'h:mm', E1: '#,##0.00 "€"' };
      for (const [cell, format] of Object.entries(formats)) days[cell].z = format;
      const book = { ...utils.book_new(days, 'Days'), Workbook: { WBProps: { date1904 } } };
      const written = new Uint8Array(write(book, { type: 'array', bookType }));
      expect((await openWorkbook(written, 3)).rows).toEqual([
        ['2027-04-12', '2027-04-12', '12:00', '9', '1,250.50\u00a0€'],
      ]);
    }
  }
});

it('reads what a document and slides say', () => {
  const text = (words: string) => `<w:r><w:t>${words}</w:t></w:r>`;
  // Without a styles part, the style's id "Heading2" itself gives the level. The `w:tab` here is a
  // setting outside any run, so it is no text, and the empty paragraph yields no block.
  const document = `<w:document xmlns:w="w"><w:body><w:p><w:pPr><w:pStyle w:val="Heading2"/><w:tabs><w:tab/></w:tabs></w:pPr>${text('Offer')}</w:p><w:p>${text('Dear ')}${text('Ada')}</w:p><w:p/><w:tbl><w:tr><w:tc><w:p>${text('a')}</w:p></w:tc></w:tr></w:tbl></w:body></w:document>`;
  expect(readWordDocument(pack({ 'word/document.xml': document }))).toEqual([
    { kind: 'heading', level: 2, text: 'Offer' },
    { kind: 'paragraph', text: 'Dear Ada' },
    { kind: 'table', rows: [['a']] },
  ]);
  // The id tells nothing here; the level comes from the name "heading 1" in the styles part.
  const kept = `<w:p><w:pPr><w:pStyle w:val="berschrift1"/></w:pPr>${text('Der Hafen')}</w:p>`;
  const moved = `<w:moveFrom>${text('Gone')}</w:moveFrom>`;
  const box = (words: string) => `<w:txbxContent><w:p>${text(words)}</w:p></w:txbxContent>`;
  const noted = `<w:r><w:t>Jean</w:t><w:noBreakHyphen/><w:t>Luc</w:t><w:footnoteReference w:id="7"/></w:r>`;
  // Frames around the heading and the cell are opened. "Boxed" is written twice but read once, as
  // `Fallback` is removed, and both boxes move behind their paragraph in their order. The note
  // with id 7 becomes [1], since notes are numbered as they are met.
  const book = {
    'word/document.xml': `<w:document xmlns:w="w"><w:body><w:sdt><w:sdtContent>${kept}</w:sdtContent></w:sdt><w:tbl><w:tr><w:sdt><w:sdtContent><w:tc><w:p>${text('Filled in')}</w:p></w:tc></w:sdtContent></w:sdt></w:tr></w:tbl><w:p>${moved}${noted}<w:r><w:Choice>${box('Boxed')}</w:Choice><w:Fallback>${box('Boxed')}</w:Fallback></w:r><w:r>${box('Below')}</w:r></w:p></w:body></w:document>`,
    'word/styles.xml': `<w:styles xmlns:w="w"><w:style w:styleId="berschrift1"><w:name w:val="heading 1"/></w:style></w:styles>`,
    'word/footnotes.xml': `<w:footnotes xmlns:w="w"><w:footnote w:id="7"><w:p>${text(' Page 12')}</w:p></w:footnote></w:footnotes>`,
  };
  expect(readWordDocument(pack(book))).toEqual([
    { kind: 'heading', level: 1, text: 'Der Hafen' },
    { kind: 'table', rows: [['Filled in']] },
    { kind: 'paragraph', text: 'Jean\u2011Luc[1]' },
    { kind: 'paragraph', text: 'Boxed' },
    { kind: 'paragraph', text: 'Below' },
    { kind: 'paragraph', text: '[1] Page 12' },
  ]);
  const slide = (words: string) => `<a:p xmlns:a="a"><a:r><a:t>${words}</a:t></a:r></a:p>`;
  // Sorted as text, slide10 would come before slide2.
  const slides = { 'ppt/slides/slide10.xml': slide('Last'), 'ppt/slides/slide2.xml': slide('First') };
  expect(readSlides(pack(slides))).toEqual([['First'], ['Last']]);
});

it('writes the numbers that Word counts before the items of a list', () => {
  const level = (at: number, format: string, text: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const kind = (id: number, levels: string) =>
    `<w:abstractNum w:abstractNumId="${id}">${levels}</w:abstractNum>`;
  const list = (id: number, of: number, own = '') =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${own}</w:num>`;
  const item = (id: number, at: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${id}"/></w:numPr></w:pPr><w:r><w:t>x</w:t></w:r></w:p>`;
  // Makes a list count by itself from 27, which is XXVII in Roman numerals and "aa" in letters,
  // the first count behind z.
  const anew = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="27"/></w:lvlOverride>';
  const steps = level(0, 'upperRoman', '%1.') + level(1, 'lowerLetter', '%1.%2)');
  const clauses = level(0, 'lowerLetter', '§ %1') + level(1, 'decimal', '%1.%2');
  const heading = '<w:p><w:pPr><w:pStyle w:val="H"/></w:pPr><w:r><w:t>x</w:t></w:r></w:p>';
  // The heading's paragraph has no `numPr`; its list comes from this style, and without an `ilvl`
  // it counts on the first level.
  const look =
    '<w:style w:styleId="H"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="5"/></w:numPr></w:pPr></w:style>';
  // Lists 1 and 2 are of one kind, so 2 goes on with II, and its second level starts over at a).
  // List 4 has bullets and gets no number.
  const items = [item(1, 0), item(1, 1), item(1, 1), item(2, 0), item(2, 1), item(3, 0), item(4, 0)];
  items.push(heading, item(5, 1), heading, item(5, 1), item(6, 0));
  const files = {
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${items.join('')}</w:body></w:document>`,
    'word/styles.xml': `<w:styles xmlns:w="w">${look}</w:styles>`,
    'word/numbering.xml': `<w:numbering xmlns:w="w">${kind(0, steps)}${kind(1, level(0, 'bullet', '·'))}${kind(2, clauses)}${list(5, 2)}${list(6, 2, anew)}${list(1, 0)}${list(2, 0)}${list(3, 0, anew)}${list(4, 1)}</w:numbering>`,
  };
  const texts = readWordDocument(pack(files)).map((block) => 'text' in block && block.text);
  expect(texts).toEqual([
    'I. x',
    'I.a) x',
    'I.b) x',
    'II. x',
    'II.a) x',
    'XXVII. x',
    'x',
    '§ a x',
    'a.1 x',
    '§ b x',
    'b.1 x',
    '§ aa x',
  ]);
});

it('says so when a file is none of these, or unpacks to one that fills the memory', async () => {
  expect(() => readWordDocument(new Uint8Array([1, 2, 3]))).toThrow('can’t show this kind of file');
  // This archive opens, but no sheet can be found in it.
  await expect(openWorkbook(pack({ 'a.txt': 'a' }), 9)).rejects.toThrow('can’t show this kind of file');
  const bomb = pack({ 'word/document.xml': 'x' });
  // As it says in its list of files.
  const view = new DataView(bomb.buffer);
  // Finds the entry's header in the archive's central directory by its signature; the unpacked
  // size stands 24 bytes behind it.
  const listed = Array.from(bomb.keys()).find((at) => view.getUint32(at, true) === 0x02014b50)!;
  view.setUint32(listed + 24, 900_000_000, true);
  // 900,000,000 exceeds the limit of 25,165,824 bytes, so it is refused by the stated size before
  // the part is unpacked, and with a message of its own.
  expect(() => readWordDocument(bomb)).toThrow('too large');
});
