/*
 * Checks the pure helpers used for skills: matching names, spotting names of secrets, choosing
 * page buttons and adding lines to settings text. Each test calls a helper directly with literal
 * input, so nothing here needs the desktop app.
 */
import { expect, test } from 'vitest';
import { isSecretName, pageNumbers, skillSlug } from './skill-registry.pure';
import { withVariables } from './skill-target';

test('knows an installed skill again, and hides what is typed for a secret', () => {
  expect(skillSlug('Web  Scraper')).toBe(skillSlug('web scraper'));
  const names = ['API_KEY', 'AUTH_TOKEN', 'DB_PASSWORD', 'CLIENT_SECRET', 'BASE_URL'];
  expect(names.map(isSecretName)).toEqual([true, true, true, true, false]);
});

test('offers the pages around the current one', () => {
  const ends = (page: number, pages: number) => {
    const shown = pageNumbers(page, pages);
    return [shown[0], shown.at(-1)];
  };
  // Seven buttons at most. Page 11 of 12 would start at 8, but 12 - 7 + 1 holds the start at 6, so
  // the row stays full.
  expect([ends(6, 12), ends(11, 12), ends(2, 12), ends(3, 5)]).toEqual([
    [3, 9],
    [6, 12],
    [1, 7],
    [1, 5],
  ]);
});

test('adds variables on lines of their own', () => {
  const values = { A: '1', B: 'http://a/ #top' };
  expect([
    withVariables('', values),
    withVariables('OLD=0', values),
    withVariables('OLD=0\n', values),
  ]).toEqual(['A=1\nB="http://a/ #top"', 'OLD=0\nA=1\nB="http://a/ #top"', 'OLD=0\nA=1\nB="http://a/ #top"']);
});
