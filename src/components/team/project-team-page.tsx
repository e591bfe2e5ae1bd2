'use client';

import { Shield } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { isForeignModel } from '@/common/agents/model-ids.pure';
import { prettyModelName } from '@/common/agents/model-names.pure';
import { type RoleFamily, roleMeta } from '@/common/tasks/roles.pure';
import { RoleAvatar } from '@/src/components/agents/role-avatar';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import {
  Button,
  cn,
  ErrorNote,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
} from '@/src/components/kit';
import { AuthorityDialog } from './authority-dialog';
import { DefaultSkillsBanner, useSkillPackRun } from './default-skills-banner';
import { RoleSettingsDialog } from './role-settings-dialog';
import { RoleSwitch } from './role-switch';
import { useInstalledSkills } from './skills-section';
import { applyPack, groupTeam, settingCount, type TeamMember, vendorSpread } from './teamSettings.pure';
import { useTeam } from './use-team';

/**
 * Passed to groupTeam with 'Carried over' as the label beside these. A key that isn't a RoleFamily
 * fails to compile, but a family left out of this list does not, so a new one has to be added here
 * by hand.
 */
const FAMILIES: { key: RoleFamily; label: string }[] = [
  { key: 'lead', label: 'Leads' },
  { key: 'build', label: 'Builds' },
  { key: 'design', label: 'Designs' },
  { key: 'verify', label: 'Checks' },
  { key: 'operate', label: 'Keeps it running' },
  { key: 'analyse', label: 'Analyses' },
];

/** Within another page the team has no name of its own. */
function Heading({ embedded, children }: { embedded: boolean; children: ReactNode }) {
  // Both branches hold the same buttons. The embedded bar sticks to the top, and its z-20 keeps it
  // above the role switches, which carry z-10 and would otherwise show through it as the rows
  // scroll beneath.
  return embedded ? (
    <header className="sticky top-0 z-20 flex items-center justify-end gap-2 bg-surface py-1">
      {children}
    </header>
  ) : (
    <PageHeading title="Team" className="bm-stays pb-3">
      {children}
    </PageHeading>
  );
}

/** A project's AI team: who is on it, on which agent, and what each of them is told and given. */
export function ProjectTeamPage({ projectId, embedded = false }: { projectId: string; embedded?: boolean }) {
  // Edits collect in the hook's team through state.change and state.setTeam, and go out only when
  // save is called. The Save button reads two flags: dirty unlocks it, while state.changed merely
  // gives it the filled look.
  const { packs, dirty, save, saving, error, ...state } = useTeam(projectId);
  // installed stays null until both the project folder and its list of skills are known, so the
  // banner and the dialog's skills section wait for it.
  const { installed, ...skills } = useInstalledSkills(projectId);
  // Called on each render, with undefined while the folder isn't known, because a hook can't be
  // put behind a condition.
  const run = useSkillPackRun(installed?.projectDir);
  // What is said of the skills stands above the team, which would move when it comes.
  const team = skills.loading || run.loading ? null : state.team;
  // Holds an id and not the member itself, so that the dialog gets the current entry from the team
  // after each change and never an outdated copy.
  const [open, setOpen] = useState<string | null>(null);
  const [rules, setRules] = useState(false);
  // The skeleton shows only while there is neither a team nor a failure. A failed load puts the
  // panel with its retry in that place.
  const failure = panelFailure(state.loadError);
  const { get } = useLocalAgents();
  // Null passes straight through while the team is held back, so vendorSpread is given nothing but
  // a real list. What it returns is used only if its agent is installed on this computer;
  // otherwise the note about one shared agent stays away.
  const all = team && vendorSpread(team);
  // Nobody runs on what isn't there.
  const spread = all && get(all.agent)?.installed ? all : null;
  // Gives undefined when nothing is open, when the team is held back or when the id has left the
  // team. In each case no dialog is rendered.
  const member = team?.find(({ id }) => id === open);

  // Two ways of writing meet here: a row or the dialog patches one member by id, while the banner
  // replaces the whole team with the result of applyPack. Neither saves by itself.
  return (
    <div className={cn('space-y-5', !embedded && 'mx-auto w-full max-w-[56rem] px-8 pb-12')}>
      <Heading embedded={embedded}>
        <Button size="sm" variant="ghost" onClick={() => setRules(true)}>
          <Shield aria-hidden="true" />
          What it may do
        </Button>
        <Button
          size="sm"
          variant={state.changed ? 'default' : 'outline'}
          disabled={!dirty || saving}
          onClick={() => void save()}
        >
          {saving ? 'Saving…' : 'Save team'}
        </Button>
      </Heading>
      {error ? <ErrorNote reason={error} /> : null}
      {failure ? <PanelFailed failure={failure} onRetry={state.reload} /> : null}
      {!team && !failure ? <Skeleton className="h-96" /> : null}
      {team && packs && installed ? (
        <DefaultSkillsBanner
          packs={packs}
          installed={installed}
          onSetUp={() => state.setTeam(applyPack(team, packs))}
        />
      ) : null}
      {spread ? (
        <p className="text-muted-foreground">
          All {spread.total} run on {agentProductName(spread.agent)}. A tester on another agent sees what this
          one overlooks in its own work.
        </p>
      ) : null}
      {groupTeam(team ?? [], (id) => roleMeta(id)?.family, FAMILIES, 'Carried over').map((group) => (
        <section key={group.key} aria-label={group.label}>
          <h2 className="mb-2 font-medium text-faint text-xs">{group.label}</h2>
          <ul className="@container divide-y rounded-lg border bg-raised">
            {group.members.map((one) => (
              <RoleRow
                key={one.id}
                member={one}
                onOpen={() => setOpen(one.id)}
                onSwitch={(enabled) => state.change(one.id, { enabled })}
              />
            ))}
          </ul>
        </section>
      ))}
      {member ? (
        <RoleSettingsDialog
          member={member}
          projectId={projectId}
          installed={installed}
          onChange={(changes) => state.change(member.id, changes)}
          onClose={() => setOpen(null)}
        />
      ) : null}
      {rules ? <AuthorityDialog onClose={() => setRules(false)} /> : null}
    </div>
  );
}

