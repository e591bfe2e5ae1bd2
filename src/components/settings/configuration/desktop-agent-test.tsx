'use client';

import Link from 'next/link';
import { useState } from 'react';
import { isAwaitingApproval } from '@/common/daemon/envelope';
import { recordOf } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { count, readAs, record } from '@/common/records/schema';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, StatusPill, useBusy } from '@/src/components/kit';
import { SettingsGroup, SettingsPage, SettingsRow } from '@/src/components/settings/settings-frame';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Uses a tool as an agent would, by the owner's rules. */
type UseTool = (name: string, params?: object) => Promise<unknown>;

/**
 * Serves both as the length of the trial move and as the distance from the left edge below which
 * the move goes right.
 */
const FAR_ENOUGH = 20;

async function findPointer(use: UseTool): Promise<{ x: number; y: number }> {
  // The tool's answer has no type of its own, so its shape is checked before anyone calculates
  // with x and y. An answer that doesn't fit fails the check with a message instead of sending the
  // pointer to NaN.
  const place = readAs(record({ x: count(), y: count() }), await use('getCursorInfo'));
  if (!place) throw new Error('The pointer wasn’t found.');
  return place;
}

/** Systems that don't allow it say nothing: the pointer just stays where it is. */
async function moveMouse(use: UseTool): Promise<void> {
  // The starting place is kept for the way back and for the comparison at the end.
  const { x, y } = await findPointer(use);
  // The move goes left unless that could pass the left edge. From x = 300 it goes to 280, from x =
  // 5 to 25. The height stays the same, so x alone tells whether anything happened.
  await use('mouseMove', { x: x < FAR_ENOUGH ? x + FAR_ENOUGH : x - FAR_ENOUGH, y });
  const moved = await findPointer(use);
  // The pointer goes back before the result is judged, so it is also returned when the check is
  // about to fail.
  await use('mouseMove', { x, y });
  // Any change of x is enough. The pointer needn't have landed exactly on the spot that was asked
  // for.
  if (moved.x === x) throw new Error('The pointer stayed where it was. Check the permissions of the system.');
}

async function findWindows(use: UseTool): Promise<void> {
  // An answer without a list counts as a failure just like an empty list, since the window showing
  // this page should be in it.
  const { windows } = recordOf(await use('listWindows'));
  if (!Array.isArray(windows) || windows.length === 0)
    throw new Error('No window was found, not even this one.');
}

/**
 * The place in this list ties a check to its outcome, as outcomes are stored without a name. A
 * check passes when its promise resolves, whatever the value, and fails when it rejects.
 */
const CHECKS: [label: string, hint: string, check: (use: UseTool) => Promise<unknown>][] = [
  ['Screen', 'Takes a picture of it, which isn’t kept', (use) => use('takeScreenshot')],
  ['Windows', 'Lists the open ones', findWindows],
  ['Mouse', 'Moves the pointer a little, and back', moveMouse],
];

interface Outcome {
  /** Nothing where it worked. */
  problem?: string;
}

/** Tries what agents need to work on the desktop, on this computer and now. */
export function DesktopAgentTest() {
  const call = useQuarnAction();
  const [outcomes, setOutcomes] = useState<readonly Outcome[]>([]);

  // Turns a reply that isn't ok into a thrown error, so the checks above can be written as plain
  // steps and stop at the first one that fails.
  const use: UseTool = async (name, params = {}) => {
    const reply = await call({ path: to('/tool/:name', { name }), method: 'POST', body: params });
    if (!reply.ok) {
      // This is false unless the reply waits for approval, and then the message of the reply
      // itself is used below.
      const refused = isAwaitingApproval(reply) && 'It wasn’t approved, so it wasn’t tried.';
      throw new Error(refused || reply.error.message);
    }
    return reply.data;
  };
  const [testing, run] = useBusy(async () => {
    // Takes the results of the last run off the rows before the first check starts.
    setOutcomes([]);
    // The checks run one after another, so outcomes arrive in the order of CHECKS and their index
    // fits the row.
    for (const [, , check] of CHECKS) {
      // Success and failure both become a plain value here. A rejected check therefore doesn't end
      // the loop, and the ones after it are still tried.
      const outcome = await check(use).then(
        () => ({}),
        (error) => ({ problem: messageOf(error) }),
      );
      // The list is extended from its current state. The outcomes seen by this function date from
      // the render in which the test was started.
      setOutcomes((known) => [...known, outcome]);
    }
  });

  const failed = outcomes.filter(({ problem }) => problem).length;
  // With no failure this text also exists before the first run, so the status line below shows it
  // once there are outcomes and the test has ended.
  const result = failed
    ? `${failed} of ${CHECKS.length} don’t work on this computer yet.`
    : 'Desktop automation tools ready for testing!';
  return (
    <SettingsPage
      title="Desktop Agent Test"
      description="Test the desktop automation capabilities and tools."
    >
      <SettingsGroup>
        {CHECKS.map(([label, hint], index) => {
          // Undefined until the check of this row is done. Until then the row keeps its hint and
          // has no pill; afterwards a problem takes the place of the hint.
          const outcome = outcomes[index];
          return (
            <SettingsRow key={label} label={label} hint={outcome?.problem ?? hint}>
              {outcome ? (
                <StatusPill
                  label={outcome.problem ? 'Failed' : 'Works'}
                  tone={outcome.problem ? 'danger' : 'success'}
                />
              ) : null}
            </SettingsRow>
          );
        })}
      </SettingsGroup>
      <div className="flex items-center gap-3">
        <Button disabled={testing} onClick={run}>
          {testing ? 'Testing...' : 'Run Test'}
        </Button>
        <p role="status" className="text-muted-foreground">
          {testing ? 'Testing desktop automation tools...' : outcomes.length > 0 ? result : null}
        </p>
        {failed > 0 && !testing ? (
          <Link href="/configurations/desktop" className="bm-focus rounded-sm text-link hover:underline">
            See what is allowed
          </Link>
        ) : null}
      </div>
    </SettingsPage>
  );
}
