/*
 * Turns typed dates into year-first ones, with the local habits passed in as arguments.
 */
import { expect, it } from 'vitest';
import { typedDate } from './year-first.pure';

// Dots put the day first even where the flag says otherwise, and 17 can't be a month. Two-digit
// years below 70 belong to 2000.
it.each([
  ['03-02-2027', true, '2027-02-03'],
  ['03/02/2027', false, '2027-03-02'],
  ['3.2.27 14:30', false, '2027-02-03 14:30'],
  ['17-05-2027', false, '2027-05-17'],
  ['05/17/98', true, '1998-05-17'],
  ['2027-02-03', true, '2027-02-03'],
  ['tomorrow', true, 'tomorrow'],
])('%s, with the day first: %s, is %s', (typed, dayFirst, date) => {
  expect(typedDate(typed, dayFirst)).toBe(date);
});

// Only a two-digit ending with the matching sign makes the first number a year.
it.each([
  ['27-02-03', '2027-02-03'],
  ['03/02/27', '2027-02-03'],
  ['03-02-2027', '2027-02-03'],
])('%s, where dates are written as 2027-02-03, is %s', (typed, date) => {
  expect(typedDate(typed, true, '-')).toBe(date);
});
