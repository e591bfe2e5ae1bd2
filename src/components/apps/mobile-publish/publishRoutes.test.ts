/*
 * Checks the pure choices behind the publishing steps on plain values, without rendering anything.
 * The results of one function are fed to the next, as the screens do it, so the tests also cover
 * that the functions fit together.
 */
import { expect, test } from 'vitest';
import { AppRecord } from '@/common/records/app';
import { readAs } from '@/common/records/schema';
import {
  notLiveWarning,
  offeredRoute,
  servicesBeside,
  shareLinkOf,
  stepsOfRoute,
} from './publishRoutes.pure';

test('people are warned of the services that an app needs and that nobody can reach yet', () => {
  // One row for each case: the app itself, a web app that isn't a service, two services without an
  // address, and one with a production address.
  const apps = [
    { id: 'shop', type: 'mobile' },
    { id: 'site', type: 'web' },
    { id: 'a', name: 'Orders', type: 'api-hono' },
    { id: 'b', name: 'Baker', type: 'ai-agent' },
    { id: 'c', name: 'Stock', type: 'api', productionUrl: 'https://stock.test' },
  ].map((row) => readAs(AppRecord, row)!);
  const services = servicesBeside(apps, 'shop');
  expect(services.map(({ name, ready }) => [name, ready])).toEqual([
    ['Orders', false],
    ['Baker', false],
    ['Stock', true],
  ]);
  expect(notLiveWarning(services)).toMatch(/^Orders and Baker are not live yet\. Your app talks to them, /);
  // Leaving out Orders leaves one service that isn't live, which turns the sentence to the
  // singular; leaving out Baker too leaves only Stock, which is live, so there is no warning.
  expect(notLiveWarning(services.slice(1))).toMatch(/^Baker is not live yet\. Your app talks to it, /);
  expect(notLiveWarning(services.slice(2))).toBeUndefined();
});

test('no iPhone is offered what Apple doesn’t allow, and a link leads where customers are', () => {
  expect(offeredRoute('ios', 'direct')).toBe('link');
  // Android keeps 'direct', whose last step is the build. Had it fallen back to 'link', the last
  // would be 'share'.
  expect(stepsOfRoute(offeredRoute('android', 'direct')).at(-1)?.id).toBe('build');
  const [productionUrl, previewUrl] = ['https://live.test', 'https://preview.test'];
  expect(shareLinkOf({ productionUrl, previewUrl })).toEqual({ url: productionUrl, live: true });
  expect(shareLinkOf({ previewUrl })).toEqual({ url: previewUrl, live: false });
});
