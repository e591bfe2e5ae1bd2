'use client';

import { useEffect } from 'react';
import type { BridgeStatus } from '@/common/bridge/bridge-types';
import { desktopApi } from './desktop-api';
import { useSharedRead } from './shared-read';
import { useQuarnAvailable } from './use-quarn';

/** This computer's connection to the cloud. Its state is pushed; its sign-in and counters are asked for. */
export function useBridgeStatus(refreshMs = 10_000) {
  const available = useQuarnAvailable();
  const { data, reload } = useSharedRead<BridgeStatus>(
    available ? 'bridge status' : null,
    async () => (await desktopApi()?.bridgeGetStatus()) ?? null,
    { about: { kind: 'bridge' }, refreshMs },
  );
  useEffect(() => desktopApi()?.onBridgeStateChange(reload), [reload]);
  return { status: data, reload };
}
