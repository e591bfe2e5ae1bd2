/*
 * Feeds markdown to the reduction that leaves one line of words. Marks around lines go first, then
 * pairs around words, and what stood inside a pair is searched again, except for code.
 */
import { expect, it } from 'vitest';
import { wordsOnly } from './words-only.pure';

// In "**shop _is_ open**" the stars go first and the underscores in the second round, while
// `a*b*c` keeps its stars as code. A star right behind a currency sign opens nothing, so "35 €*, B
// 18 €*" stays whole.
it.each([
  ['## Done\n\nThe **shop _is_ open**, see `a*b*c`.', 'Done The shop is open, see a*b*c.'],
  ['- [x] Two *cakes*\n* [the menu](out/menu.md)\\\n> ~~**old**~~', 'Two cakes the menu old'],
  ['5 * 3 = 15 * 1 with MAX_UPLOAD_SIZE and __init__', '5 * 3 = 15 * 1 with MAX_UPLOAD_SIZE and init'],
  [
    '12*20*3 cm for Kund*innen, Partner*innen and *all* of **us**, 重点*是*这',
    '12*20*3 cm for Kund*innen, Partner*innen and all of us, 重点是这',
  ],
  [
    'Am __.__.2027 um __:__, ____/____, __,__ €, [__] _ja_, (*) nötig, (**) __frei__, **–**, *.*, Ort:____, am ____',
    'Am __.__.2027 um __:__, ____/____, __,__ €, [__] ja, (*) nötig, (**) frei, –, *.*, Ort:____, am ____',
  ],
  [
    '**A** 35 €*, B 18 €*, C (new)**, 10 %*/day; *so* D*, **E**',
    'A 35 €*, B 18 €*, C (new)**, 10 %*/day; so D*, E',
  ],
  ['**2.940 €\\***, \\***x**, \\*x\\* \\$5 `\\.` C:\\_a\\*.c', '2.940 €*, *x, *x* $5 \\. C:\\_a\\*.c'],
  ['Old.[[1]](https://x.test/a_(b)#_1) The _end_', 'Old.[1] The end'],
  ['```c++\nint a;\n```\nafter', 'int a; after'],
  ['| Name | Days |\n| --- | :-: |\n| Bob | 12 |', 'Name | Days Bob | 12'],
])('%j has its words', (markdown, words) => {
  expect(wordsOnly(markdown)).toEqual(words);
});
