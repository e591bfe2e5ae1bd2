'use client';

import { useMemo, useState } from 'react';
import type { AgentConfig } from '@/common/agents/agent-config';
import { ROLES } from '@/common/tasks/roles.pure';
import { announceAgentSetupChanged } from '@/src/components/agents/use-default-model';
import { useEntered } from '@/src/components/common/use-entered';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { buildTeam, isDirty, type SkillPacks, type TeamMember, toSaved } from './teamSettings.pure';

/** A project's team while its owner changes it. Nothing is sent before they save. */
export function useTeam(projectId: string) {
  const call = useQuarnAction();
  const stored = useQuarnFetch<AgentConfig>('/agent-config', { query: { projectId } });
  const packs = useQuarnFetch<{ roles: SkillPacks }>('/skills/packs');
  const [saved, setSaved] = useState<AgentConfig | null>(null);
  const [edited, setTeam] = useEntered<TeamMember[] | null>(`team ${projectId}`, null);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const config = saved ?? stored.data;
  const built = useMemo(
    () => (config ? buildTeam(ROLES, config.roles, (role) => `role_${role}`, packs.data?.roles) : null),
    [config, packs.data],
  );
  const team = edited ?? built;

  const save = async () => {
    if (!config || !team) return;
    const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig } = config;
    const body = { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles: toSaved(team) };
    setSaving(true);
    const reply = await call({ path: '/agent-config', method: 'PUT', query: { projectId }, body });
    setSaving(false);
    setError(reply.ok ? null : reply.error?.message || 'The team couldn’t be saved. Try again.');
    if (!reply.ok) return;
    setSaved(body);
    // What was changed while it was being saved still waits.
    setTeam((latest) => (latest === edited ? null : latest));
    stored.reload();
    announceAgentSetupChanged();
  };
  return {
    team: packs.loading ? null : team,
    packs: packs.data?.roles ?? null,
    loadError: config ? null : stored.error,
    reload: stored.reload,
    /** By hand; a team that was never saved is `dirty` from the start. */
    changed: edited !== null,
    dirty: team !== null && config !== null && isDirty(team, config.roles),
    setTeam,
    change: (id: string, changes: Partial<TeamMember>) =>
      team && setTeam(team.map((member) => (member.id === id ? { ...member, ...changes } : member))),
    save,
    saving,
    error,
  };
}
