/*
 * Checks which app types end up as choices, in what order and with which examples. Most cases run
 * appCatalog and newAppChoices together, as the second needs the result of the first.
 */
import { expect, test } from 'vitest';
import type { OfferedAppType } from '@/common/records/app-type';
import { appCatalog, newAppChoices } from './app-catalog.pure';

const offer = (id: string, type = id, creatable = true): OfferedAppType => ({
  id,
  type,
  creatable,
  label: id,
  framework: '',
  deployable: true,
  deployTarget: null,
  previewKind: 'none',
  scaffoldHint: '',
});
const offered = (types: OfferedAppType[]) =>
  newAppChoices(appCatalog(types), []).map(({ stackId }) => stackId);

test('offers what both the cloud and this version can make, in one order', () => {
  expect(offered([])).toEqual(['web', 'mobile', 'api-hono', 'api-python']);
  // Desktop and worker are offered as creatable but can't be made here, so they drop out; the
  // other two change places.
  expect(offered([offer('desktop'), offer('worker'), offer('api-hono', 'api'), offer('mobile')])).toEqual([
    'mobile',
    'api-hono',
  ]);
  expect(offered([offer('web', 'web', false), offer('news')])).toEqual([]);
  // The catalog itself also keeps kinds that can't be created, with the unknown one last.
  expect(appCatalog([offer('news'), offer('desktop'), offer('web')]).map(({ id }) => id)).toEqual([
    'web',
    'desktop',
    'news',
  ]);
});

test('says what a kind is for, in the words of the cloud where it has any', () => {
  const web = (outcomes?: string[]) =>
    newAppChoices(appCatalog([offer('web')]), [{ id: 'web', outcomes }])[0]!.examples;
  expect(web(['a', 'b', 'c', 'd'])).toEqual(['a', 'b', 'c']);
  // An empty list is an answer too; only missing outcomes bring the built-in examples.
  expect(web([])).toEqual([]);
  expect(web()).toContain('Build an internal tool');
});
