'use client';

import { CircleAlert, CircleCheck, Eye, Rocket } from 'lucide-react';
import type { PublishWord } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { ageLabel, type TimeValue } from '@/common/text/relative-time.pure';
import { Spinner, StatusPill } from '@/src/components/kit';

/** Only what came through was published; everything else was begun. */
export const publishedAgo = (time: TimeValue, { tone }: PublishWord, now?: number) => {
  // A tone of busy or failed gives "Started", while live and done give "Published".
  const deed = tone === 'busy' || tone === 'failed' ? 'Started' : 'Published';
  // An empty age label becomes "recently", as in "Published recently", so the verb doesn't stand
  // alone.
  return `${deed} ${ageLabel(time, now) || 'recently'}`;
};

/**
 * There is no entry for busy, here or in COLOUR, because PublishStatusIcon returns its spinner
 * before it looks up either one.
 */
const ICON = { live: CircleCheck, done: CircleCheck, failed: CircleAlert };
const COLOUR = { live: 'text-success', done: 'text-muted-foreground', failed: 'text-danger' };

export function PublishStatusIcon({ tone }: { tone: PublishWord['tone'] }) {
  // This return also narrows tone to the keys that ICON and COLOUR share; a new tone needs an
  // entry in both.
  if (tone === 'busy') return <Spinner className="shrink-0" />;
  const Icon = ICON[tone];
  return <Icon aria-hidden="true" className={`size-4 shrink-0 ${COLOUR[tone]}`} />;
}

export function EnvironmentBadge({ environment }: { environment: ShipEnvironment }) {
  // Every environment other than production gets the eye and the word Preview.
  const isProduction = environment === 'production';
  const Icon = isProduction ? Rocket : Eye;
  return (
    <StatusPill
      tone={isProduction ? 'success' : 'accent'}
      icon={Icon}
      label={isProduction ? 'Production' : 'Preview'}
    />
  );
}
