'use client';

import { BUILD_PROFILE } from '@/common/apps/builds';
import { to } from '@/common/daemon/routes';
import type { BuildEvent } from '@/common/records/build-event';
import { agoLabel } from '@/common/text/relative-time.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, InlineStatus, type Status } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * A `Record` over all statuses, so a new one has to be given its look here before this compiles. A
 * cancelled build counts as idle, not as failed.
 */
const STATUS: Record<BuildEvent['status'], Status> = {
  running: 'working',
  succeeded: 'success',
  failed: 'failed',
  cancelled: 'idle',
};
/** A colour alone tells too little of what went wrong. */
const WORD: Partial<Record<BuildEvent['status'], string>> = { failed: 'failed', cancelled: 'cancelled' };
/** Also when the computer that began it was switched off since. */
const wordOf = ({ status, buildUrl }: BuildEvent) =>
  status === 'running' && buildUrl ? 'goes on at Expo' : WORD[status];
/**
 * The type promises a text for any key, but a profile not listed here gives `undefined`. `nameOf`
 * filters that out.
 */
const FOR: Readonly<Record<string, string>> = {
  [BUILD_PROFILE.store]: 'for the store',
  [BUILD_PROFILE.direct]: 'to install directly',
  [BUILD_PROFILE.testApp]: 'test app',
};

/**
 * A publish is named without looking at platform or profile. For builds, "ios" with the direct
 * profile gives "iOS, to install directly", and an unlisted profile on Android leaves just
 * "Android". Every platform other than "ios" is called Android.
 */
const nameOf = ({ kind, platform, profile = '' }: BuildEvent) =>
  kind === 'publish'
    ? 'Update of the test app'
    : [platform === 'ios' ? 'iOS' : 'Android', FOR[profile]].filter(Boolean).join(', ');

/** What was built of the app before, on any of the owner's computers. Without an answer there is nothing to show. */
export function BuildHistory({ appId }: { appId: string }) {
  // Only `data` is taken, so loading and failure look the same as an app that was never built. At
  // most five events are asked for.
  const { data } = useQuarnFetch(to('/apps/:appId/mobile/deploy-history', { appId }), {
    query: { limit: 5 },
  });
  if (!data?.events.length) return null;
  // The age of an entry counts from its end, or from its start as long as it has no end.
  return (
    <section aria-label="Earlier builds">
      <h3 className="font-medium">Earlier builds</h3>
      <ul className="mt-1">
        {data.events.map((event) => {
          // The built file is preferred to the page of the build. An event with neither gets no
          // button.
          const url = event.artifactUrl ?? event.buildUrl;
          return (
            <li key={event.jobId} className="flex min-h-7 items-center gap-2">
              <InlineStatus
                status={STATUS[event.status]}
                label={nameOf(event)}
                detail={[wordOf(event), agoLabel(event.finishedAt ?? event.startedAt)]
                  .filter(Boolean)
                  .join(' · ')}
              />
              {url ? (
                <Button size="xs" variant="link" onClick={() => openExternalUrl(url)}>
                  Open
                </Button>
              ) : null}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
