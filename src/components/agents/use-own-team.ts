'use client';

import { useState } from 'react';
import type { AgentConfig } from '@/common/agents/agent-config';
import { defaultMainAgent, type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import { plural } from '@/common/text/title-case.pure';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { AgentPresence } from './cli-option-card';
import { toStored } from './own-team.pure';
import { announceAgentSetupChanged, useDefaultComputerAgent, useResolvedAgents } from './use-default-model';

/** Changes that aren't saved yet outlive the page, as long as the team is stored as it was when they were made. */
let left: { stored: string; team: AgentConfig } | null = null;

/** The owner's own team while they change it. Nothing is sent before they save. */
export function useOwnTeam() {
  const call = useQuarnAction();
  const resolved = useResolvedAgents();
  const { agent: working } = useDefaultComputerAgent();
  const stored = useQuarnFetch<AgentConfig>('/agent-config');
  const [saved, setSaved] = useState<AgentConfig | null>(null);
  const [changed, setChanged] = useState<AgentConfig | null>(null);
  const [saving, setSaving] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);

  const config = saved ?? stored.data;
  const edited = changed ?? (config && left?.stored === JSON.stringify(config) ? left.team : null);
  const { detected, mainAgent } = resolved.data ?? {};
  // Until somebody chooses, the manager is whoever is here.
  const team =
    edited ??
    (config && detected ? { ...config, mainAgent: config.mainAgent ?? defaultMainAgent(detected) } : null);

  const save = async () => {
    if (!team) return;
    setSaving(true);
    setMessage(null);
    setError(null);
    const body = toStored(team);
    const reply = await call({ path: '/agent-config', method: 'PUT', body });
    if (reply.ok) {
      const note = await tellMainAgent();
      const now = await call<AgentConfig>({ path: '/agent-config' });
      const next = now.data ?? body;
      setSaved(next);
      // What was changed meanwhile is still to be saved.
      left = left && left.team !== team ? { ...left, stored: JSON.stringify(next) } : null;
      setChanged(left?.team ?? null);
      setMessage(`Saved.${note}`);
      announceAgentSetupChanged();
    } else setError(reply.error?.message || 'Save failed.');
    setSaving(false);
  };
  return {
    team,
    loadError: team ? null : (stored.error ?? resolved.error),
    reload() {
      stored.reload();
      resolved.reload();
    },
    /** Which agent really drives the work while the chosen one is missing. */
    standsIn: working && working !== mainAgent ? { agent: working, for: mainAgent ?? 'claude_code' } : null,
    presenceOf(agent: RoleAgent): AgentPresence {
      const found = detected?.find(({ id }) => id === toDetectorId(agent));
      return { installed: found?.installed ?? false, authed: found?.authed ?? 'unknown' };
    },
    dirty: edited !== null || Boolean(config && team?.mainAgent !== config.mainAgent),
    change(next: AgentConfig) {
      setMessage(null);
      setChanged(next);
      left = { stored: JSON.stringify(config), team: next };
    },
    save,
    saving,
    message,
    error,
  };
}

/** Writes who else is on the team into the main agent's own teaching file. The team is saved whatever comes of it. */
async function tellMainAgent(): Promise<string> {
  const told = await quarnApi()
    ?.injectRoles()
    .catch(() => undefined);
  if (told?.ok && told.result) {
    return ` Teaching file updated (${plural(told.result.roleCount, 'subagent')}).`;
  }
  return told?.reason ? ` (Saved; teaching-file inject skipped: ${told.reason})` : '';
}
