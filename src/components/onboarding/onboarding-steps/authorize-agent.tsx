/*
 * Lets the user sign in to the chosen agent with its own command, run in a terminal inside the
 * step, and then asks the desktop side whether that worked. The install and login buttons both
 * send their command through one terminal ref. The detection result from the page decides only on
 * the install notice and, for an agent without a login, on the terminal; the check asks for a
 * fresh detection and keeps its verdict here. That verdict changes the text beside the buttons and
 * doesn't hold back `onNext`.
 */
import { useRef, useState } from 'react';
import { AGENTS, installedWith } from '@/common/agents/agent-catalogue';
import { AgentMark } from '@/src/components/agents/agent-mark';
import {
  SetupCommand,
  SetupTerminal,
  type SetupTerminalHandle,
} from '@/src/components/agents/setup-terminal';
import { Button, Mono, Spinner } from '@/src/components/kit';
import { StepFrame } from '@/src/components/onboarding/step-frame';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import type { DetectedAgents } from './choose-agent';

/**
 * 'unknown' covers both an agent that isn't signed in and a check that failed, since the step
 * can't tell them apart for certain.
 */
type Check = 'idle' | 'checking' | 'ok' | 'unknown';

/** The agent's own sign-in, in its own words. What the check finds is advice: the user may always go on. */
export function AuthorizeAgentStep({
  agent,
  detected,
  onBack,
  onNext,
}: {
  /**
   * Must be a key of `AGENTS`: the catalogue entry is taken apart without a check.
   */
  agent: string;
  detected: DetectedAgents;
  onBack: () => void;
  onNext: () => void;
}) {
  const { name, loginCmd, authCheckCmd } = AGENTS[agent]!;
  // The program to install can be another one than the agent itself, so it keeps a name of its own
  // for the notice.
  const { installHint, name: program } = installedWith(agent);
  // Null while no terminal is rendered. The terminal stands whenever there is a login command or
  // the agent isn't installed, which are just the cases that show buttons for it.
  const terminal = useRef<SetupTerminalHandle>(null);
  const [check, setCheck] = useState<Check>('idle');
  // Undefined while detection has no data or doesn't list the agent. That counts as not installed,
  // so the notice and its install command show in doubt.
  const installed = detected.data?.find(({ id }) => id === agent)?.installed;
  const run = (command: string) => terminal.current?.run(command);

  const checkSignIn = async () => {
    setCheck('checking');
    // The command is only shown in the terminal. The verdict doesn't come from its output but from
    // the detection that follows.
    if (authCheckCmd) terminal.current?.show(authCheckCmd);
    // A missing API and a rejected call both end as undefined, so the check always moves on from
    // 'checking' and its button can be pressed again.
    const all = await quarnApi()
      ?.detectAgents()
      .catch(() => undefined);
    // Only an explicit `authed: true` gives 'ok'. False, a missing field and an agent that isn't
    // in the list all give 'unknown'.
    setCheck(all?.find(({ id }) => id === agent)?.authed === true ? 'ok' : 'unknown');
  };
  return (
    <StepFrame
      icon={<AgentMark agent={agent} size={24} />}
      title={`Authorize ${name}`}
      text={
        loginCmd
          ? `Sign in to ${name} in the terminal below using its own login. Brimlet never sees these credentials — your agent runs under your own account.`
          : `${name} needs no login of its own: it works with your Brimlet account.`
      }
      onBack={onBack}
      onNext={onNext}
    >
      <div className="space-y-4">
        {installed ? null : (
          <div className="space-y-2 rounded-md border border-warning/35 bg-warning/7 px-3 py-2.5">
            <p>
              {name} doesn't look installed.{' '}
              {loginCmd ? (
                <>
                  You can still try the login command, but you may need to install it first (
                  <Mono>{installHint}</Mono>).
                </>
              ) : (
                `Install ${program} first, which it works with.`
              )}
            </p>
            <SetupCommand command={installHint} onRun={run} />
          </div>
        )}
        {loginCmd ? (
          <div className="flex flex-wrap items-center gap-2">
            <Button size="sm" onClick={() => run(loginCmd)}>
              <span>
                Run login (<Mono>{loginCmd}</Mono>)
              </span>
            </Button>
            <Button size="sm" variant="outline" disabled={check === 'checking'} onClick={checkSignIn}>
              Check authentication
            </Button>
            <span role="status">
              {check === 'checking' ? <Spinner label="Checking…" /> : null}
              {check === 'ok' ? (
                <span className="text-success">✓ {name} responds — looks authenticated</span>
              ) : null}
              {check === 'unknown' ? (
                <span className="text-warning">
                  Couldn't confirm automatically — continue if you completed login.
                </span>
              ) : null}
            </span>
          </div>
        ) : null}
        {loginCmd || !installed ? <SetupTerminal ref={terminal} className="h-72" /> : null}
      </div>
    </StepFrame>
  );
}
