'use client';

import { to } from '@/common/daemon/routes';
import { InlineStatus, Tooltip } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * In milliseconds: 120,000 is two minutes between refreshes.
 */
const LOOK_MS = 120_000;

/** Whether the address that customers use answers. Silent about an app that was never live. */
export function ProductionHealthBadge({ appId }: { appId: string }) {
  const { data } = useQuarnFetch(to('/apps/:appId/health', { appId }), { refreshMs: LOOK_MS });
  const check = data?.checks.find(({ environment }) => environment === 'production');
  // Covers loading as well: without data there is no check to find, so nothing is drawn.
  if (!check) return null;
  // An opened incident outweighs a good answer: with `ok` true and `incidentOpened` true the badge
  // still says "Not responding".
  const isDown = !check.ok || check.incidentOpened;
  return (
    <Tooltip
      label={
        isDown
          ? 'Brimlet checked production just now and it did not answer normally.'
          : 'Brimlet is watching production and will file a task here if it goes down.'
      }
    >
      <InlineStatus
        status={isDown ? 'failed' : 'success'}
        label={isDown ? 'Not responding' : 'Watching'}
        className="text-xs"
      />
    </Tooltip>
  );
}
