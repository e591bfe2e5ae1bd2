import { useCallback, useRef, useState } from 'react';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { connectToAccount, hasModels, makeDefaultAgent } from '@/src/components/agents/connect-to-account';
import type { ModelChoice } from '@/src/components/agents/own-team.pure';

/**
 * Tells the account of an agent, and has new work run on it. That takes a signed-in computer, so it is tried once more
 * after the sign-in; `problem` says why it still didn't work.
 */
export function useAgentRegistration() {
  const done = useRef<string | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const register = useCallback(async (detectorId: string, model: ModelChoice) => {
    const agent = toRoleAgent(detectorId);
    const wanted = JSON.stringify([agent, model]);
    if (done.current === wanted) return;
    setProblem(null);
    const known = await connectToAccount(agent, model);
    const isDefault = known.ok && (!(await hasModels(agent)) || (await makeDefaultAgent(agent, model)));
    if (isDefault) done.current = wanted;
    else {
      const why = known.ok ? 'Your team’s settings couldn’t be changed.' : known.reason;
      setProblem(`New work doesn’t run on ${roleAgentName(agent)} yet. ${why}`.trim());
    }
  }, []);
  return { register, problem };
}
