'use client';

import { useCallback } from 'react';
import type { AgentUsage } from '@/common/agents/detection';
import { to } from '@/common/daemon/routes';
import { texts } from '@/common/records/schema';
import { useBusy, useBusyWith } from '@/src/components/kit';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';
import { jsonOf, keepInBrowser, recall } from '@/src/quarn-client/remembered';
import { changeKept, keptData, useReload, useSharedRead } from '@/src/quarn-client/shared-read';

type Readings = Readonly<Record<string, AgentUsage>>;

const READ = 'local-agents/usage';
const GRANTED = 'quarn.usage.keychainGranted';
const NONE: Readings = {};

/** Agents whose login the user has let us read. Reading one brings up the system's own question. */
const granted = () => new Set(recall(GRANTED, jsonOf(texts())));

function grant(id: string): void {
  const ids = granted();
  if (!ids.has(id)) keepInBrowser(GRANTED, [...ids, id]);
}

async function readOne(id: string, isForced: boolean): Promise<AgentUsage | null> {
  const query = { keychain: '1', ...(isForced && { refresh: '1' }) };
  const path = to('/local-agents/:agent/usage', { agent: id });
  const { ok, data } = await askDaemon({ path, query });
  if (!ok) return null;
  if (data.status === 'ok') grant(id);
  changeKept<Readings>(READ, (known) => ({ ...known, [id]: data }));
  return data;
}

/** Set by a press: the next reading asks the tools themselves, and not what was kept of them. */
let isNextForced = false;

async function readAll(): Promise<Readings> {
  const isForced = isNextForced;
  isNextForced = false;
  const query = isForced ? { refresh: '1' } : undefined;
  const { usage: list } = await dataOf(askDaemon({ path: '/local-agents/usage', query }));
  const allowed = granted();
  const waiting = list.filter(({ id, status }) => status === 'needs_permission' && allowed.has(id));
  const readWaiting = async () => {
    for (const { id } of waiting) await readOne(id, isForced);
  };
  // The system may ask its question once more; all others show meanwhile.
  void readWaiting();
  const known = keptData<Readings>(READ) ?? NONE;
  const shown = list.map((reading) => (waiting.includes(reading) && known[reading.id]) || reading);
  return Object.fromEntries(shown.map((reading) => [reading.id, reading]));
}

/** What each agent's plan has left. A page never asks for a login by itself, only a press does. */
export function useAgentUsage({ enabled = true }: { enabled?: boolean } = {}) {
  const { data, error, loading } = useSharedRead<Readings>(enabled ? READ : null, readAll, {
    about: { kind: 'agent-tools' },
  });
  const readAgain = useReload(READ);
  const [busy, during] = useBusyWith();
  const authorize = useCallback((id: string) => during(id, readOne(id, true)), [during]);

  const [isRefreshing, refresh] = useBusy(() => {
    isNextForced = true;
    return readAgain();
  });

  return { usage: data ?? NONE, error, loading: loading || isRefreshing, busy, authorize, refresh };
}
