/*
 * Lists the enabled roles of a project's team with the agent behind each, and marks those at work.
 * The team comes from the resolved agents of the project, while the working marks come from the
 * sessions passed in. The two meet only by role: a member counts as working when some session
 * carries its role.
 */
import { ArrowUpRight } from 'lucide-react';
import { useMemo } from 'react';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { ROLES, roleMeta } from '@/common/tasks/roles.pure';
import { useResolvedAgents } from '@/src/components/agents/use-default-model';
import { projectHref } from '@/src/components/common/page-links.pure';
import type { ConsoleSession } from '@/src/components/console/guidance.pure';
import { RoleAgentMark } from '@/src/components/console/rows/marks';
import { Button, ErrorNote, InlineStatus, Spinner } from '@/src/components/kit';
import { buildTeam } from '@/src/components/team/teamSettings.pure';
import { ViewHeading } from './view-heading';

/** Who is on the project's team, and who of them is at work. */
export function DeckTeamView({
  projectId,
  sessions,
  navigate,
}: {
  projectId: string | null;
  sessions: readonly ConsoleSession[];
  navigate: (href: string) => void;
}) {
  // A failed read is reported only when there is no data. If an error comes with data, the team
  // stays on screen without a note.
  const { data, error, loading, reload } = useResolvedAgents(projectId);
  // The team is rebuilt only when the data changes, not whenever the sessions do. Until data
  // arrives it is empty rather than built from defaults, so no role appears that the project may
  // have switched off.
  const team = useMemo(() => {
    const { roles = [], managerRunsOn } = data ?? {};
    const everybody = data ? buildTeam(ROLES, roles, (role) => role, undefined, managerRunsOn) : [];
    return everybody.filter(({ enabled }) => enabled);
  }, [data]);
  // Sessions marked as own work add nothing, and one without a role counts for "pm". For example,
  // an own-work session, a session with no role and one with role "qa" give the set "pm" and "qa".
  // Being a set, it holds a role with several sessions once.
  const working = new Set(sessions.flatMap(({ isOwnWork, role }) => (isOwnWork ? [] : role || 'pm')));
  return (
    <div className="space-y-4">
      <ViewHeading title="Team" detail="Your project’s roles, with the agents you chose.">
        {projectId ? (
          <Button size="sm" variant="link" onClick={() => navigate(projectHref(projectId, 'team'))}>
            Configure your team <ArrowUpRight aria-hidden="true" />
          </Button>
        ) : null}
      </ViewHeading>
      {loading ? <Spinner label="Reading your team…" /> : null}
      {error && !data ? <ErrorNote reason="Couldn’t read your team." onRetry={reload} /> : null}
      {!loading && !error && team.length === 0 ? (
        <p className="text-muted-foreground">
          Your team isn’t available here yet. Open team settings to connect your agents.
        </p>
      ) : null}
      <ul className="grid grid-cols-2 gap-2 @3xl:grid-cols-4">
        {team.map(({ id, role, agent }) => (
          <li key={id} className="flex items-center gap-3 rounded-lg border px-3 py-2.5">
            <RoleAgentMark role={role} agent={agent} />
            <span className="min-w-0">
              <span className="block truncate font-medium">{roleMeta(role)?.label ?? role}</span>
              <span className="block truncate text-muted-foreground text-xs">{agentProductName(agent)}</span>
              {working.has(role) ? (
                <InlineStatus className="text-xs" status="working" label="Working" />
              ) : (
                <span className="block text-faint text-xs">On your team</span>
              )}
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}
