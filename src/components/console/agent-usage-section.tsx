'use client';

import { useState } from 'react';
import { AGENTS, roleAgentName } from '@/common/agents/agent-catalogue';
import { isManagedAgent } from '@/common/agents/agent-ids.pure';
import type { AgentUsage, UsageWindow } from '@/common/agents/detection';
import { getOrganizationCredit } from '@/src/actions/usage';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { AgentMark } from '@/src/components/agents/agent-mark';
import {
  headlineWindow,
  observedLabel,
  remainingPercent,
  resetLabel,
  shortWindow,
} from '@/src/components/agents/usage-labels.pure';
import { UsageBar } from '@/src/components/agents/usage-meters';
import { useAgentUsage } from '@/src/components/agents/use-agent-usage';
import { Button, FoldArrow, Skeleton } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { agentRank } from './guidance.pure';
import { spendLine } from './spend-line.pure';

/** What each agent's plan has left, and what was spent since the app started. */
export function AgentUsageSection({
  enabled,
  standalone = false,
}: {
  /**
   * Handed on to the usage reading and the spend line, so that both can be held back together.
   */
  enabled: boolean;
  /** On a page of its own: named plainly, and open from the start. */
  standalone?: boolean;
}) {
  // `standalone` only sets how it starts; from then on the heading's button decides.
  const [expanded, setExpanded] = useState(standalone);
  const { usage, loading, busy, authorize } = useAgentUsage({ enabled });
  // The filter makes a new array, so sorting it in place leaves `usage` as it was. Agents whose
  // status is "unavailable" get no row and don't count for the emptiness check below.
  const entries = Object.values(usage)
    .filter(({ status }) => status !== 'unavailable')
    .sort((a, b) => agentRank(a.id) - agentRank(b.id));
  // The built-in agent has no plan whose usage could be read; its row tells the credits.
  const planned = entries.filter(({ id }) => !isManagedAgent(id));
  // These get no row with bars, only a mark in the line at the bottom, with the reason as its
  // tooltip.
  const unsupported = planned.filter(({ status }) => status === 'unsupported');
  // Also holds agents that need permission or a sign-in; `UsageRow` tells those apart.
  const readable = planned.filter(({ status }) => status !== 'unsupported');
  const title = standalone ? 'Agent usage' : 'What the team has left';

  // The placeholder is only for a first reading. Once there are entries they stay on screen while
  // `loading` is true, and when nothing is found the whole section goes away.
  if (entries.length === 0) {
    if (!loading) return null;
    return (
      <section aria-label="Loading agent usage" className="space-y-2 px-2 py-1">
        <p className="font-medium">What the team has left</p>
        <Skeleton className="h-3 w-full" />
        <Skeleton className="h-3 w-2/3" />
      </section>
    );
  }
  // The credit row appears when `planned` is shorter than `entries`: three entries of which two
  // are planned mean that a built-in agent is among them. `SpendLine` is mounted only while the
  // section is open, so its reading doesn't start before that.
  return (
    <section>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="bm-focus flex h-8 w-full items-center justify-between rounded-sm px-2 font-medium hover:bg-accent"
      >
        {title}
        <FoldArrow open={expanded} className="size-4 text-faint" />
      </button>
      <ul className="space-y-2.5 px-2 pt-1 pb-2">
        {readable.map((entry) => (
          <UsageRow
            key={entry.id}
            usage={entry}
            expanded={expanded}
            busy={busy === entry.id}
            onAuthorize={() => void authorize(entry.id)}
          />
        ))}
        {planned.length < entries.length ? <CreditRow /> : null}
      </ul>
      {unsupported.length ? (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1 px-2 pb-2 text-faint text-xs">
          Unreachable usage
          {unsupported.map(({ id, message }) => (
            <span key={id} title={message} className="flex items-center gap-1">
              <AgentMark agent={id} size={12} /> {roleAgentName(id)}
            </span>
          ))}
        </div>
      ) : null}
      {expanded ? <SpendLine enabled={enabled} /> : null}
    </section>
  );
}

