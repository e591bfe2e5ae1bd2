'use client';

import { ShieldCheck } from 'lucide-react';
import { create } from 'zustand';
import { type VerifyView, verifyViewOf } from '@/common/apps/verify-result';
import { to } from '@/common/daemon/routes';
import { VerifyResultView } from '@/src/components/conversation/steps/verify-result-view';
import { Button, ErrorNote, PanelCaption } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * The state of one app's checks, kept in the store under the app's id.
 */
interface Checking {
  running: boolean;
  /**
   * The last result that came back. It survives a new run and a failed one, and is hidden while
   * running is true.
   */
  found: VerifyView | null;
  error: string | null;
}

/**
 * One constant object, because a selector that made a new one each time would look like a change
 * to the store on every read.
 */
const NOT_CHECKED: Checking = { running: false, found: null, error: null };
/** They take minutes, and their owner looks at something else meanwhile. */
const useCheckings = create<Record<string, Checking>>(() => ({}));

/** The checks that an app's kind promises to pass, run when its owner wants to know. */
export function AppChecksPanel({ appId, name }: { appId: string; name: string }) {
  const call = useQuarnAction();
  const { running, found, error } = useCheckings((all) => all[appId] ?? NOT_CHECKED);
  // Zustand merges the returned object into the top level, so other apps keep their entries.
  // Inside an entry the merge is done by hand, so fields that aren't named stay.
  const note = (checking: Partial<Checking>) =>
    useCheckings.setState((all) => ({ [appId]: { ...(all[appId] ?? NOT_CHECKED), ...checking } }));
  // Writes to the entry of the app it was started for, so a reply that comes after the panel has
  // closed is still there when it opens again.
  const verify = async () => {
    // Clears the old error before the call, so the success branch below doesn't have to.
    note({ running: true, error: null });
    const reply = await call({ path: to('/apps/:appId/verify', { appId }), method: 'POST', body: {} });
    if (reply.ok) note({ running: false, found: verifyViewOf(reply.data) });
    else note({ running: false, error: reply.error.message || 'The checks couldn’t be run. Try again.' });
  };
  return (
    <div className="max-w-2xl space-y-3">
      <div className="flex items-center gap-3">
        <Button
          size="sm"
          onClick={() => void verify()}
          loading={running}
          icon={<ShieldCheck aria-hidden="true" />}
        >
          Verify
        </Button>
        <PanelCaption>
          {running ? 'This can take a few minutes.' : `Checks whether ${name} still does what it should.`}
        </PanelCaption>
      </div>
      {error ? <ErrorNote reason={error} /> : null}
      {found && !running ? (
        <div role="status">
          <VerifyResultView view={found} />
        </div>
      ) : null}
    </div>
  );
}
