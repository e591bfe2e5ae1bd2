'use client';

import type { ReactNode } from 'react';
import { AGENT_ORDER, AGENTS } from '@/common/agents/agent-catalogue';
import { isManagedAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentDetection } from '@/common/agents/detection';
import { to } from '@/common/daemon/routes';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useDetectedAgents } from '@/src/components/agents/use-local-agents';
import { Button, ErrorNote, RefreshButton, Skeleton, StatusPill, type Tone } from '@/src/components/kit';
import { useQuarnAvailable, useQuarnFetch } from '@/src/quarn-client/use-quarn';

interface AgentState {
  label: string;
  tone: Tone;
  /** What gets it one step further. */
  next?: string;
}

function agentState(found: AgentDetection | undefined): AgentState {
  if (!found?.installed) return { label: 'Not installed', tone: 'neutral', next: 'Set up' };
  if (found.authed === false) return { label: 'Signed out', tone: 'warning', next: 'Sign in' };
  return { label: 'Ready', tone: 'success' };
}

/** The managed agent runs on the program of OpenCode, with models that the cloud offers. */
function managedState(
  found: AgentDetection | undefined,
  offer: { models: unknown[] | null } | null,
): AgentState {
  if (!found?.installed) {
    return { label: 'Needs OpenCode', tone: 'neutral', next: 'Set up' };
  }
  if (!offer) return { label: 'Can’t be read now', tone: 'neutral' };
  return offer.models?.length
    ? { label: 'Included', tone: 'success' }
    : { label: 'No models on offer', tone: 'neutral' };
}

/** Which coding agents the team can work with here, and the way to bring each further. */
export function AgentsOnThisComputer() {
  const available = useQuarnAvailable();
  const { data, error, loading, refreshing, reload } = useDetectedAgents();
  const { setUp, dialog } = useAgentSetup();
  const managed = useQuarnFetch(to('/local-agents/:agent/models', { agent: 'brimlet_code' }));
  if (!available) return null;
  const stateOf = (id: string) => {
    const found = data?.find((agent) => agent.id === id);
    return isManagedAgent(id) ? managedState(found, managed.data) : agentState(found);
  };
  return (
    <section aria-labelledby="agents-here">
      <div className="mb-2 flex items-center justify-between">
        <h2 id="agents-here" className="font-medium">
          Agents on this computer
        </h2>
        <Button size="xs" variant="ghost" className="ml-auto" onClick={() => setUp()}>
          Help me choose
        </Button>
        <RefreshButton
          size="xs"
          className="gap-1.5 px-1.5 font-normal"
          refreshing={refreshing}
          disabled={loading || refreshing}
          onClick={reload}
        >
          Look again
        </RefreshButton>
      </div>
      {error ? <ErrorNote reason={error.message} onRetry={reload} className="mb-2" /> : null}
      <ul className="divide-y rounded-lg border bg-raised empty:hidden">
        {(data || loading ? AGENT_ORDER : []).map((id) => (
          <AgentRow key={id} id={id}>
            {loading || (isManagedAgent(id) && managed.loading) ? (
              <Skeleton className="h-4 w-20" />
            ) : (
              <State name={AGENTS[id]!.name} state={stateOf(id)} onNext={() => setUp(toRoleAgent(id))} />
            )}
          </AgentRow>
        ))}
      </ul>
      {dialog}
    </section>
  );
}

function AgentRow({ id, children }: { id: string; children: ReactNode }) {
  const { name, requiredPlan } = AGENTS[id]!;
  return (
    <li className="flex h-12 items-center gap-3 px-3.5">
      <AgentMark agent={id} size={22} />
      <span className="font-medium">{name}</span>
      {requiredPlan ? <span className="truncate text-faint text-xs">{requiredPlan}</span> : null}
      <span className="ml-auto flex min-w-0 items-center gap-2">{children}</span>
    </li>
  );
}

function State({
  name,
  state: { label, tone, next },
  onNext,
}: {
  name: string;
  state: AgentState;
  onNext: () => void;
}) {
  return (
    <>
      <StatusPill label={label} tone={tone} />
      {next ? (
        <Button size="xs" variant="outline" aria-label={`${next}: ${name}`} onClick={onNext}>
          {next}
        </Button>
      ) : null}
    </>
  );
}
