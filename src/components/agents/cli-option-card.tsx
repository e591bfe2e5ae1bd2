'use client';

import { Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { installedWith, roleAgentName } from '@/common/agents/agent-catalogue';
import { type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, CopyButton, cn, Mono, StatusPill } from '@/src/components/kit';
import { AgentMark } from './agent-mark';
import { HeadlineUsageMeter } from './usage-meters';
import type { useAgentUsage } from './use-agent-usage';

/** How an agent tool stands on this computer. */
export interface AgentPresence {
  installed: boolean;
  /**
   * 'unknown' means that the sign-in could be neither confirmed nor ruled out.
   */
  authed: boolean | 'unknown';
}

/**
 * Compares `authed` with true and false outright, because 'unknown' is truthy and would pass a
 * plain check as signed in.
 */
export function AgentStatusPill({ installed, authed }: AgentPresence) {
  if (!installed) return <StatusPill label="not installed" />;
  if (authed === true) return <StatusPill tone="success" label="installed · authed" />;
  // Signed out and unknown share the label; only the tone tells them apart, a warning against
  // neutral.
  return <StatusPill tone={authed === false ? 'warning' : 'neutral'} label="installed" />;
}

/**
 * `relative` makes the card the frame that the button's stretched ::after in WHOLE fills. Without
 * it the press area would spread to some outer element.
 */
const CARD = 'relative flex min-w-0 flex-col gap-2 rounded-lg border bg-raised p-3 transition-colors';
const CHOSEN = 'border-primary ring-1 ring-primary';
/** The whole card takes the press; what else can be pressed in it stands above. */
const WHOLE =
  'flex min-w-0 items-center gap-2.5 text-left outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:ring-2 focus-visible:after:ring-ring';

/** One agent tool to choose, with how its plan stands or what it still needs. */
export function CliOptionCard({
  agent,
  active,
  presence,
  usage: { usage, busy, authorize },
  onChoose,
  onLogIn,
}: {
  agent: RoleAgent;
  active: boolean;
  presence: AgentPresence;
  /**
   * Usage is looked up by detector id, and `busy` is compared with that same id, so a running
   * authorization shows on its own card alone.
   */
  usage: Pick<ReturnType<typeof useAgentUsage>, 'usage' | 'busy' | 'authorize'>;
  onChoose: () => void;
  onLogIn: () => void;
}) {
  // The mark, the usage and the install hint go by the detector id; the name goes by the agent's
  // role id.
  const id = toDetectorId(agent);
  const name = roleAgentName(agent);
  const { installed, authed } = presence;
  // At most one thing stands below, the first that applies: how to install, then the login button,
  // then the usage meter. An 'unknown' sign-in doesn't ask for a login and goes on to the usage,
  // if there is any.
  let below: ReactNode = null;
  if (!installed) below = <HowToInstall id={id} name={name} />;
  else if (authed === false) {
    below = (
      <Button variant="outline" size="xs" className="self-start" onClick={onLogIn}>
        Log in to {name} →
      </Button>
    );
  } else if (usage[id]) {
    below = (
      <HeadlineUsageMeter usage={usage[id]} busy={busy === id} onAuthorize={() => void authorize(id)} />
    );
  }
  // The main button is disabled until the tool is installed, but what is below lies outside that
  // button and above its press area, so the install command can still be copied and the guide
  // opened. The hover border is left to cards that can be pressed and aren't chosen yet.
  return (
    <li className={cn(CARD, active && CHOSEN, installed && !active && 'hover:border-input')}>
      <button type="button" disabled={!installed} aria-pressed={active} onClick={onChoose} className={WHOLE}>
        <AgentMark agent={id} size={24} className={cn(!installed && 'opacity-50')} />
        <span className={cn('truncate font-medium', !installed && 'text-muted-foreground')}>{name}</span>
        <span className="ml-auto">
          <AgentStatusPill {...presence} />
        </span>
      </button>
      {below ? <div className="relative z-10 flex flex-col">{below}</div> : null}
    </li>
  );
}

/**
 * The command may be cut off on screen; the tooltip and the copy button both carry it whole.
 */
function HowToInstall({ id, name }: { id: string; name: string }) {
  const { installHint, installUrl } = installedWith(id);
  return (
    <div className="flex items-center gap-1">
      <Mono className="min-w-0 flex-1 truncate text-muted-foreground text-xs" title={installHint}>
        {installHint}
      </Mono>
      <CopyButton text={installHint} aria-label={`Copy the command for ${name}`} />
      <Button
        variant="ghost"
        size="xs"
        aria-label={`Guide for ${name}`}
        onClick={() => openExternalUrl(installUrl)}
      >
        Guide ↗
      </Button>
    </div>
  );
}

/**
 * Stands for choosing no agent, so it has no presence or usage and can be pressed at any time. It
 * shares the frame and press area of CliOptionCard to look alike in the same list.
 */
export function NoBackupCard({ active, onChoose }: { active: boolean; onChoose: () => void }) {
  return (
    <li className={cn(CARD, active ? CHOSEN : 'hover:border-input')}>
      <button type="button" aria-pressed={active} onClick={onChoose} className={WHOLE}>
        <Minus aria-hidden="true" className="size-6 p-1 text-faint" />
        <span className="font-medium">No backup</span>
      </button>
    </li>
  );
}
