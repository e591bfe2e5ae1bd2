'use client';

import { useCallback, useEffect, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { FREE_MODEL_FALLBACK_VALUE, isFreeModel } from '@/src/constants/model-options';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface FreeModelState {
  /** "unknown": OpenCode's list can't be read here yet, so a model that it is known to have is taken. */
  status: 'idle' | 'loading' | 'none' | 'unknown' | 'found';
  value: string;
}

/** A model of OpenCode that costs nothing, for people who have no subscription. */
export function useFreeModel(enabled: boolean): FreeModelState & { check: () => void } {
  const call = useQuarnAction();
  const [state, setState] = useState<FreeModelState>({ status: 'idle', value: '' });
  const check = useCallback(async () => {
    setState({ status: 'loading', value: '' });
    const path = to('/local-agents/:agent/models', { agent: 'opencode' });
    const reply = await call({ path, query: { refresh: '1' } });
    const models = reply.data?.models;
    if (!models) return setState({ status: 'unknown', value: FREE_MODEL_FALLBACK_VALUE });
    const free = models.find(isFreeModel);
    setState(free ? { status: 'found', value: free.value } : { status: 'none', value: '' });
  }, [call]);
  useEffect(() => {
    if (enabled) void check();
  }, [enabled, check]);
  return { ...state, check };
}
