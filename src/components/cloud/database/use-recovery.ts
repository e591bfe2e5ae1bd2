'use client';

import { to } from '@/common/daemon/routes';
import { DatabaseRepair } from '@/common/records/database';
import { maybe } from '@/common/records/schema';
import { refusalNotice, useNotice } from '@/src/components/apps/notice-line';
import { useBusyWith } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** The ways to mend the connection between a project's apps and their database. */
export const RECOVERY = {
  repair: {
    label: 'Repair connection',
    path: '/projects/:projectId/db/repair-connection',
    // Told whether the server has already begun to redeploy; if not, the owner has to publish for
    // the app to get the restored value.
    done: (redeployed: boolean) =>
      `DATABASE_URL restored. ${redeployed ? 'A fresh deployment is starting.' : 'Publish again to apply it.'}`,
  },
  credential: {
    label: 'Refresh credential',
    path: '/projects/:projectId/db/refresh-credential',
    done: () => 'Scoped database credential refreshed.',
  },
  password: {
    label: 'Reset password…',
    path: '/projects/:projectId/db/reset-password',
    done: (redeployed: boolean) =>
      redeployed
        ? 'Password reset, credentials synchronized, and redeployment started.'
        : 'Password reset and credentials synchronized.',
  },
} as const;

export type RecoveryKey = keyof typeof RECOVERY;

export function useRecovery(projectId: string, onDone: () => void) {
  const call = useQuarnAction();
  const [running, during] = useBusyWith<RecoveryKey>();
  const [notice, setNotice] = useNotice('Database');
  // Runs one action from start to end. The old notice goes first, so that it can't be taken for
  // the outcome of this run, and `onDone` is called on success alone.
  const recover = async (key: RecoveryKey) => {
    const { path, done } = RECOVERY[key];
    setNotice(null);
    const request = call({ path: to(path, { projectId }), method: 'POST', reads: maybe(DatabaseRepair) });
    const reply = await during(key, request);
    if (reply.ok) {
      // A reply without data counts as not redeployed: `repair` then asks the owner to publish
      // again, and `password` leaves the redeployment out of its message.
      setNotice({ tone: 'success', text: done(reply.data?.redeployed ?? false) });
      onDone();
    } else {
      // Nothing here sends the request again once it is approved, so the text tells the owner to
      // run the action a second time.
      const awaiting = 'Approval requested — approve it in the conversation, then run the action again.';
      setNotice(refusalNotice(reply, awaiting, 'Database recovery failed.'));
    }
  };
  return { running, notice, recover };
}
