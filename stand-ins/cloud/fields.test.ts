/*
 * Checks how a request body becomes the fields of a row: readNew fills in each field, readChanges
 * touches those that the body names, and both refuse values of the wrong kind. The first tests
 * share CARD, which joins fields derived from a record schema with one added by hand, and the
 * later ones build small field sets of their own.
 */
import { expect, test } from 'vitest';
import {
  anyRecord,
  anything,
  count,
  flag,
  listIn,
  numeric,
  record,
  text,
  textOr,
  texts,
} from '@/common/records/schema';
import { fieldsOf, readChanges, readNew, required, time } from './fields';

const Card = record({
  id: textOr(''),
  title: textOr('Untitled'),
  dueDate: text(),
  labels: texts(),
  steps: listIn(anything()),
  size: count(),
  isOpen: flag(),
  about: anyRecord(),
  priority: text(),
  key: text(),
  updatedAt: text(),
});
/**
 * `key` is "ours", and `id` and `updatedAt` are stamps, so fieldsOf leaves out all three.
 */
const CARD = {
  ...fieldsOf(Card, {
    title: { required: true, max: 9 },
    priority: { oneOf: ['low', 'high'], initial: 'low' },
    key: 'ours',
  }),
  seen: time(),
};

test('a new row has every field that may be sent, by its own name, and what the cloud writes is left to it', () => {
  // `dueDate` and `is_open` cover both spellings. `seen: 0` counts milliseconds from the start of
  // 1970, and `hue` is in no schema.
  const sent = {
    title: 'A',
    dueDate: 'Monday',
    is_open: true,
    size: '7',
    seen: 0,
    key: 'K-1',
    id: 'x',
    hue: 3,
  };
  expect(readNew(CARD, sent)).toEqual({
    title: 'A',
    due_date: 'Monday',
    labels: [],
    steps: [],
    size: 7,
    is_open: true,
    about: null,
    priority: 'low',
    seen: '1970-01-01T00:00:00.000Z',
  });
  // Clearing gives null only where a field has no other initial value, so `priority` falls back to
  // "low".
  expect(readChanges(CARD, { dueDate: null, priority: null, size: '' })).toEqual({
    due_date: null,
    priority: 'low',
    size: 0,
  });
});

test.each([
  [{ title: '' }, '"title" is missing.'],
  [{ title: 7 }, '"title" must be text.'],
  [{ title: 'Ten letters' }, '"title" may hold 9 characters at most.'],
  [{ labels: ['a', 7] }, '"labels" must be a list of texts.'],
  [{ steps: {} }, '"steps" must be a list.'],
  [{ size: 'many' }, '"size" must be a number.'],
  [{ isOpen: 'yes' }, '"is_open" must be true or false.'],
  [{ about: [] }, '"about" must be an object.'],
  [{ priority: 'odd' }, '"priority" must be one of low, high.'],
  [{ seen: 'soon' }, '"seen" must be a date, such as 2027-05-02.'],
  [{ seen: '02.05.2027' }, '"seen" must be a date, such as 2027-05-02.'],
  [{ seen: 'Samstag, 02.05.2027' }, '"seen" must be a date, such as 2027-05-02.'],
])('%o is refused, which a record would read as its default', (sent, refusal) => {
  // Each case is spread over a valid title, so a refusal comes from the field under test and not
  // from a missing title.
  expect(() => readNew(CARD, { title: 'A', ...sent })).toThrow(refusal);
});

test('what is required can be changed, and not be emptied', () => {
  const fields = { email: required(text()) };
  expect(readChanges(fields, {})).toEqual({});
  expect(() => readChanges(fields, { email: null })).toThrow(`"email" can't be empty.`);
});

test('money is kept in whole hundredths', () => {
  const fields = fieldsOf(record({ price: numeric() }), { price: { isMoney: true } });
  expect(readNew(fields, { price: '1250' })).toEqual({ price: 1250 });
  expect(readChanges(fields, { price: null })).toEqual({ price: null });
  // A fraction is refused instead of rounded, because 12.5 suggests that the sender counts in
  // whole units.
  expect(() => readNew(fields, { price: 12.5 })).toThrow('12.50 is written as 1250');
});
