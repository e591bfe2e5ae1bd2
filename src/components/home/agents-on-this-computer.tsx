'use client';

import { Plus } from 'lucide-react';
import { AGENT_ORDER, AGENTS } from '@/common/agents/agent-catalogue';
import { isManagedAgent, type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentDetection } from '@/common/agents/detection';
import { to } from '@/common/daemon/routes';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useDetectedAgents } from '@/src/components/agents/use-local-agents';
import { Button, ErrorNote, RefreshButton, Skeleton, StatusPill, type Tone } from '@/src/components/kit';
import { useQuarnAvailable, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * One row's status. The tone is more than a colour: 'success' on any row means there is an agent
 * to work with, and from then on 'neutral' rows are left out. Without next the row gets no button.
 */
interface AgentState {
  label: string;
  /** Neutral where it can do nothing for anybody yet. */
  tone: Tone;
  /** What gets it one step further. */
  next?: string;
}

/**
 * The order of the tests matters. An agent that the detection doesn't list counts as not
 * installed, and sign-in is only looked at once the program is there. Only an explicit false means
 * signed out: any other value of authed, such as an absent one, falls through to Ready.
 */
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
  // The program comes before the offer: without it the models would be of no use, whatever the
  // cloud answers.
  if (!found?.installed) {
    return { label: 'Needs OpenCode', tone: 'neutral', next: 'Set up' };
  }
  // No offer at all means that the request brought no data. That is told apart from an offer whose
  // models are null or an empty list, which ends below as having no models. The caller asks only
  // once loading is over, so a null here isn't a request still under way.
  if (!offer) return { label: 'Can’t be read now', tone: 'neutral' };
  return offer.models?.length
    ? { label: 'Included', tone: 'success' }
    : { label: 'No models on offer', tone: 'neutral' };
}

/** Which coding agents the team can work with here, and the way to bring each further. */
export function AgentsOnThisComputer({ onSetUp }: { onSetUp: (agent?: RoleAgent) => void }) {
  // The three hooks stand before the early return, because React needs them called in the same
  // order on every render.
  const available = useQuarnAvailable();
  const { data, error, loading, refreshing, reload } = useDetectedAgents();
  const managed = useQuarnFetch(to('/local-agents/:agent/models', { agent: 'brimlet_code' }));
  if (!available) return null;
  // Rows follow AGENT_ORDER, not the order of the detection, and an agent missing from the data
  // still gets its row. Before there is data the list is empty, so canWork is false and the border
  // of the list is hidden with it.
  const agents = (data ? AGENT_ORDER : []).map((id) => {
    const found = data?.find((agent) => agent.id === id);
    if (!isManagedAgent(id)) return { id, state: agentState(found) };
    // The models come by a request of their own, which may end after the detection. Until then the
    // state is null, and the row shows a skeleton in place of a pill.
    return { id, state: managed.loading ? null : managedState(found, managed.data) };
  });
  // Whoever has an agent to work with needn't read what else there could be.
  const canWork = agents.some(({ state }) => state?.tone === 'success');
  // With one agent Ready, one Signed out and one Not installed, the first two are shown and "Set
  // up another" stands for the rest. A state still being read is left out as well. Were none
  // Ready, all three would be listed, each with its next step.
  const shown = canWork ? agents.filter(({ state }) => state && state.tone !== 'neutral') : agents;
  return (
    <section aria-labelledby="agents-here">
      <div className="mb-2 flex items-center justify-between">
        <h2 id="agents-here" className="font-medium">
          Agents on this computer
        </h2>
        {canWork || loading ? null : (
          <Button size="xs" variant="ghost" className="ml-auto" onClick={() => onSetUp()}>
            Help me choose
          </Button>
        )}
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
      {loading ? <Skeleton className="h-24 rounded-lg" /> : null}
      <ul className="divide-y rounded-lg border bg-raised empty:hidden">
        {shown.map(({ id, state }) => (
          <li key={id} className="flex h-12 items-center gap-3 px-3.5">
            <AgentMark agent={id} size={22} />
            <AgentName id={id} withPlan={!canWork} />
            <span className="ml-auto flex min-w-0 items-center gap-2">
              {state ? (
                <State name={AGENTS[id]!.name} state={state} onNext={() => onSetUp(toRoleAgent(id))} />
              ) : (
                <Skeleton className="h-4 w-20" />
              )}
            </span>
          </li>
        ))}
        {canWork ? (
          <li>
            <button
              type="button"
              onClick={() => onSetUp()}
              className="bm-focus -outline-offset-2 flex h-11 w-full items-center gap-3 rounded-b-lg px-3.5 text-left text-muted-foreground hover:bg-accent hover:text-foreground"
            >
              <Plus aria-hidden="true" className="mx-[3px] size-4" />
              Set up another
            </button>
          </li>
        ) : null}
      </ul>
    </section>
  );
}

/** An agent, and the subscription that it wants where none works yet. */
function AgentName({ id, withPlan }: { id: string; withPlan: boolean }) {
  // The assertion rests on the ids coming from AGENT_ORDER: one without an entry in AGENTS would
  // throw here.
  const { name, requiredPlan } = AGENTS[id]!;
  return (
    <>
      <span className="font-medium">{name}</span>
      {withPlan && requiredPlan ? (
        <span className="truncate text-faint text-xs">Needs {requiredPlan}</span>
      ) : null}
    </>
  );
}

/**
 * The text of next is both the button's label and the start of its accessible name. "Sign in: "
 * followed by the agent's name tells apart buttons that otherwise read the same in several rows.
 */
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
