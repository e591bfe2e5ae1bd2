'use client';

import Link from 'next/link';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import type { AgentConfig, MainAgentSettings } from '@/common/agents/agent-config';
import { ROLE_AGENTS, type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import { AgentAvatar } from '@/src/components/agents/agent-cards';
import { AgentModelPicker } from '@/src/components/agents/agent-model-picker';
import { type AgentPresence, CliOptionCard, NoBackupCard } from '@/src/components/agents/cli-option-card';
import { isCustomized, withBackupAgent, withMainAgent } from '@/src/components/agents/own-team.pure';
import { PlanUsagePanel } from '@/src/components/agents/usage-meters';
import { useAgentUsage } from '@/src/components/agents/use-agent-usage';
import { Field, Input, StatusPill, Textarea } from '@/src/components/kit';
import { McpEditor } from './mcp-editor';
import { type InstalledSkills, SkillsSection, TeamSection } from './skills-section';
import { wiresMcp } from './teamSettings.pure';

/**
 * The team comes in whole and goes out whole: an edit is a new copy handed to onChange, and
 * nothing is kept in the editor itself.
 */
interface EditorProps {
  team: AgentConfig;
  presenceOf: (agent: RoleAgent) => AgentPresence;
  /**
   * agent is the one that runs in place of for; null when nobody has to step in.
   */
  standsIn: { agent: string; for: string } | null;
  /**
   * While this is null, the section for skills is left out.
   */
  installed: InstalledSkills | null;
  onChange: (team: AgentConfig) => void;
  /** The owner wants to sign in to a tool. */
  onLogIn: (agent: RoleAgent) => void;
}

const CARDS = 'grid gap-2 sm:grid-cols-2 xl:grid-cols-3';

/** The manager: its tool and the one that steps in for it, their models and plans, and what it is told and given. */
export function MainAgentEditor({ team, presenceOf, standsIn, installed, onChange, onLogIn }: EditorProps) {
  // Either config may be absent. Spreading an absent one gives an empty object, so the first edit
  // creates it.
  const { mainAgent, backupAgent, mainAgentConfig: main, backupAgentConfig: backup } = team;
  // One reading of usage serves the cards and both plan panels, so that they show the same figures
  // and share one busy state.
  const usage = useAgentUsage();
  // Merges into the settings of this render. Two calls in one event would both start from the same
  // team and the second would drop what the first changed, so fields that change together go into
  // one call, as model and effort do below.
  const changeMain = (changes: Partial<MainAgentSettings>) =>
    onChange({ ...team, mainAgentConfig: { ...main, ...changes } });
  const name = mainAgent ? roleAgentName(mainAgent) : null;

  // One card of either list, for the primary or the backup. Choosing the card that is already
  // active does nothing, so the team isn't rewritten, or marked as changed, by a click that
  // changes nothing.
  const card = (agent: RoleAgent, active: boolean, onChoose: () => void) => (
    <CliOptionCard
      key={agent}
      agent={agent}
      active={active}
      usage={usage}
      presence={presenceOf(agent)}
      onChoose={() => active || onChoose()}
      onLogIn={() => onLogIn(agent)}
    />
  );
  // The plan of an agent, or nothing when it isn't installed here. Usage is kept under detector
  // ids, so the agent's id is translated before it is looked up, compared with the busy one or
  // authorized.
  const plan = (agent: RoleAgent) =>
    presenceOf(agent).installed ? (
      <PlanUsagePanel
        usage={usage.usage[toDetectorId(agent)]}
        loading={usage.loading}
        busy={usage.busy === toDetectorId(agent)}
        onAuthorize={() => void usage.authorize(toDetectorId(agent))}
        onRefresh={usage.refresh}
      />
    ) : null;

  // The display name is stored as it is typed and trimmed just for the avatar: a name of two
  // spaces stays in the input while the avatar falls back to the agent's name, or to Manager when
  // there is no agent. Choosing a model clears the effort, since a level picked for the old model
  // need not exist for the new one. The backup list leaves the main agent out, so the two can't be
  // set to the same tool there, and its first card stands for having no backup.
  return (
    <section aria-labelledby="main-agent" className="space-y-6">
      <header>
        <div className="flex items-center gap-2">
          <h2 id="main-agent" className="font-semibold text-lg">
            Main agent
          </h2>
          <StatusPill label="MANAGER" tone="accent" />
          {isCustomized(main) || isCustomized(backup) ? <StatusPill label="customized" /> : null}
        </div>
        <p className="mt-1 text-muted-foreground">
          The primary agent drives your work. If it isn't available, Brimlet Code fails over to the backup
          automatically.
        </p>
      </header>
      <div className="flex items-center gap-4">
        <AgentAvatar agent={mainAgent} label={main?.displayName?.trim() || name || 'Manager'} />
        <Field label="Display name (primary)" className="w-72">
          {(control) => (
            <Input
              {...control}
              placeholder={name ?? 'e.g. Lead Engineer'}
              value={main?.displayName ?? ''}
              onChange={({ target }) => changeMain({ displayName: target.value })}
            />
          )}
        </Field>
      </div>

      <TeamSection title="Primary CLI">
        <ul className={CARDS}>
          {ROLE_AGENTS.map((agent) =>
            card(agent, agent === mainAgent, () => onChange(withMainAgent(team, agent))),
          )}
        </ul>
        {mainAgent ? null : (
          <p className="mt-2 text-warning">
            No installed agent detected.{' '}
            <Link href="/quarn/onboarding" className="bm-focus rounded-sm text-link hover:underline">
              Connect one in onboarding first.
            </Link>
          </p>
        )}
      </TeamSection>
      {mainAgent ? (
        <>
          {plan(mainAgent)}
          <AgentModelPicker
            agent={mainAgent}
            value={main?.model}
            onChange={(model) => changeMain({ model, effort: undefined })}
          />
        </>
      ) : null}

      <TeamSection title="Backup CLI (failover)">
        <ul className={CARDS}>
          <NoBackupCard active={!backupAgent} onChoose={() => onChange(withBackupAgent(team, null))} />
          {ROLE_AGENTS.filter((agent) => agent !== mainAgent).map((agent) =>
            card(agent, agent === backupAgent, () => onChange(withBackupAgent(team, agent))),
          )}
        </ul>
        {standsIn ? (
          <p className="mt-2 text-warning">
            Heads up: your primary ({roleAgentName(standsIn.for)}) isn't installed right now — runs will use
            the backup ({roleAgentName(standsIn.agent)}).
          </p>
        ) : null}
      </TeamSection>
      {backupAgent ? (
        <>
          {plan(backupAgent)}
          <AgentModelPicker
            label="Model (backup)"
            agent={backupAgent}
            value={backup?.model}
            onChange={(model) =>
              onChange({ ...team, backupAgentConfig: { ...backup, model, effort: undefined } })
            }
          />
        </>
      ) : null}

      <hr />
      <AgentSettingsEditor
        settings={main ?? {}}
        agent={mainAgent}
        installed={installed}
        onChange={changeMain}
      />
    </section>
  );
}

/** What an agent is told before each turn, and what it can use in it. */
function AgentSettingsEditor({
  settings,
  agent,
  installed,
  onChange,
}: {
  /**
   * Just the three settings edited here; display name, model and effort are handled above.
   */
  settings: Pick<MainAgentSettings, 'instructions' | 'mcp' | 'skills'>;
  /**
   * Without an agent the MCP hint reads as it does for one that can be given servers.
   */
  agent: RoleAgent | null;
  installed: InstalledSkills | null;
  /**
   * Takes the changed fields alone. The caller merges them, so the settings that aren't named stay
   * as they are.
   */
  onChange: (changes: Partial<MainAgentSettings>) => void;
}) {
  // Absent settings are shown as an empty text or an empty list, which keeps the inputs controlled
  // from the first render. Nothing is written back for that: a field enters the settings once
  // somebody edits it.
  return (
    <>
      <TeamSection title="System prompt">
        <Textarea
          aria-label="System prompt"
          rows={3}
          className="max-h-72"
          placeholder="System prompt prepended on each turn…"
          value={settings.instructions ?? ''}
          onChange={({ target }) => onChange({ instructions: target.value })}
        />
      </TeamSection>
      <TeamSection
        title="MCP connections"
        hint={
          !agent || wiresMcp(agent)
            ? 'Further tools that it is started with.'
            : 'This agent can’t be given servers for one run. It is told their names, and uses those that its own settings have.'
        }
      >
        <McpEditor servers={settings.mcp ?? []} onChange={(mcp) => onChange({ mcp })} />
      </TeamSection>
      {installed ? (
        <SkillsSection
          label="the manager"
          installed={installed}
          skills={settings.skills ?? []}
          onChange={(skills) => onChange({ skills })}
        />
      ) : null}
    </>
  );
}
