'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { AGENT_ORDER } from '@/common/agents/agent-catalogue';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { ModelChoice } from '@/src/components/agents/own-team.pure';
import { useOwnModelChoice } from '@/src/components/agents/use-default-model';
import { useDetectedAgents } from '@/src/components/agents/use-local-agents';
import {
  getChosenAgent,
  getProjectDir,
  getWorkType,
  setChosenAgent,
  setProjectDir,
  setWorkType,
} from './onboarding-prefs';
import { AuthorizeAgentStep } from './onboarding-steps/authorize-agent';
import { BrimletSignInStep } from './onboarding-steps/brimlet-sign-in';
import { ChooseAgentStep } from './onboarding-steps/choose-agent';
import { type Choices, ConfigureStep } from './onboarding-steps/configure';
import { ConnectAgentStep } from './onboarding-steps/connect-agent';
import { ConnectedStep } from './onboarding-steps/connected';
import { OnboardingStepIndicator } from './step-frame';
import { useAgentRegistration } from './use-agent-registration';

/** Leads from an agent tool on this computer, or none yet, to one that works for the user's account. */
export function OnboardingPage() {
  // Read once here and handed to both the choosing and the authorizing step, so the two go by the
  // same result, and a re-check made on the first step shows on the second.
  const detected = useDetectedAgents();
  // Index of the step on show, 0 to 5. Nothing clamps it: the first step gets no `onBack` and the
  // last gets neither handler, which keeps `go` within the range.
  const [at, setAt] = useState(0);
  // This is what the first render shows, before the stored choice is read in the effect below.
  const [agent, setAgent] = useState<string>(AGENT_ORDER[0]!);
  const [choices, setChoices] = useState<Choices>({ workType: 'app-builder', folder: null });
  // Null as long as the user hasn't touched the model, so that `known` shows through once it
  // arrives and never overwrites a choice made by hand.
  const [changed, setChanged] = useState<ModelChoice | null>(null);
  const known = useOwnModelChoice(toRoleAgent(agent));
  /** Settled once the agent is being connected with it. */
  const [model, setModel] = useState<ModelChoice>({});
  const { register: registerAgent, problem } = useAgentRegistration();
  // Gets a new identity whenever the agent or the settled model changes, and the sign-in step runs
  // it again on each new identity. That is why it takes `model` and not `changed`, which moves
  // with every pick.
  const register = useCallback(() => registerAgent(agent, model), [registerAgent, agent, model]);
  const page = useRef<HTMLDivElement>(null);

  // The page server has no storage to read them from.
  useEffect(() => {
    // A missing or unlisted stored agent comes back as null and falls to the first of the
    // catalogue.
    setAgent(getChosenAgent() ?? AGENT_ORDER[0]!);
    setChoices({ workType: getWorkType(), folder: getProjectDir() });
  }, []);

  // The button just pressed may vanish with its step, so focus goes to the page container, which
  // takes it from script thanks to its `tabIndex` of -1.
  const go = (step: number) => {
    setAt(step);
    page.current?.focus();
  };
  const choose = (id: string) => {
    // A model picked for one agent needn't exist for another, so it is dropped. Coming back and
    // choosing the same agent keeps it.
    if (id !== agent) setChanged(null);
    setAgent(id);
    setChosenAgent(id);
    go(1);
  };
  // Storage is written only for what the change names. Null is a real value for the folder: `{
  // folder: null }` clears the stored one, while `{ workType: 'general' }` leaves it alone.
  const change = (changes: Partial<Choices>) => {
    setChoices({ ...choices, ...changes });
    if (changes.workType) setWorkType(changes.workType);
    if (changes.folder !== undefined) setProjectDir(changes.folder);
  };
  const ways = { onBack: () => go(at - 1), onNext: () => go(at + 1) };
  return (
    <div ref={page} tabIndex={-1} className="mx-auto w-full max-w-3xl px-8 pt-8 pb-16 outline-none">
      <OnboardingStepIndicator at={at} />
      <div className="mt-10">
        {at === 0 ? <ChooseAgentStep detected={detected} onChoose={choose} /> : null}
        {at === 1 ? <AuthorizeAgentStep agent={agent} detected={detected} {...ways} /> : null}
        {at === 2 ? (
          <ConfigureStep
            agent={agent}
            choices={choices}
            model={changed ?? known}
            onModel={setChanged}
            onChange={change}
            onBack={ways.onBack}
            onNext={() => {
              // Set together with the step, so the connecting step already renders with a
              // `register` that carries this model. A pick by hand wins over the agent's own
              // choice.
              setModel(changed ?? known ?? {});
              ways.onNext();
            }}
          />
        ) : null}
        {at === 3 ? (
          <ConnectAgentStep agent={agent} folder={choices.folder} register={register} {...ways} />
        ) : null}
        {at === 4 ? <BrimletSignInStep register={register} problem={problem} {...ways} /> : null}
        {at === 5 ? <ConnectedStep agent={agent} workType={choices.workType} /> : null}
      </div>
    </div>
  );
}
