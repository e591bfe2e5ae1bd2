/*
 * Checks greeting and initials together, since both drop titles first.
 */
import { expect, test } from 'vitest';
import { firstName, initialsFor } from './title-case.pure';

// A title with a full stop needs two letters before it, so "J." stays a name.
test.each([
  ['Amelie Brandt', 'Amelie', 'AB'],
  ['Dr. med. vet. Amelie Brandt', 'Amelie', 'AB'],
  ['Dipl.-Ing. Jörg Ahrens', 'Jörg', 'JA'],
  ['Mme Marguerite Dubois', 'Marguerite', 'MD'],
  ['J. K. Rowan', 'J.', 'JR'],
  ['anna.brandt', 'anna.brandt', 'AB'],
])('%s is greeted as %s and stands as %s', (name, greeted, initials) => {
  expect(firstName(name)).toBe(greeted);
  expect(initialsFor(name)).toBe(initials);
});
