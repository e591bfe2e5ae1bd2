/*
 * Ends the onboarding: it tells the user that the agent can work, shows that agent's plan usage
 * and offers the ways into the app. The chosen work type decides whether the starter-app card
 * appears and where the main button leads. The frame gets neither `onBack` nor `onNext`, so it
 * draws no buttons of its own and the links here are the ways on.
 */
import { PartyPopper } from 'lucide-react';
import Link from 'next/link';
import { PlanUsagePanel } from '@/src/components/agents/usage-meters';
import { useAgentUsage } from '@/src/components/agents/use-agent-usage';
import { Button, Mono } from '@/src/components/kit';
import type { WorkType } from '@/src/components/onboarding/onboarding-prefs';
import { StepFrame } from '@/src/components/onboarding/step-frame';

/**
 * `agent` picks the entry in `usage` and is also what `authorize` is called with, so it has to be
 * the id that `useAgentUsage` goes by.
 */
export function ConnectedStep({ agent, workType }: { agent: string; workType: WorkType }) {
  // `busy` is compared with this step's agent below, so that an authorization running for another
  // one doesn't mark this panel as busy.
  const { usage, loading, busy, authorize, refresh } = useAgentUsage();
  // For 'app-builder' the intro ends in a colon that leads to the card, and the main button opens
  // /quarn/studio. Any other work type gets a full stop, no card and /home.
  const builds = workType === 'app-builder';
  return (
    <StepFrame
      icon={<PartyPopper aria-hidden="true" className="size-6 text-link" />}
      title="You're connected"
      text={
        <>
          Your agent can now run <Mono>brimlet</Mono> commands and ship to real infrastructure. Just describe
          what you want to build — no terminal required{builds ? ':' : '.'}
        </>
      }
    >
      <div className="space-y-5">
        {builds ? (
          <div className="rounded-lg bg-primary-soft p-4">
            <h2 className="font-medium text-base">Build & deploy a starter app</h2>
            <p className="mt-1 text-muted-foreground">
              Open the Brimlet Code dashboard, tell your agent what to build in plain language, and watch it
              go live in the workspace — chat on one side, live preview on the other.
            </p>
          </div>
        ) : null}
        <PlanUsagePanel
          usage={usage[agent]}
          loading={loading}
          busy={busy === agent}
          onAuthorize={() => void authorize(agent)}
          onRefresh={refresh}
        />
        <div className="flex flex-wrap gap-2">
          <Button asChild>
            {builds ? (
              <Link href="/quarn/studio">Go to Brimlet Code</Link>
            ) : (
              <Link href="/home">Start working</Link>
            )}
          </Button>
          <Button asChild variant="outline">
            <Link href="/collab">Advanced: Open Terminal</Link>
          </Button>
          <Button asChild variant="ghost">
            <Link href="/quarn/agents">Your agents</Link>
          </Button>
        </div>
      </div>
    </StepFrame>
  );
}
