'use client';

import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import { InlineStatus, PanelCaption } from '@/src/components/kit';

/** Apps are published once a minute at most: what was asked for sooner begins by itself. */
export function WaitingNote({ until, what }: { until: number; what: string }) {
  const now = useTick(true);
  const seconds = Math.max(1, Math.ceil((until - now) / 1000));
  return (
    <div>
      <InlineStatus status="waiting" label={`${what} in ${plural(seconds, 'second')}`} />
      <PanelCaption className="ml-4">An app can be published once a minute.</PanelCaption>
    </div>
  );
}
