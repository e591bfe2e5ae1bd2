/*
 * Searches the navigation without a team entry; the cases cover capitals, a trailing space, words
 * found only in `holds`, several hits in order, and none.
 */
import { expect, test } from 'vitest';
import { findEntries, settingsSections } from './settings-navigation.pure';

test.each([
  ['Theme', ['General']],
  ['blocked', ['Terminal', 'Cloud bridge']],
  ['daemon ', ['Daemon Monitor']],
  ['lamp', []],
])('who looks for “%s” in the settings finds the pages where that is set', (query, pages) => {
  const entries = settingsSections(null).flatMap((section) => section.entries);
  expect(findEntries(entries, query).map(({ label }) => label)).toEqual(pages);
});
