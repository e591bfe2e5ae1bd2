/*
 * Checks how a list of deployments becomes what the owner reads: one word per row, whether that
 * row can be put live, and how the latest publish stands. A small factory builds ready production
 * rows of one app, and each test overrides only the fields it is about. Lists are written newest
 * first, because the functions under test take the first match as the current one.
 */
import { expect, test } from 'vitest';
import type { Deployment } from '@/common/records/deployment';
import { historyRows, latestNews } from './deployment-history.pure';

const row = (id: string, more: Partial<Deployment> = {}): Deployment => ({
  id,
  version: 1,
  environment: 'production',
  status: 'ready',
  web_app_id: 'shop',
  ...more,
});

test('one version of each app is live; every other one that was ready can go live', () => {
  const rows = [
    row('building', { version: 8, status: 'building', environment: 'preview' }),
    row('previewed', { version: 7, environment: 'preview' }),
    row('failed', { version: 7, status: 'error' }),
    row('live', { version: 6 }),
    row('same code', { version: 6, environment: 'preview' }),
    row('before', { version: 5 }),
    row('blog', { web_app_id: 'blog' }),
    row('of no app', { web_app_id: null }),
  ];
  // The arrow marks canGoLive. The preview "same code" has none, since its version 6 is what
  // production already shows, while version 5 gets one.
  const told = historyRows(rows).map(({ state, canGoLive }) => `${state.word}${canGoLive ? ' →' : ''}`);
  expect(told).toEqual([
    'Building…',
    'On the test site →',
    'Failed',
    'Live',
    'Earlier version',
    'Earlier version →',
    'Live',
    'Earlier version',
  ]);
  // A list of previews is judged by what is published.
  const previews = rows.filter(({ environment }) => environment === 'preview');
  // Version 6 is live only in the second list. Without that list, "same code" would count as able
  // to go live.
  expect(historyRows(previews, rows).map(({ canGoLive }) => canGoLive)).toEqual([false, true, false]);
});

test('what is pushed holds until another computer publishes', () => {
  // The list still says "queued" for "own" while the push says "ready", so the expected status
  // shows which source won.
  const [newer, own] = [row('newer', { status: 'building' }), row('own', { status: 'queued' })];
  const push = { deployId: 'own', projectId: 'p', status: 'ready', terminal: true };
  const phase = { ...push, deployId: '', status: 'uploading', phase: 'uploading', message: 'Uploading…' };
  expect(latestNews([own], push)).toMatchObject({ status: 'ready', build: { id: 'own', status: 'ready' } });
  // Here "own" is at index 1, so something began later and the list wins over the push.
  expect(latestNews([newer, own], push)).toMatchObject({ status: 'building', build: { id: 'newer' } });
  expect(latestNews([own], phase)).toMatchObject({
    status: 'uploading',
    phase: 'Uploading…',
    build: undefined,
  });
  // A failure without a deployId built nothing, so the status stays that of the last build and
  // only the reason is new.
  const failed = { ...push, deployId: '', status: 'error', message: 'The folder is gone.' };
  expect(latestNews([own], failed)).toMatchObject({ status: 'queued', reason: 'The folder is gone.' });
});
