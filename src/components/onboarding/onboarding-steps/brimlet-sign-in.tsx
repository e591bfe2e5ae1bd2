import { useRouter } from 'next/navigation';
import { Button, Spinner } from '@/src/components/kit';
import { useBrimletSignIn } from '@/src/components/onboarding/onboarding-prefs';
import { StepFrame } from '@/src/components/onboarding/step-frame';

export function BrimletSignInStep({ onBack, onNext }: { onBack: () => void; onNext: () => void }) {
  const router = useRouter();
  const { loading, isSignedIn, projectName, refresh } = useBrimletSignIn();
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
          </>
        ) : (
          <>
            <p>
              You're not signed in yet. Open the Brimlet dashboard to sign in, then come back — this will
              update automatically.
            </p>
            <div className="mt-3 flex gap-2">
              <Button size="sm" onClick={() => router.push('/dashboard')}>
                Open Brimlet sign-in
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
