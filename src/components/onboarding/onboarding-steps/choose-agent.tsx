/*
 * Shows a card for each agent of the catalogue, in its order, and passes the id of the picked one
 * to the page. What was found on the computer comes in from the page and is matched to the cards
 * by id, so an agent that detection doesn't mention still gets its card. An agent that isn't
 * installed can be picked as well, because the next step offers to install it. Retrying after an
 * error and re-checking from a card are the same reload of the whole detection.
 */
import { Check, RotateCw } from 'lucide-react';
import { AGENT_ORDER, AGENTS, installedWith } from '@/common/agents/agent-catalogue';
import type { AgentDetection } from '@/common/agents/detection';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, CopyButton, ErrorNote, IconButton, InlineStatus, Mono, Spinner } from '@/src/components/kit';
import { useAgentInstallStatus } from '@/src/components/onboarding/onboarding-prefs';
import { StepFrame } from '@/src/components/onboarding/step-frame';

export interface DetectedAgents {
  /**
   * May still hold an earlier result beside an error. The step then shows the error and leaves the
   * list out.
   */
  data: AgentDetection[] | null;
  error: Error | null;
  /**
   * Puts up a spinner for the whole step, while `refreshing` leaves the cards in place and turns
   * only their re-check buttons.
   */
  loading: boolean;
  refreshing: boolean;
  reload: () => void;
}

export function ChooseAgentStep({
  detected: { data, error, loading, refreshing, reload },
  onChoose,
}: {
  detected: DetectedAgents;
  onChoose: (agent: string) => void;
}) {
  // Needed only for the note about teaching files. While the status is null the note is missing,
  // and choosing an agent doesn't wait for it.
  const { status } = useAgentInstallStatus();
  return (
    <StepFrame
      title="Choose your coding agent"
      text={
        data && !error
          ? 'We detected the agent CLIs installed on your machine. Pick the one you want to connect to Brimlet.'
          : null
      }
    >
      {loading ? <Spinner label="Detecting agents…" /> : null}
      {error ? (
        <ErrorNote
          reason={`We couldn’t look for agents on this computer. ${error.message}`}
          onRetry={reload}
        />
      ) : null}
      {data && !error ? (
        <ul className="grid gap-3 sm:grid-cols-2">
          {AGENT_ORDER.map((id) => (
            <AgentCard
              key={id}
              id={id}
              found={data.find((agent) => agent.id === id)}
              taught={id === 'claude' && status?.teaching.claude === true}
              checking={refreshing}
              onCheck={reload}
              onChoose={() => onChoose(id)}
            />
          ))}
        </ul>
      ) : null}
    </StepFrame>
  );
}

/**
 * Both the "Connect" and the "Install here" button call `onChoose`; what differs is only what the
 * next step has to offer then.
 */
function AgentCard({
  id,
  found,
  taught,
  checking,
  onCheck,
  onChoose,
}: {
  id: string;
  /**
   * Undefined when detection has no entry for this id, which the card treats as not installed.
   */
  found: AgentDetection | undefined;
  /**
   * The caller can set it only for 'claude', and it shows only on an installed card.
   */
  taught: boolean;
  /**
   * The same for every card, since one reload looks for all agents: pressing re-check on one card
   * turns the icon on each card that isn't installed.
   */
  checking: boolean;
  onCheck: () => void;
  onChoose: () => void;
}) {
  const { name } = AGENTS[id]!;
  // `program` is what has to be installed. If it bears the agent's name, the card says "Install
  // with" and the command; if not, it says "Needs" and the program's name, so the user knows why
  // another tool is asked for.
  const { installHint, installUrl, name: program } = installedWith(id);
  // A missing entry gives false, so the card offers the install command and the guide.
  const installed = found?.installed ?? false;
  return (
    <li aria-label={name} className="flex flex-col gap-3 rounded-lg border bg-raised p-4">
      <div className="flex items-center gap-3">
        <AgentMark agent={id} size={26} />
        <span className="font-medium text-base">{name}</span>
        <InlineStatus
          className="ml-auto text-xs"
          status={installed ? 'success' : 'idle'}
          label={installed ? 'Installed' : 'Not installed'}
        />
      </div>
      {installed ? (
        <div className="min-h-5 text-muted-foreground text-xs">
          {found?.version ? (
            <Mono className="block truncate" title={found.version}>
              {found.version}
            </Mono>
          ) : null}
          {taught ? (
            <span className="mt-1 flex items-center gap-1.5">
              <Check aria-hidden="true" className="size-3.5 text-success" />
              Brimlet teaching files ready
            </span>
          ) : null}
        </div>
      ) : (
        <div className="flex items-center gap-1 text-muted-foreground text-xs">
          <span className="shrink-0">{program === name ? 'Install with' : `Needs ${program}:`}</span>
          <Mono className="min-w-0 flex-1 truncate" title={installHint}>
            {installHint}
          </Mono>
          <CopyButton iconOnly text={installHint} label={`Copy how to install ${name}`} />
        </div>
      )}
      <div className="mt-auto flex flex-wrap gap-2">
        {installed ? (
          <Button size="sm" onClick={onChoose}>
            Connect
          </Button>
        ) : (
          <>
            <Button size="sm" variant="outline" onClick={onChoose}>
              Install here
            </Button>
            <Button size="sm" variant="ghost" onClick={() => openExternalUrl(installUrl)}>
              Install guide
            </Button>
            <IconButton size="sm" label="Re-check" className="ml-auto" onClick={onCheck} loading={checking}>
              <RotateCw aria-hidden="true" />
            </IconButton>
          </>
        )}
      </div>
    </li>
  );
}
