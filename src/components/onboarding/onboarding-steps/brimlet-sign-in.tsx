/*
 * Signs this computer in to the account and, as soon as it is, has the chosen agent registered.
 * The button calls `connectComputer` and then refreshes the shared status; the status, not the
 * outcome of the call, switches the view and triggers `register`. So a sign-in made elsewhere
 * leads down the same path once the status is read again. The step is ready when the computer is
 * signed in, whatever became of the registration.
 */
import { useEffect } from 'react';
import { connectComputer } from '@/src/auth/connect-computer';
import { Button, ErrorNote, Spinner, useTry } from '@/src/components/kit';
import { useBrimletSignIn } from '@/src/components/onboarding/onboarding-prefs';
import { StepFrame } from '@/src/components/onboarding/step-frame';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** The user is signed in, or they wouldn't be here; their computer may not be yet. */
export function BrimletSignInStep({
  register,
  problem,
  onBack,
  onNext,
}: {
  /** Tells the account of the agent, unless it knows already. */
  register: () => Promise<void>;
  /**
   * Why registering failed, or null. `register` gives no result of its own, so the reason comes in
   * from the page, which holds the registration's state.
   */
  problem: string | null;
  onBack: () => void;
  onNext: () => void;
}) {
  // User and project come from the app's own stores: they say whom to sign the computer in as,
  // while `useBrimletSignIn` says how the computer stands now.
  const userId = useBrimletUserStore(({ id }) => id);
  const projectId = useProjectStore(({ id }) => id);
  const { loading, isSignedIn, projectName, refresh } = useBrimletSignIn();
  // Runs at once if the computer was signed in before the step opened, and again if `register`
  // changes. It can therefore run more than once, and the retry button calls it too, so `register`
  // has to bear repeated calls.
  useEffect(() => {
    if (isSignedIn) void register();
  }, [isSignedIn, register]);
  const [busy, signIn, error] = useTry('Sign-in of this computer', async () => {
    const outcome = await connectComputer(userId, projectId);
    // Asked for after a failure too, so the view follows the computer's real state and doesn't
    // wait for the next interval.
    refresh();
    // The returned text is what the user sees as the error, and null means success. An empty error
    // falls back to the general sentence.
    return outcome.success ? null : outcome.error || 'This computer couldn’t be signed in. Try again.';
  });
  return (
    <StepFrame
      title="Sign in to Brimlet"
      text="Brimlet issues a device token (a Brimlet token — never your agent's credentials) so the CLI can reach your projects. We use the existing Brimlet sign-in."
      next="Finish"
      ready={isSignedIn}
      onBack={onBack}
      onNext={onNext}
    >
      <div role="status" className="rounded-lg border bg-raised p-4">
        {loading ? (
          <Spinner label="Checking sign-in…" />
        ) : isSignedIn ? (
          <>
            <p className="font-medium text-success">✓ Signed in to Brimlet.</p>
            {projectName ? <p className="mt-1 text-muted-foreground">Project: {projectName}</p> : null}
            {problem ? <ErrorNote reason={problem} onRetry={() => void register()} className="mt-3" /> : null}
          </>
        ) : (
          <>
            <p>This computer isn’t signed in yet. Sign it in with the account that you use here.</p>
            {error ? <ErrorNote reason={error} className="mt-3" /> : null}
            <div className="mt-3 flex gap-2">
              <Button size="sm" onClick={signIn} loading={busy}>
                Sign this computer in
              </Button>
              <Button size="sm" variant="outline" onClick={refresh}>
                Refresh status
              </Button>
            </div>
          </>
        )}
      </div>
    </StepFrame>
  );
}
