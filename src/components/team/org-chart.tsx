'use client';
import Link from 'next/link';
import { useLayoutEffect, useRef, useState } from 'react';
import type { RoleConfig } from '@/common/agents/agent-config';
import { newRoleId, ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { roleMeta } from '@/common/tasks/roles.pure';
import {
  AddSubagentTile,
  ManagerCard,
  OrgChartColumn,
  SubagentCard,
} from '@/src/components/agents/agent-cards';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useOwnTeam } from '@/src/components/agents/use-own-team';
import { projectHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  cn,
  ErrorNote,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
} from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { MainAgentEditor } from './main-agent-editor';
import { RoleSettingsDialog } from './role-settings-dialog';
import { useInstalledSkills } from './skills-section';

const COLUMN = 'mx-auto w-full max-w-[64rem] px-8';

/** The owner's own agents: the manager, and the subagents it hands work to. */
export function AgentsPage() {
  const { id: projectId, name: projectName } = useProjectStore();
  const { installed } = useInstalledSkills(projectId);
  const { team, presenceOf, change, dirty, saving, message, error, ...state } = useOwnTeam();
  const { setUp, dialog } = useAgentSetup({ asDefault: false });
  // The id of the role whose dialog is open, not the role itself, which would be out of date after
  // the first edit.
  const [open, setOpen] = useState<string | null>(null);
  const editor = useRef<HTMLDivElement>(null);
  const chart = useRef<HTMLDivElement>(null);
  // A flag and not the team, so that the effect below runs when the team arrives and not on each
  // edit, which would pull the chart back from where it was scrolled to.
  const loaded = team !== null;
  // A large team is wider than the page: the manager stands in its middle.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the chart doesn't visibly jump. With 1600
    // pixels of content in a box of 1000 it scrolls to 300; when all of it fits, the result is 0.
    const box = chart.current;
    if (loaded && box) box.scrollLeft = (box.scrollWidth - box.clientWidth) / 2;
  }, [loaded]);
  const failure = panelFailure(state.loadError);
  // Looked up afresh on each render: the dialog gets the latest edits, and it goes away when its
  // role is no longer in the team.
  const role = team?.roles.find(({ id }) => id === open);

  // Replaces one role by a merged copy and keeps the others and their order. Before the team has
  // loaded it does nothing. The dialog is also given known, which is worked out from the role's
  // name, and takes it out of the changes again before they get here, so it isn't stored.
  const changeRole = (id: string, changes: Partial<RoleConfig>) =>
    team &&
    change({ ...team, roles: team.roles.map((one) => (one.id === id ? { ...one, ...changes } : one)) });
  // The first installed agent in the order of ROLE_AGENTS. When there is none, the tile for adding
  // a subagent is disabled.
  const free = ROLE_AGENTS.find((agent) => presenceOf(agent).installed);
  const add = () => {
    if (!team) return;
    // A new role starts with the manager's agent if that is installed, otherwise with the first
    // that is. With a manager that isn't installed, the role so gets an agent that can run.
    const agent = team.mainAgent && presenceOf(team.mainAgent).installed ? team.mainAgent : free;
    if (!agent) return;
    const id = newRoleId();
    // The role starts without a name, which is filled in in the dialog.
    change({ ...team, roles: [...team.roles, { id, role: '', agent, backupAgent: null, enabled: true }] });
    // Both updates belong to one click, so the next render should find this id among the roles and
    // open the dialog on it.
    setOpen(id);
  };

  // The tile for adding takes a column of its own, so the columns are told a count of one more
  // than the roles: 3 roles make a count of 4 with indexes 0 to 3. Chart and editor need a team;
  // until there is one, a skeleton or the failure stands in their place.
  return (
    <div className="pb-16">
      <div className="bm-stays pb-3">
        <div className={COLUMN}>
          <PageHeading title="Agents" back={{ href: '/quarn/dashboard', label: 'Back to dashboard' }}>
            <span role="status" className="truncate text-success">
              {message}
            </span>
            <Button
              size="sm"
              variant={dirty ? 'default' : 'outline'}
              disabled={!dirty || saving}
              onClick={() => void state.save()}
            >
              {saving ? 'Saving…' : 'Save team'}
            </Button>
          </PageHeading>
          {error ? <ErrorNote reason={error} className="mt-3" /> : null}
        </div>
      </div>
      <div className={COLUMN}>
        <p className="max-w-2xl text-muted-foreground">
          Your agent team, structured as an org chart: a manager (with a backup) and the specialized subagents
          it delegates to. Everything runs locally on your own agents and tokens.
        </p>
        {projectId ? (
          <p className="mt-2 max-w-2xl text-muted-foreground">
            Apps and plans of a project that has a team of its own go by that one instead:{' '}
            <Link
              href={projectHref(projectId, 'team')}
              className="text-link underline-offset-4 hover:underline"
            >
              team of {projectName}
            </Link>
          </p>
        ) : null}
        {failure ? <PanelFailed failure={failure} onRetry={state.reload} /> : null}
        {!team && !failure ? <Skeleton className="mt-8 h-96" /> : null}
      </div>
      {team ? (
        <>
          <div ref={chart} className="mt-8 overflow-x-auto px-8 pt-3 pb-4">
            <div className="mx-auto flex w-max min-w-full flex-col items-center">
              <ManagerCard
                team={team}
                presence={team.mainAgent ? presenceOf(team.mainAgent) : null}
                onSelect={() => {
                  editor.current?.scrollIntoView({ behavior: 'smooth' });
                  // Moves keyboard and screen reader along to the editor, which can take focus
                  // from code through its tabIndex of -1. Focusing would scroll by itself and cut
                  // the smooth scrolling short, hence preventScroll.
                  editor.current?.focus({ preventScroll: true });
                }}
              />
              <span aria-hidden="true" className="h-6 w-px bg-(--bm-border-control)" />
              <ul aria-label="Subagents" className="flex">
                {team.roles.map((one, index) => (
                  <OrgChartColumn key={one.id} index={index} count={team.roles.length + 1}>
                    <SubagentCard
                      role={one}
                      presence={presenceOf(one.agent)}
                      onSelect={() => setOpen(one.id)}
                      onRemove={() =>
                        change({ ...team, roles: team.roles.filter(({ id }) => id !== one.id) })
                      }
                    />
                  </OrgChartColumn>
                ))}
                <OrgChartColumn index={team.roles.length} count={team.roles.length + 1}>
                  <AddSubagentTile disabled={!free} onAdd={add} />
                </OrgChartColumn>
              </ul>
            </div>
          </div>
          <div ref={editor} tabIndex={-1} className={cn(COLUMN, 'mt-6 scroll-mt-20 outline-none')}>
            <hr className="mb-6" />
            <MainAgentEditor
              team={team}
              presenceOf={presenceOf}
              installed={installed}
              standsIn={state.standsIn}
              onChange={change}
              onLogIn={setUp}
            />
          </div>
        </>
      ) : null}
      {role ? (
        <RoleSettingsDialog
          named
          member={{ ...role, known: Boolean(roleMeta(role.role)) }}
          projectId={projectId}
          installed={installed}
          onChange={({ known: _, ...changes }) => changeRole(role.id, changes)}
          onClose={() => setOpen(null)}
        />
      ) : null}
      {dialog}
    </div>
  );
}
