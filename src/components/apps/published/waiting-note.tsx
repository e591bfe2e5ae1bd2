'use client';

import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import { InlineStatus } from '@/src/components/kit';

/** Apps are published once a minute at most: what was asked for sooner begins by itself. */
export function WaitingNote({ until, what }: { until: number; what: string }) {
  const now = useTick(true);
  const seconds = Math.max(1, Math.ceil((until - now) / 1000));
  return (
    <InlineStatus
      status="waiting"
      label={`${what} in ${plural(seconds, 'second')}`}
      detail="one a minute"
      title="You just published this app, which goes once a minute."
    />
  );
}
