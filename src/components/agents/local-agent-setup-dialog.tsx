'use client';

import { Check, ChevronRight, Gift } from 'lucide-react';
import { useState } from 'react';
import { AGENTS, roleAgentName } from '@/common/agents/agent-catalogue';
import { isManagedAgent, ROLE_AGENTS, type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import type { LocalAgent } from '@/common/agents/detection';
import { to } from '@/common/daemon/routes';
import { Badge, InlineStatus, Modal, Spinner, useBusyWith } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AgentMark } from './agent-mark';
import type { ModelChoice } from './own-team.pure';
import { AgentConnectedSummary, AgentSetupSteps, type SetupWork } from './setup-steps';
import { isInTerminal } from './setup-terminal';
import { useLocalAgents } from './use-local-agents';

/** Connects an agent tool without leaving the page: installs it, signs in to it, and makes it the default agent. */
export function LocalAgentSetupDialog({
  agent,
  asDefault,
  onConnected,
  onClose,
}: {
  /** Absent: the user chooses one first. */
  agent?: RoleAgent;
  /** New work runs on it from then on. */
  asDefault: boolean;
  /**
   * Called as soon as the agent is connected, while the dialog still shows its summary. Closing is
   * reported separately through onClose.
   */
  onConnected?: (agent: RoleAgent, choice: ModelChoice) => void;
  onClose: () => void;
}) {
  const { resolved, get } = useLocalAgents();
  // Takes the prop as its starting value only; a later change of `agent` doesn't switch an open
  // dialog.
  const [chosen, setChosen] = useState(agent);
  const [free, setFree] = useState(false);
  // Held here and handed to the steps, so that work going on in them also marks the dialog as
  // busy. The first entry is null while nothing runs.
  const working = useBusyWith<SetupWork>();
  // Null until the steps report success; from then on the summary takes their place.
  const [connected, setConnected] = useState<{ isDefault: boolean; choice: ModelChoice } | null>(null);
  // Sets both values each time. Whoever picked the free model, went back and chose an agent from
  // the list starts without the free option again.
  const choose = (id: RoleAgent, withFreeModel = false) => {
    setFree(withFreeModel);
    setChosen(id);
  };
  // Shows the list first, then the steps, then the summary. The steps wait for detection, since an
  // agent not yet looked up would seem not installed. `key` starts them afresh for each agent, and
  // the way back exists only if the user came through the list. A request to close is ignored
  // while isInTerminal answers true.
  return (
    <Modal
      title={chosen ? `Connect ${roleAgentName(chosen)}` : 'Connect an agent'}
      description={chosen ? undefined : 'It works on this computer, with your own subscription.'}
      className="max-w-[42rem]"
      busy={working[0] !== null}
      onClose={() => isInTerminal() || onClose()}
    >
      {!chosen ? (
        <AgentList resolved={resolved} get={get} onChoose={choose} />
      ) : connected ? (
        <AgentConnectedSummary agent={chosen} {...connected} onClose={onClose} />
      ) : resolved ? (
        <AgentSetupSteps
          key={chosen}
          agent={chosen}
          asDefault={asDefault}
          free={free}
          working={working}
          found={get(chosen)}
          onBack={agent ? undefined : () => setChosen(undefined)}
          onConnected={(result) => {
            // Switches this dialog to the summary and hands the choice on to the caller, who
            // doesn't have to close anything.
            setConnected(result);
            onConnected?.(chosen, result.choice);
          }}
        />
      ) : (
        <Spinner label="Looking at this computer…" />
      )}
    </Modal>
  );
}

/**
 * Recommends the first signed-in agent that isn't managed, else the first installed one, else the
 * first of the list. If the first agent is installed but signed out and the third is signed in,
 * the third gets the badge.
 */
