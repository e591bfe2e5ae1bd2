'use client';

import { useEffect, useState } from 'react';
import type { AgentConfig } from '@/common/agents/agent-config';
import { defaultMainAgent, type RoleAgent, toDetectorId, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { plural } from '@/common/text/title-case.pure';
import { type Edits, editsOf, withEdits } from '@/src/components/common/use-changes';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import { useBusy, useFailure } from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { AgentPresence } from './cli-option-card';
import { needsName, sharedName, toStored, withoutEmpty } from './own-team.pure';
import { useDefaultComputerAgent, useResolvedAgents } from './use-default-model';

/** The owner's own team while they change it. Nothing is sent before they save. */
export function useOwnTeam() {
  const call = useQuarnAction();
  const resolved = useResolvedAgents();
  const { agent: working } = useDefaultComputerAgent();
  const stored = useQuarnFetch('/agent-config');
  const [saved, setSaved] = useState<AgentConfig | null>(null);
  const [edits, setEdits] = useUnsavedEdits<Edits<AgentConfig> | null>('team', 'own team', null);
  const [message, setMessage] = useState<string | null>(null);
  const [error, setError] = useFailure('Your agents');

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was just read has the saved team in it
  useEffect(() => setSaved(null), [stored.data]);

  const config = saved ?? stored.data;
  const { detected, mainAgent, backupAgent } = resolved.data ?? {};
  /** Until somebody chooses, the manager is whoever is here. */
  const staffed = (found: AgentConfig): AgentConfig => ({
    ...found,
    mainAgent: found.mainAgent ?? defaultMainAgent(detected ?? []),
  });
  const known = config && detected ? staffed(config) : null;
  const foundHere = (agent: RoleAgent) => detected?.find(({ id }) => id === toDetectorId(agent));
  const team = known && withEdits(known, edits);

  /** Answers why it couldn't be saved. */
  const send = async (): Promise<string | null> => {
    // Somebody may have chosen another agent elsewhere since this page read the team.
    const now = await call({ path: '/agent-config' });
    if (!now.ok) return now.error.message || 'Save failed.';
    const changed = withEdits(staffed(now.data), edits);
    if (changed.roles.some(needsName)) return 'Give each subagent a name. The manager calls it by that.';
    const shared = sharedName(changed.roles, now.data.roles);
    if (shared)
      return `Two subagents are called “${shared}”. Give each a name that the manager can call it by.`;
    const body = toStored(changed);
    const reply = await call({ path: '/agent-config', method: 'PUT', body });
    if (!reply.ok) return reply.error.message || 'Save failed.';
    const note = await tellMainAgent();
    setSaved(body);
    // What was changed while it was being saved still waits.
    setEdits((latest) => (latest === edits ? null : editsOf(body, withEdits(body, latest))));
    stored.reload();
    setMessage(`Saved.${note}`);
    return null;
  };
  const [saving, save] = useBusy(async () => {
    setMessage(null);
    setError(null);
    const failure = await send();
    setError(failure);
  });
  return {
    team,
    loadError: team ? null : (stored.error ?? resolved.error),
    reload() {
      stored.reload();
      resolved.reload();
    },
    /** Which agent really drives the work while the chosen one is missing. */
    standsIn:
      working &&
      working !== mainAgent &&
      working === backupAgent &&
      !foundHere(toRoleAgent(mainAgent))?.installed
        ? { agent: working, for: toRoleAgent(mainAgent) }
        : null,
    presenceOf(agent: RoleAgent): AgentPresence {
      const found = foundHere(agent);
      return { installed: found?.installed ?? false, authed: found?.authed ?? 'unknown' };
    },
    dirty: edits !== null || Boolean(config && team?.mainAgent !== config.mainAgent),
    change(next: AgentConfig) {
      setMessage(null);
      if (known) setEdits(editsOf(withoutEmpty(known), withoutEmpty(next)));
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
