import type { Session } from '@supabase/supabase-js';
import { toast } from 'sonner';
import { textOf } from '@/common/daemon/json.pure';
import { identifyUser, trackUserSignedIn } from '@/src/analytics/analytics';
import { adoptSession } from '@/src/auth/browser-session';
import { type BootstrapReason, useBootstrapStore } from '@/src/stores/bootstrap';

/**
 * What every way of signing in ends with: the session is this window's, and the account is loaded. The page
 * around the forms sees that and leads on to the workspace.
 */
export async function enterApp(
  tokens: { accessToken: string; refreshToken: string },
  reason: BootstrapReason,
): Promise<Session> {
  const session = await adoptSession(tokens);
  const status = await useBootstrapStore.getState().bootstrap({ reason, session, force: true });
  if (status !== 'ready') {
    throw new Error(useBootstrapStore.getState().error || 'Unable to initialize the desktop app');
  }
  const { user } = session;
  const provider = reason === 'google-login-success' ? 'google' : 'email';
  identifyUser(user.id, {
    email: user.email,
    name: textOf(user.user_metadata.full_name) ?? textOf(user.user_metadata.name),
    auth_provider: provider,
    created_at: user.created_at,
  });
  trackUserSignedIn({ provider });
  // What the forms said on the way here is settled.
  toast.dismiss();
  return session;
}
