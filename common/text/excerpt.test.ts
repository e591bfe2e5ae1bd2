/*
 * Checks that an excerpt holds what was found, ignoring case and accents, and falls back to the
 * beginning of the text.
 */
import { expect, test } from 'vitest';
import { excerptAround } from './excerpt.pure';

/**
 * The name stands over 1,000 characters in, so its excerpt is cut at both ends.
 */
const LETTER = `${'Dear reader, '.repeat(80)}the Café Übersee opens in May. ${'Yours, '.repeat(80)}`;

test.each([
  ['übersee', LETTER, /^…(Dear|reader,) .*the Café Übersee opens in May\..*…$/],
  ['cafe uber', LETTER, /^….*the Café Übersee opens/],
  ['dear', LETTER, /^Dear reader/],
  ['not said', LETTER, /^Dear reader/],
  ['', 'Short.', /^Short\.$/],
])('what is found by "%s" is in its excerpt', (words, text, shown) => {
  expect(excerptAround(words, text)).toMatch(shown);
});
