'use client';

import { useEffect, useRef } from 'react';
import type { ResolvedAgents } from '@/common/agents/agent-config';
import { isManagedAgent, ROLE_AGENTS, toDetectorId } from '@/common/agents/agent-ids.pure';
import { localAgentIdFromModel, localAgentModelValue } from '@/common/agents/model-ids.pure';
import { requiresExplicitModel } from '@/src/constants/model-options';
import { useQuarnAvailable, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import type { ModelChoice } from './own-team.pure';
import { useAgentModels } from './use-local-agents';

/** What a new task runs on when this computer has no agent for it. */
export const FALLBACK_MODEL = 'moonshotai/kimi-k2.5';

const UNREADABLE =
  'Your team’s settings can’t be read right now, so it isn’t known who does this. Choose an agent below, or try again in a moment.';

/** The agents of a project's team, or of the owner's own, and which of them this computer has. */
export const useResolvedAgents = (projectId?: string | null) =>
  useQuarnFetch(projectId !== null && '/agents', { query: { projectId } });

function canRun(agents: ResolvedAgents, agent: string): boolean {
  const found = agents.detected.find(({ id }) => id === toDetectorId(agent));
  return Boolean(found?.installed) && found?.authed !== false;
}

function mainAgentOf(agents: ResolvedAgents | null): string | null {
  return agents?.effectiveMainAgent || agents?.mainAgent || null;
}

/** Who works on this computer unless somebody else is chosen; `resolved` once that is known. */
export function useDefaultComputerAgent(): { agent: string | null; resolved: boolean } {
  const { data } = useResolvedAgents();
  return { agent: mainAgentOf(data), resolved: data !== null };
}

/** The model of the team's main agent; null while nobody knows. */
export function computerAgentModel(agents: ResolvedAgents | null): string | null {
  if (!agents) return null;
  const agent = mainAgentOf(agents);
  if (!agent || !canRun(agents, agent)) return FALLBACK_MODEL;
  const config = agent === agents.mainAgent ? agents.mainAgentConfig : agents.backupAgentConfig;
  return localAgentModelValue(agent, config?.model, config?.effort);
}

function useDefaultComputerAgentModel(explicit?: string | null): string | null {
  const available = useQuarnAvailable();
  const { data } = useResolvedAgents();
  if (explicit) return explicit;
  // What can't be read is waited for: the owner may have an agent here, and a model of the cloud costs money.
  return available ? computerAgentModel(data) : FALLBACK_MODEL;
}

/**
 * The model that a new task is offered: the one that was chosen, else what its thread runs on, else the project's, if it has
 * one. Null while that is being found out.
 */
export function useDefaultModel(chosen?: string | null, ofThread?: string | null): string | null {
  const ofProject = useProjectStore((project) => project.default_model);
  const { data } = useResolvedAgents();
  // An agent of another computer, or one that was removed here, stays the usual one there, and can't work here.
  const isHere = (model: string | null | undefined) => {
    const agent = localAgentIdFromModel(model);
    return agent === undefined || data === null || canRun(data, agent);
  };
  const explicit = chosen || [ofThread, ofProject].find((model) => model && isHere(model));
  const model = useDefaultComputerAgentModel(explicit);
  if (explicit || model !== FALLBACK_MODEL) return model;
  // Whoever works on the owner's own plan, and needs nothing chosen for it.
  const usable = ROLE_AGENTS.find(
    (agent) => !isManagedAgent(agent) && !requiresExplicitModel(agent) && data && canRun(data, agent),
  );
  return usable ? localAgentModelValue(usable) : model;
}

/** The model that a new task is offered, and the same for sending: that waits until it is known. */
export function useModelToSend(
  chosen?: string | null,
  ofThread?: string | null,
): [model: string | null, onceKnown: () => Promise<string>] {
  const model = useDefaultModel(chosen, ofThread);
  const { data, error } = useResolvedAgents();
  return [model, useOnceKnown(model, error && !data ? UNREADABLE : null)];
}

/**
 * How the owner has an agent run, as the main one or as its backup. One that can't run without a model begins with its
 * first. Null until that is known.
 */
export function useOwnModelChoice(agent: string): ModelChoice | null {
  const { data: team, loading } = useResolvedAgents();
  const isBackup = agent === team?.backupAgent;
  const settings = agent === team?.mainAgent ? team.mainAgentConfig : isBackup ? team.backupAgentConfig : {};
  const isOpen = requiresExplicitModel(agent) && !settings?.model;
  const list = useAgentModels(agent, isOpen);
  if (loading || list.loading) return null;
  return { model: isOpen ? list.models[0]?.value : settings?.model, effort: settings?.effort };
}

/**
 * Looking for this computer's agents can take longer than writing a short wish; a send waits for them. It fails when the
 * page is left before: the message is there again when one comes back. It fails as well for as long as there is a
 * `reason` why nobody can know.
 */
export function useOnceKnown<T>(value: T | null, reason: string | null = null): () => Promise<T> {
  const latest = useRef({ value, reason });
  latest.current = { value, reason };
  const left = useRef(false);
  const waiting = useRef<{ go: (known: T) => void; fail: (reason: Error) => void }[]>([]);
  useEffect(() => {
    if (value !== null) for (const { go } of waiting.current.splice(0)) go(value);
    else if (reason) for (const { fail } of waiting.current.splice(0)) fail(new Error(reason));
  }, [value, reason]);
  useEffect(() => {
    left.current = false;
    return () => {
      left.current = true;
      for (const { fail } of waiting.current.splice(0)) fail(new Error(LEFT));
    };
  }, []);
  return async () => {
    const { value: known, reason: why } = latest.current;
    if (known !== null) return known;
    if (left.current || why) throw new Error(why ?? LEFT);
    return new Promise((go, fail) => waiting.current.push({ go, fail }));
  };
}

const LEFT = 'The page was left before this computer’s agents were known.';
