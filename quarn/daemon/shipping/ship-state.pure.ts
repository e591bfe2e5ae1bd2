/*
 * Decides from facts already gathered, without asking git or the cloud itself, whether the code in
 * this checkout is on the test site and whether it is live. Production is compared only once the
 * preview is known to match the head.
 */
import { isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { ShipState, ShipStatus } from '@/common/apps/ship-status';

export type ShipInputs = Pick<ShipStatus, 'local' | 'preview' | 'production' | 'published'>;

export function resolveShipState({ local, preview, production, published }: ShipInputs): ShipState {
  if (!local.linked || !local.head) return 'unknown';
  const previewed = isReadyStatus(published.preview?.status) ? published.preview : null;
  if (!preview?.sha && !previewed) return 'not_previewed';
  // Changes that aren't committed count: publishing commits them.
  if (local.dirty) return 'not_previewed';

  if (previewed) {
    if (previewed.localRef !== local.head) return 'not_previewed';
  } else if (published.preview) {
    // A publish from here that isn't ready outweighs whatever the cloud still lists.
    return 'not_previewed';
  } else if (preview?.inLocalHistory) {
    if (preview.sha !== local.head) return 'not_previewed';
  } else {
    return 'unknown';
  }

  const wentLive = isReadyStatus(published.production?.status) ? published.production : null;
  if (wentLive && previewed) return wentLive.localRef === previewed.localRef ? 'live' : 'not_published';
  if (!production?.sha) return 'live';
  // Going live commits once more, so the same code has two commits but one version.
  const versions = [preview?.version, production.version];
  // Compared as text, so 7 equals '7'; if either version is undefined, the commit ids decide.
  if (!versions.includes(undefined)) {
    return String(versions[0]) === String(versions[1]) ? 'live' : 'not_published';
  }
  return preview?.sha && preview.sha !== production.sha ? 'not_published' : 'live';
}
