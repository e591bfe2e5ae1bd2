// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { showWords } from './show-words';

test('words that were searched for are marked and brought into view, also where a part of them is bold', () => {
  // jsdom has no scrollIntoView, so a stub takes its place; returning the tag name shows which
  // element was scrolled.
  const scroll = vi.fn(function (this: Element) {
    return this.tagName;
  });
  Element.prototype.scrollIntoView = scroll;
  document.body.innerHTML =
    '<div><p>Mei 11:39</p><ul><li>Call Siti</li><li>Buy <b>Batt</b>eries</li></ul></div>';
  // The match begins inside the bold 'Batt' and ends in the plain 'eries', whose parent is the
  // list item; hence LI and not B.
  showWords(document.querySelector('div')!, 'batteries');
  expect(String(getSelection())).toBe('Batteries');
  expect(scroll).toHaveReturnedWith('LI');
  // Words that don't occur leave early, so the count of scrolls stays at one.
  showWords(document.querySelector('div')!, 'microphone');
  expect(scroll).toHaveBeenCalledOnce();
});
