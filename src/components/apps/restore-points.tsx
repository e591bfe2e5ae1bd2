'use client';

import { RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { listedLabel } from '@/common/apps/restore-point';
import { ageLabel } from '@/common/text/relative-time.pure';
import { Ago } from '@/src/components/common/ago';
import { refreshLocalMedia } from '@/src/components/common/local-media';
import { Button, useBusyWith } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * The other files are only counted, so a toast stays short however many there are.
 */
const MOST_NAMED = 4;
/** At first, and once earlier ones are asked for. */
const LISTED = 10;
/**
 * The second and last step: the hook doesn't ask for more than this, and “Show earlier ones” is
 * gone once it has been asked for.
 */
const ALL_LISTED = 50;

/**
 * With six files, `more` is 2: four are named, followed by “and 2 more”. With four or fewer it is
 * zero or negative, and the tail is left out. The list mustn't be empty, or the sentence would end
 * without a name; `goTo` checks that first.
 */
function takenAlong(files: readonly string[]): string {
  const more = files.length - MOST_NAMED;
  const names = files.slice(0, MOST_NAMED).join(', ');
  return `This also took back changes that weren’t your agent’s: ${names}${more > 0 ? ` and ${more} more` : ''}.`;
}

const WORKED_ON = 'An agent is still at work on it and goes on from here, unless you stop it.';

const leftAlone = (submodules: readonly string[]) => `Submodules stay as they are: ${submodules.join(', ')}.`;

/** How an app's folder was before each change that was asked for, and the way back there. */
export function useRestorePoints(cwd: string | null, onRestored: () => void) {
  const call = useQuarnAction();
  const [limit, setLimit] = useState(LISTED);
  // Without a folder, null goes in place of the path, so that a component can call this hook
  // unconditionally and still have nothing to list. The limit is part of the query: raising it is
  // what asks for the longer list.
  const { data, reload } = useQuarnFetch(cwd && '/undo', { query: { cwd, limit } });
  const [returning, during] = useBusyWith();

  // Resolves to whether the request succeeded, not to whether files changed: an app that was like
  // that already gives true as well.
  const goTo = async (ref: string): Promise<boolean> => {
    const body = { cwd: cwd ?? undefined, ref };
    const reply = await during(ref, call({ path: '/undo', method: 'POST', body }));
    // These three come before the reply is checked, so the list, the caller and the media are
    // brought up to date after a refused attempt, too.
    reload();
    onRestored();
    if (cwd) refreshLocalMedia(cwd);
    if (!reply.ok) {
      toast.error(reply.error.message || 'The files couldn’t be put back. Try again.');
      return false;
    }
    // What the reply leaves out counts as nothing: without `filesChanged` the user is told that
    // the app is like that already.
    const { savedAs, filesChanged = 0, byHand = [], submodules = [], isWorkedOn } = reply.data;
    const notes = [
      isWorkedOn && WORKED_ON,
      byHand.length > 0 && takenAlong(byHand),
      submodules.length > 0 && leftAlone(submodules),
    ];
    // Notes that don't apply are false and drop out. With none left the empty text becomes
    // undefined, which also picks the shorter duration below.
    const description = notes.filter(Boolean).join(' ') || undefined;
    if (filesChanged === 0) toast.info('The app is like that already.', { description });
    else {
      // “Take it back” goes to `savedAs` by way of `goTo` itself, so it ends in a toast of its
      // own, from which one can turn round again.
      toast.success('The app is as it was before.', {
        description,
        // It can take seconds until the preview shows what came of it, and reading which files they are takes a while, too.
        duration: description ? 15_000 : 8_000,
        action: { label: 'Take it back', onClick: () => void goTo(savedAs) },
      });
    }
    return true;
  };
  // Ten points for a limit of ten may mean that there are more, so earlier ones are offered; seven
  // mean that there are none.
  return {
    points: data?.points ?? [],
    /** Absent once all are listed. */
    showEarlier: data?.points.length === LISTED && limit === LISTED ? () => setLimit(ALL_LISTED) : undefined,
    last: data?.last,
    returning,
    goTo,
  };
}

/**
 * While one point is being returned to, the buttons of all rows are disabled, so that two ways
 * back can't be started from this list at once. Only the row whose `ref` is under way shows that
 * it is loading.
 */
export function RestorePoints({ cwd, onRestored }: { cwd: string; onRestored: () => void }) {
  const { points, returning, goTo, showEarlier } = useRestorePoints(cwd, onRestored);
  if (points.length === 0) return null;
  return (
    <section className="mt-6">
      <h3 className="font-medium">
        On this computer
        <span className="font-normal text-faint"> — as it was before each change</span>
      </h3>
      <ol className="mt-2 divide-y">
        {points.map(({ ref, at, label }) => (
          <li key={ref} className="flex min-h-11 items-center gap-3 py-1.5">
            <p className="min-w-0 flex-1 truncate" title={listedLabel(label)}>
              Before {listedLabel(label)}
              <span className="text-faint">
                {' '}
                · <Ago at={at} as={ageLabel} />
              </span>
            </p>
            <Button
              size="xs"
              variant="outline"
              disabled={returning !== null}
              onClick={() => void goTo(ref)}
              loading={returning === ref}
              icon={<RotateCcw aria-hidden="true" />}
            >
              Go back
            </Button>
          </li>
        ))}
      </ol>
      {showEarlier ? (
        <Button size="xs" variant="ghost" onClick={showEarlier}>
          Show earlier ones
        </Button>
      ) : null}
    </section>
  );
}
