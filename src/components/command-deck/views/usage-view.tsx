/*
 * Shows what is left of each agent's plan, one section per reading, and links to related settings
 * below. One hook supplies the readings, the refresh and the authorization of a single agent. A
 * reading with status "ok" is drawn as meters, any other as a note that can start the
 * authorization. The links do not depend on the readings, so they are there during loading and
 * after a failure.
 */
import { RotateCw } from 'lucide-react';
import { AGENTS } from '@/common/agents/agent-catalogue';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { observedLabel } from '@/src/components/agents/usage-labels.pure';
import { UsageUnavailableNote, UsageWindowMeter } from '@/src/components/agents/usage-meters';
import { useAgentUsage } from '@/src/components/agents/use-agent-usage';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { hasPage } from '@/src/constants/pages';
import { DeckToolButton } from './tools-view';
import { ViewHeading } from './view-heading';

/**
 * Pairs of label and address. An entry is drawn only if its page exists, so a link to a missing
 * page disappears quietly instead of leading nowhere.
 */
const LINKS: [string, string][] = [
  ['Brimlet AI credits', '/settings/credits'],
  ['Cloud usage', '/settings/infra-usage'],
  ['Manage AI agents', '/quarn/agents'],
];

/** What the plans of the owner's agents have left. */
export function DeckUsageView({ navigate }: { navigate: (href: string) => void }) {
  // "busy" is compared with an agent's id below, so only the section being authorized shows as
  // busy, not all of them.
  const { usage, error, loading, busy, authorize, refresh } = useAgentUsage();
  // The spinner, the error and the empty text are separate cases: both texts need loading to be
  // over and no readings at all. If a refresh fails while readings exist, those stay visible and
  // no error is shown.
  const readings = Object.values(usage);
  return (
    <div className="space-y-4">
      <ViewHeading title="Usage" detail="Your agents’ plan limits, plus Brimlet AI and cloud usage.">
        <Button size="sm" variant="link" onClick={refresh}>
          <RotateCw aria-hidden="true" /> Refresh usage
        </Button>
      </ViewHeading>
      {loading ? <Spinner label="Reading agent usage…" /> : null}
      {!loading && readings.length === 0 && error ? (
        <ErrorNote reason="What your agents’ plans have left couldn’t be read." onRetry={refresh} />
      ) : null}
      {!loading && readings.length === 0 && !error ? (
        <p className="text-muted-foreground">
          No agent usage is available. Connect an agent in Brimlet to see its limits here.
        </p>
      ) : null}
      {readings.map((reading) => {
        // The status decides whether the windows are used: they are mapped to meters only for
        // "ok". Otherwise the whole reading goes to the note, which gets the agent's id back
        // through the authorize callback.
        const { id, status, planLabel, windows, observedAt } = reading;
        // An agent that the catalogue does not know is still listed, under its raw id.
        const name = AGENTS[id]?.name ?? id;
        const observed = observedLabel(observedAt);
        return (
          <section key={id} aria-label={name} className="space-y-3 rounded-lg border px-3 py-2.5">
            <h3 className="flex items-center gap-2 font-medium">
              <AgentMark agent={id} size={16} />
              {name}
              <span className="font-normal text-muted-foreground">{planLabel}</span>
            </h3>
            {status === 'ok' ? (
              windows.map((window) => <UsageWindowMeter key={window.key} window={window} />)
            ) : (
              <UsageUnavailableNote
                usage={reading}
                busy={busy === id}
                onAuthorize={() => void authorize(id)}
              />
            )}
            {observed ? <p className="text-faint text-xs">{observed}</p> : null}
          </section>
        );
      })}
      <div className="grid grid-cols-2 gap-2 @3xl:grid-cols-4">
        {LINKS.filter(([, href]) => hasPage(href)).map(([label, href]) => (
          <DeckToolButton key={href} label={label} onOpen={() => navigate(href)} />
        ))}
      </div>
    </div>
  );
}
