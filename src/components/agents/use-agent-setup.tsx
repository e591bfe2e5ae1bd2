'use client';

import dynamic from 'next/dynamic';
import { type ReactNode, useCallback, useState } from 'react';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import type { ModelChoice } from './own-team.pure';

/** It brings a terminal along, which most people need only once. */
const LocalAgentSetupDialog = dynamic(() =>
  import('./local-agent-setup-dialog').then((module) => module.LocalAgentSetupDialog),
);

/** A way to set an agent up from wherever it is missing. The caller draws `dialog`, where it outlives its menus. */
export function useAgentSetup({
  asDefault = true,
  onConnected,
}: {
  asDefault?: boolean;
  onConnected?: (agent: RoleAgent, choice: ModelChoice) => void;
} = {}): {
  /** Without an agent the user chooses one there. */
  setUp: (agent?: RoleAgent, becomesDefault?: boolean) => void;
  dialog: ReactNode;
} {
  const [wanted, setWanted] = useState<{ agent?: RoleAgent; asDefault: boolean } | null>(null);
  const setUp = useCallback(
    (agent?: RoleAgent, becomesDefault = asDefault) => setWanted({ agent, asDefault: becomesDefault }),
    [asDefault],
  );
  const dialog = wanted ? (
    <LocalAgentSetupDialog {...wanted} onConnected={onConnected} onClose={() => setWanted(null)} />
  ) : null;
  return { setUp, dialog };
}
