/*
 * Plays a cloud that stores a record but loses the answer, and checks that createNamed neither
 * doubles it nor mistakes an older record of the same name for it.
 */
import { expect, test } from 'vitest';
import { CloudError } from './cloud-error';
import { createNamed } from './sent-once';

test('a new record whose answer got lost stands there once, and another one of its name is another one', async () => {
  const rows: { id: string; name: string; created_at: string }[] = [];
  let isAway = false;
  const lost = () => Promise.reject(new CloudError('Couldn’t reach the service.'));
  const create = async ({ name }: { name: string }) => {
    // The row is stored before the answer may get lost, so a lost answer still leaves a record
    // behind.
    const row = { id: `p${rows.length}`, name, created_at: new Date().toISOString() };
    rows.push(row);
    return isAway ? lost() : row;
  };
  const make = () => createNamed({ name: 'Shop' }, create, async () => (isAway ? lost() : rows));

  expect([(await make()).id, (await make()).id]).toEqual(['p0', 'p1']);
  isAway = true;
  await expect(make()).rejects.toThrow('Couldn’t reach the service.');
  isAway = false;
  // The first call finds p2, left by the lost attempt, and creates nothing; p0 and p1 are passed
  // over because their ids are known as sent from here. That settles the key, so the second call
  // creates p3.
  expect([(await make()).id, (await make()).id]).toEqual(['p2', 'p3']);
  expect(rows).toHaveLength(4);

  // A 409 is an answer, so it is thrown on as a refusal.
  const refused = () => Promise.reject(new CloudError('This name is taken.', 409));
  await expect(createNamed({ name: 'Shop' }, refused, async () => rows)).rejects.toThrow('is taken');
});