function AgentList({
  resolved,
  get,
  onChoose,
}: {
  resolved: boolean;
  get: (agent: string) => LocalAgent | undefined;
  onChoose: (agent: RoleAgent, free?: boolean) => void;
}) {
  // The one that needs the least to begin.
  const recommended =
    ROLE_AGENTS.find((id) => get(id)?.authed === true && !isManagedAgent(id)) ??
    ROLE_AGENTS.find((id) => get(id)?.installed) ??
    ROLE_AGENTS[0];
  // The badge waits for detection, because before it the last fallback would mark the first agent
  // and might then jump to another. The button below goes straight to OpenCode with the free
  // option set.
  return (
    <>
      <ul className="divide-y rounded-lg border bg-surface">
        {ROLE_AGENTS.map((id) => (
          <li key={id}>
            <AgentSetupRow
              agent={id}
              found={get(id)}
              resolved={resolved}
              recommended={resolved && id === recommended}
              onSelect={() => onChoose(id)}
            />
          </li>
        ))}
      </ul>
      <button
        type="button"
        onClick={() => onChoose('opencode', true)}
        className="bm-focus mt-3 flex w-full items-center gap-3 rounded-lg border bg-surface px-4 py-3 text-left hover:bg-accent"
      >
        <Gift aria-hidden="true" className="size-5 shrink-0 text-success" />
        <span>
          <span className="block font-medium">No subscription? Start with a free model</span>
          <span className="block text-muted-foreground text-xs">OpenCode has some that cost nothing.</span>
        </span>
        <ChevronRight aria-hidden="true" className="ml-auto size-4 text-faint" />
      </button>
    </>
  );
}

/** The managed agent works on models that the cloud offers. */
const NOTHING_TO_RUN = { status: 'waiting', label: 'No models on offer' } as const;

/**
 * Null stands for "not installed", which the row words itself. The rest depends on whether the
 * program is there, whether the sign-in is confirmed and whether the status is 'connected': a
 * signed-in program without that status is "Ready — one click".
 */
function agentStatus(found: LocalAgent | undefined): { status: 'success' | 'waiting'; label: string } | null {
  const known = found?.status === 'connected';
  // The managed agent needs no sign-in, but the program of another.
  if (found?.installed && found.authed === true)
    return { status: 'success', label: known ? 'Connected' : 'Ready — one click' };
  // Reached with the status 'connected' when the program isn't found or its sign-in isn't
  // confirmed. Checked before the last line, which would otherwise call such an agent merely
  // installed or not installed.
  if (known) return { status: 'waiting', label: 'Sign-in not confirmed' };
  return found?.installed ? { status: 'waiting', label: 'Installed, needs sign-in' } : null;
}

function AgentSetupRow({
  agent,
  found,
  resolved,
  recommended,
  onSelect,
}: {
  agent: RoleAgent;
  found: LocalAgent | undefined;
  resolved: boolean;
  recommended: boolean;
  onSelect: () => void;
}) {
  // Relies on an entry in AGENTS for each role agent's detector id; without one, taking it apart
  // here would throw.
  const { name, requiredPlan } = AGENTS[toDetectorId(agent)]!;
  // Hooks must run in the same order on each render, so the call stays for other agents too and
  // gets false in place of a path.
  const offer = useQuarnFetch(isManagedAgent(agent) && to('/local-agents/:agent/models', { agent }));
  // Needs an answer to count as empty: while the request runs or after it failed, the row keeps
  // its usual status. An answer without a list counts as empty as well.
  const isEmpty = offer.data && !offer.data.models?.length;
  // Having no models matters only once the program is installed; until then the usual status says
  // what comes first.
  const state = isEmpty && found?.installed ? NOTHING_TO_RUN : agentStatus(found);
  // The line under the name stays blank until detection has answered. The tick at the end hangs on
  // the exact label "Connected" from agentStatus, so rewording it there would turn the tick into
  // an arrow.
  return (
    <button
      type="button"
      onClick={onSelect}
      className="bm-focus flex w-full items-center gap-3 px-4 py-2.5 text-left hover:bg-accent"
    >
      <AgentMark agent={agent} size={28} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="font-medium">{name}</span>
          {requiredPlan ? <Badge variant="outline">Needs {requiredPlan}</Badge> : null}
          {recommended ? <Badge variant="secondary">Recommended</Badge> : null}
        </span>
        {!resolved ? null : state ? (
          <InlineStatus {...state} className="text-xs" />
        ) : (
          <span className="text-muted-foreground text-xs">Not installed</span>
        )}
      </span>
      {state?.label === 'Connected' ? (
        <Check aria-hidden="true" className="size-4 text-success" />
      ) : (
        <ChevronRight aria-hidden="true" className="size-4 text-faint" />
      )}
    </button>
  );
}
