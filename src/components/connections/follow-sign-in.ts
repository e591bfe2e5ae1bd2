import { isConnectedStatus } from '@/common/connections/toolkits.pure';
import {
  deleteComposioConnectedAccount,
  finishReauthorization,
  getConnectedAccount,
} from '@/src/actions/composio';
import { isWaiting } from './connections.pure';

const EVERY_MS = 2_000;
/** So long one may look for a password. */
const PATIENCE_MS = 300_000;

/**
 * Waits until the owner has answered on the other company's page. The accounts that the new one replaces go only then, and
 * what came of a refusal goes with it. It ends its work also when the page that began it is closed.
 */
export async function followSignIn(
  connectionId: string,
  { replaces = [], patience = PATIENCE_MS }: { replaces?: string[]; patience?: number } = {},
): Promise<'connected' | 'refused' | 'unanswered'> {
  for (const until = Date.now() + patience; Date.now() < until; ) {
    // A look that fails tells nothing; the next one may.
    const account = await getConnectedAccount(connectionId).catch(({ status }) =>
      status === 404 ? 'removed' : null,
    );
    if (account === 'removed') return 'unanswered';
    if (account && isConnectedStatus(account.status)) {
      await finishReauthorization({ connectionId, replaces }).catch(() => {});
      return 'connected';
    }
    if (account && !isWaiting(account.status)) {
      await deleteComposioConnectedAccount({ connectionId }).catch(() => {});
      return 'refused';
    }
    await new Promise((done) => setTimeout(done, EVERY_MS));
  }
  return 'unanswered';
}