/**
 * The whole row opens the settings: the name button stretches an invisible layer over the list
 * item, which is `relative` for that reason. The switch is raised above that layer, or a click on
 * it would open the dialog instead.
 */
function RoleRow({
  member,
  onOpen,
  onSwitch,
}: {
  member: TeamMember;
  onOpen: () => void;
  /**
   * Gets the state that is wanted and not a request to flip, so the caller can store it as it
   * comes.
   */
  onSwitch: (enabled: boolean) => void;
}) {
  const { role, agent, model, enabled, known } = member;
  const meta = roleMeta(role);
  // A role that roleMeta doesn't know shows its raw name, here and in the label of the switch.
  const label = meta?.label ?? role;
  return (
    <li className="group relative flex items-center gap-3.5 px-4 py-2.5 transition-colors hover:bg-accent">
      <RoleAvatar role={role} agentType={enabled ? agent : null} className={cn(!enabled && 'opacity-50')} />
      <div className={cn('min-w-0 flex-1', !enabled && 'bm-recedes')}>
        <button
          type="button"
          onClick={onOpen}
          className="block text-left font-medium outline-none after:absolute after:inset-0 focus-visible:after:ring-2 focus-visible:after:ring-ring focus-visible:after:ring-inset"
        >
          {label}
        </button>
        <p className="truncate text-muted-foreground text-xs">
          {known ? meta?.blurb : 'Carried over from your own agents.'}
        </p>
      </div>
      <span className="@max-md:hidden rounded-sm bg-secondary px-1.5 text-2xs opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
        {enabled || settingCount(member) > 0 ? 'Edit' : 'Set up'}
      </span>
      <span className="max-w-60 shrink-0 truncate text-right text-muted-foreground text-xs">
        {enabled ? (
          <>
            {agentProductName(agent)}
            {/* A model of another maker was stored for another tool, and isn't used here. */}
            {model && !isForeignModel(model, agent) ? ` · ${prettyModelName(model)}` : null}
          </>
        ) : (
          'Off — not on this team'
        )}
      </span>
      <RoleSwitch label={label} enabled={enabled} onChange={onSwitch} />
    </li>
  );
}
