'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import type { AgentUsage } from '@/common/agents/detection';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

type Readings = Record<string, AgentUsage>;

/** What was read last, for every surface of the page. */
const cache = new Map<string, AgentUsage>();
const listeners = new Set<() => void>();

function store(usage: AgentUsage): void {
  cache.set(usage.id, usage);
  for (const listener of [...listeners]) listener();
}

const GRANTED = 'quarn.usage.keychainGranted';

/** Agents whose login the user has let us read. Reading one brings up the system's own question. */
function granted(): Set<string> {
  try {
    const ids = JSON.parse(localStorage.getItem(GRANTED) ?? '[]');
    return new Set(Array.isArray(ids) ? ids : []);
  } catch {
    return new Set();
  }
}

function grant(id: string): void {
  const ids = granted();
  if (ids.has(id)) return;
  try {
    localStorage.setItem(GRANTED, JSON.stringify([...ids, id]));
  } catch {
    // The user is asked again next time.
  }
}

/** What each agent's plan has left. A page never asks for a login by itself, only a press does. */
export function useAgentUsage({ enabled = true }: { enabled?: boolean } = {}) {
  const call = useQuarnAction();
  const [usage, setUsage] = useState<Readings>(() => Object.fromEntries(cache));
  const [loading, setLoading] = useState(false);
  const [busy, setBusy] = useState<string | null>(null);
  const [refreshes, setRefreshes] = useState(0);
  const mounted = useRef(true);

  useEffect(() => {
    const copy = () => setUsage(Object.fromEntries(cache));
    mounted.current = true;
    listeners.add(copy);
    copy();
    return () => {
      mounted.current = false;
      listeners.delete(copy);
    };
  }, []);

  const readOne = useCallback(
    async (id: string, forced: boolean): Promise<AgentUsage | null> => {
      const query = { keychain: '1', ...(forced ? { refresh: '1' } : {}) };
      const path = `/local-agents/${encodeURIComponent(id)}/usage`;
      const answer = await call<AgentUsage>({ path, query }).catch(() => null);
      if (!answer?.ok || !answer.data) return null;
      if (answer.data.status === 'ok') grant(id);
      store(answer.data);
      return answer.data;
    },
    [call],
  );

  useEffect(() => {
    if (!enabled) return;
    let overtaken = false;
    const forced = refreshes > 0;
    const read = async () => {
      setLoading(cache.size === 0);
      const query = forced ? { refresh: '1' } : undefined;
      const answer = await call<{ usage?: AgentUsage[] }>({ path: '/local-agents/usage', query }).catch(
        () => null,
      );
      if (overtaken) return;
      const list = answer?.ok && Array.isArray(answer.data?.usage) ? answer.data.usage : [];
      for (const reading of list) store(reading);
      setLoading(false);
      for (const { id, status } of list) {
        if (overtaken) return;
        if (status === 'needs_permission' && granted().has(id)) await readOne(id, forced);
      }
    };
    void read();
    return () => {
      overtaken = true;
    };
  }, [enabled, refreshes, call, readOne]);

  const authorize = useCallback(
    async (id: string) => {
      setBusy(id);
      const reading = await readOne(id, true);
      if (mounted.current) setBusy(null);
      return reading;
    },
    [readOne],
  );

  const refresh = useCallback(() => {
    cache.clear();
    setRefreshes((count) => count + 1);
  }, []);

  return { usage, loading, busy, authorize, refresh };
}
