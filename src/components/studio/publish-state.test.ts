/*
 * Checks what `readPublishState` makes of an app's stored status, its ship status and its
 * deployments. Small builders supply those records, a table pairs each situation with the label,
 * detail and next step it should lead to, and a single test body runs every row.
 */
import { expect, test } from 'vitest';
import type { ShipState, ShipStatus } from '@/common/apps/ship-status';
import type { Deployment } from '@/common/records/deployment';
import { readPublishState } from './publish-state.pure';

/**
 * Local head and published preview both stand at 'now' unless a row says otherwise. `local` is
 * spread last, so `{ dirty: true }` replaces just that one field.
 */
const ship = (state: ShipState, local: object = {}): ShipStatus => ({
  local: { linked: true, head: 'now', dirty: false, ...local },
  preview: null,
  production: null,
  state,
  localAhead: null,
  previewAhead: null,
  published: { preview: { localRef: 'now', deploymentId: 'p2', at: '' }, production: null },
});
/**
 * With the default version the id is 'p2', the same one that `ship` names as its published
 * preview.
 */
const tried = (status: string, version = 2): Deployment => ({
  id: `p${version}`,
  environment: 'preview',
  status,
  version,
  message: 'No module ./prices',
});
/**
 * The default version 1 is older than the preview's default 2. Rows in which the release is not
 * the older one pass 2 themselves.
 */
const released = (status: string, version = 1): Deployment => ({
  id: `l${version}`,
  environment: 'production',
  status,
  version,
});

// 'broken' and 'mended since' differ only in `dirty`, and that turns the next step from 'repair'
// into 'publish'. No detail is undefined while no next step is null, and `toEqual` tells these
// apart.
test.each<[string, string, ShipStatus | null, Deployment[], string, string | undefined, string | null]>([
  ['never published', 'not_deployed', ship('unknown'), [], 'Not deployed', undefined, 'publish'],
  ['not read yet', 'not_deployed', null, [], 'Not deployed', undefined, null],
  ['being built', 'not_deployed', ship('not_previewed'), [tried('building')], 'Publishing…', undefined, null],
  ['only tested', 'previewed', ship('live'), [tried('ready')], 'On the test site', undefined, 'release'],
  ['live', 'live', ship('live'), [released('ready', 2), tried('ready')], 'Live', undefined, null],
  [
    'behind',
    'live',
    ship('not_published'),
    [tried('ready'), released('ready')],
    'Live',
    'test site is newer',
    'release',
  ],
  ['changed', 'live', ship('not_previewed'), [released('ready')], 'Live', 'has changed since', 'publish'],
  ['broken', 'error', ship('not_previewed'), [tried('error')], 'Publishing failed', undefined, 'repair'],
  [
    'mended since',
    'error',
    ship('not_previewed', { dirty: true }),
    [tried('error')],
    'Publishing failed',
    undefined,
    'publish',
  ],
  [
    'broken beside what is live',
    'live',
    ship('not_previewed'),
    [tried('error'), released('ready')],
    'Live',
    'publishing failed',
    'repair',
  ],
  [
    'a release that failed',
    'previewed',
    ship('live'),
    [released('error', 2), tried('ready')],
    'On the test site',
    'going live failed',
    'release',
  ],
])('%s', (_, status, known, deployments, label, detail, next) => {
  // Nothing is being sent and no error is held, so the result rests on the records of the row
  // alone.
  const online = { ship: known, deployments, sending: null, error: null };
  const state = readPublishState({ app: { status }, hasCode: true, ...online });
  expect([state.label, state.detail, state.next]).toEqual([label, detail, next]);
});
