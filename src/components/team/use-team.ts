'use client';

import { useEffect, useMemo, useState } from 'react';
import type { AgentConfig } from '@/common/agents/agent-config';
import { catalogueRoleId } from '@/common/agents/agent-ids.pure';
import { ROLES } from '@/common/tasks/roles.pure';
import { useResolvedAgents } from '@/src/components/agents/use-default-model';
import { type Edits, editsOf, withEdits } from '@/src/components/common/use-changes';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import { useTry } from '@/src/components/kit';
import { speak } from '@/src/components/kit/speak';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { buildTeam, isDirty, type TeamMember, toSaved } from './teamSettings.pure';

const NOT_SAVED = 'The team couldn’t be saved. Try again.';

/** A project's team while its owner changes it. Nothing is sent before they save. */
export function useTeam(projectId: string) {
  const call = useQuarnAction();
  const request = { path: '/agent-config', query: { projectId } } as const;
  const stored = useQuarnFetch(request.path, { query: request.query });
  const packs = useQuarnFetch('/skills/packs');
  const [saved, setSaved] = useState<AgentConfig | null>(null);
  const [edits, setEdits] = useUnsavedEdits<Edits<TeamMember[]> | null>('team', `team ${projectId}`, null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was just read has the saved team in it
  useEffect(() => setSaved(null), [stored.data]);

  const config = saved ?? stored.data;
  const here = useResolvedAgents(projectId);
  const manager = here.data?.managerRunsOn;
  const built = useMemo(
    () => config && buildTeam(ROLES, config.roles, catalogueRoleId, packs.data?.roles, manager),
    [config, packs.data, manager],
  );
  const team = built && withEdits(built, edits);
  const setTeam = (mine: TeamMember[]) => built && setEdits(editsOf(built, mine));

  const [saving, save, error] = useTry('Team', () => send());
  /** Answers why it couldn't be saved. */
  const send = async (): Promise<string | null> => {
    // Somebody may have chosen another agent in a task since this page read the team.
    const now = await call(request);
    if (!now.ok) return now.error.message || NOT_SAVED;
    const known = buildTeam(ROLES, now.data.roles, catalogueRoleId, packs.data?.roles, manager);
    const next = withEdits(known, edits);
    const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig } = now.data;
    const body = { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles: toSaved(next) };
    const reply = await call({ ...request, method: 'PUT', body });
    if (!reply.ok) return reply.error.message || NOT_SAVED;
    setSaved(body);
    // Others see it on the button.
    speak('Team saved');
    // What was changed while it was being saved still waits.
    setEdits((latest) => (latest === edits ? null : editsOf(next, withEdits(next, latest))));
    stored.reload();
    return null;
  };
  return {
    team: packs.loading || here.loading ? null : team,
    packs: packs.data?.roles ?? null,
    loadError: config ? null : stored.error,
    reload: stored.reload,
    /** By hand; a team that was never saved is `dirty` from the start. */
    changed: edits !== null,
    dirty: team !== null && config !== null && isDirty(team, config.roles),
    setTeam,
    change: (id: string, changes: Partial<TeamMember>) =>
      team && setTeam(team.map((member) => (member.id === id ? { ...member, ...changes } : member))),
    save,
    saving,
    error,
  };
}