function UsageRow({
  usage,
  expanded,
  busy,
  onAuthorize,
}: {
  usage: AgentUsage;
  expanded: boolean;
  /**
   * True only for the agent whose permission is being asked for, so the other rows' buttons don't
   * spin along.
   */
  busy: boolean;
  onAuthorize: () => void;
}) {
  const headline = headlineWindow(usage);
  // Folded, a row shows its headline window alone; open, all of them. Without a headline the list
  // is empty, and the row falls back to text below.
  const windows = expanded ? usage.windows : headline ? [headline] : [];
  const observed = expanded ? observedLabel(usage.observedAt) : null;
  // Bars need both the status "ok" and at least one window. An "ok" without windows ends in the
  // last branch, where the agent's own message goes before "No reading yet"; `||` is used there so
  // that an empty message counts as none.
  return (
    <li className="flex items-start gap-2.5">
      <AgentMark agent={usage.id} size={16} className="mt-0.5" />
      <div className="w-28 shrink-0">
        <p className="truncate">{AGENTS[usage.id]?.name ?? roleAgentName(usage.id)}</p>
        {usage.planLabel ? <p className="truncate text-faint text-xs">{usage.planLabel}</p> : null}
      </div>
      <div className="min-w-0 flex-1 space-y-1.5 pt-0.5">
        {usage.status === 'ok' && windows.length ? (
          windows.map((window) => <WindowBar key={window.key} window={window} expanded={expanded} />)
        ) : usage.status === 'needs_permission' ? (
          <Button
            variant="link"
            loading={busy}
            onClick={onAuthorize}
            className="h-auto rounded-sm px-0 font-normal"
          >
            Show what’s left
          </Button>
        ) : (
          <p className="text-muted-foreground text-xs">
            {usage.message || (usage.status === 'not_signed_in' ? 'Not signed in' : 'No reading yet')}
          </p>
        )}
        {observed ? <p className="text-faint text-xs">{observed}</p> : null}
      </div>
    </li>
  );
}

function WindowBar({ window, expanded }: { window: UsageWindow; expanded: boolean }) {
  // What is left, not what was used.
  const left = remainingPercent(window);
  // The time of the reset is told only in the open section, to keep the folded one to a line for
  // each agent.
  const reset = expanded ? resetLabel(window.resetsAt) : null;
  return (
    <div>
      <div className="flex items-center gap-2 text-xs">
        <span title={window.label} className="w-11 shrink-0 text-faint">
          {shortWindow(window)}
        </span>
        <UsageBar window={window} className="flex-1" />
        <span className="w-9 text-right tabular-nums">{left}%</span>
      </div>
      {reset ? <p className="pl-13 text-faint text-xs">{reset}</p> : null}
    </div>
  );
}

/** The built-in agent spends the organization's credits. */
function CreditRow() {
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  // The key carries the organization's id, so that one organization's balance isn't kept under
  // another's name. Without an id the key is null.
  const { data, loading } = useCloudRead(
    organizationId ? `usage/credit ${organizationId}` : null,
    () => getOrganizationCredit(organizationId),
    { about: { kind: 'usage' } },
  );
  const credit = data?.available_credit;
  let words = 'Credit balance unavailable';
  // Checks the type rather than the truth of the value, because 0 is a balance too and must read
  // "0 credits remaining". At most two decimals are shown, in the reader's own number format:
  // 1234.567 is "1,234.57" in American English.
  if (typeof credit === 'number') {
    words = `${credit.toLocaleString(undefined, { maximumFractionDigits: 2 })} credits remaining`;
  } else if (loading) words = 'Reading credit balance…';
  // Shown for the built-in agent in place of a `UsageRow`, with words where the others have bars.
  return (
    <li className="flex items-center gap-2.5">
      <AgentMark agent="brimlet_code" size={16} />
      <span className="w-28 shrink-0">Brimlet Code</span>
      <span className="text-muted-foreground text-xs">{words}</span>
    </li>
  );
}

function SpendLine({ enabled }: { enabled: boolean }) {
  // While `enabled` is false the hook gets false instead of a path.
  const { data, loading } = useQuarnFetch(enabled && '/local-agents/spend');
  const words = loading ? 'Reading recent usage…' : spendLine(data?.spend);
  // `spendLine` may have nothing to say; then there is no paragraph at all, rather than an empty
  // one with padding.
  return words ? <p className="px-2 pb-2 text-faint text-xs">{words}</p> : null;
}
