/*
 * Gives parseCsv small tables with differing separators and compares only the last row, where a
 * wrong guess shows as cells split in the wrong places.
 */
import { expect, test } from 'vitest';
import { parseCsv } from './csv.pure';

// In "decimals alone", semicolon and comma each divide both lines evenly, and the tie goes to the
// semicolon because it stands earlier in SEPARATORS.
test.each([
  ['commas', 'Lake,Beds\nHut,"3,5; or 4"\n', ['Hut', '3,5; or 4']],
  ['semicolons beside decimal commas', 'Time;Warm;Oxygen\n10:30;16,2;9,1\n', ['10:30', '16,2', '9,1']],
  [
    'a title above the table',
    'Measured, on the pier\nTime;Warm;Oxygen\n10:30;16,2;9,1\n11:00;16,4;9\n',
    ['11:00', '16,4', '9'],
  ],
  ['decimals alone', '16,2;9,1;7,3\n16,4;9,0;7,5\n', ['16,4', '9,0', '7,5']],
  ['a title with a comma above one price', 'Sales, May\nName;Price\nVase;12,50\nCup;8,00\n', ['Cup', '8,00']],
  ['semicolons in its texts', 'Name,Sizes\nVase,S; M\nCup,M; L\n', ['Cup', 'M; L']],
  [
    'texts of many lines',
    `Name;Words;Price\n${`Vase;"${'Made by hand, to last\n'.repeat(300)}";9\n`.repeat(3)}`,
    ['Vase', 'Made by hand, to last\n'.repeat(300).trim(), '9'],
  ],
  ['tabs', 'Name\tWords\nAda\tyes, no, perhaps\n', ['Ada', 'yes, no, perhaps']],
])('a table with %s is read in its cells', (_, text, last) => {
  expect(parseCsv(text).at(-1)).toEqual(last);
});
