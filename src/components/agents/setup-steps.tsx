'use client';

import { Check, Gift } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { AGENTS, installedWith } from '@/common/agents/agent-catalogue';
import { type RoleAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import type { LocalAgent } from '@/common/agents/detection';
import { prettyModelName } from '@/common/agents/model-names.pure';
import type { AgentTool } from '@/common/agents/tools/agent-tool';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, ErrorNote, InlineStatus, Spinner, type useBusyWith } from '@/src/components/kit';
import { effortsFor, freeModelLabel, modelRow } from '@/src/constants/model-options';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { AgentMark } from './agent-mark';
import { DEFAULT_MODEL_LABEL, ModelEffortPicker } from './agent-model-picker';
import { connectToAccount, hasModels, makeDefaultAgent } from './connect-to-account';
import type { ModelChoice } from './own-team.pure';
import { SetupCommand, SetupTerminal, type SetupTerminalHandle } from './setup-terminal';
import { useOwnModelChoice } from './use-default-model';
import { useFreeModel } from './use-free-model';
import { useAgentModels } from './use-local-agents';
import { whyNotFound } from './why-not-found';

type Step = 'install' | 'login' | 'connect';

/**
 * Only a definite false leads to the sign-in. Where the sign-in state is unknown, the connect step
 * comes first and says that it couldn't be confirmed, with a way back to the login.
 */
function firstStep(found: LocalAgent | undefined): Step {
  if (!found?.installed) return 'install';
  return found.authed === false ? 'login' : 'connect';
}

/** What a button does that takes a moment. */
export type SetupWork = 'look' | 'go on' | 'connect';

/** Brings one agent from where it stands on this computer to the account. */
export function AgentSetupSteps({
  agent,
  found,
  asDefault,
  free,
  working: [busy, during],
  onBack,
  onConnected,
}: {
  agent: RoleAgent;
  found: LocalAgent | undefined;
  asDefault: boolean;
  /** Without a subscription, on a model that costs nothing. */
  free: boolean;
  /**
   * Comes from the caller as a pair: busy names the work under way and locks the buttons, during
   * is handed its name and the promise already started.
   */
  working: ReturnType<typeof useBusyWith<SetupWork>>;
  onBack?: () => void;
  onConnected: (result: { isDefault: boolean; choice: ModelChoice }) => void;
}) {
  // Relies on the catalogue having an entry for each agent that can be passed in; without one,
  // reading the name below would throw.
  const entry = AGENTS[toDetectorId(agent)]!;
  // Worked out once, on mount. A later change of found doesn't move the step; from then on go
  // does.
  const [step, setStep] = useState(() => firstStep(found));
  const known = useOwnModelChoice(agent);
  const [changed, setChanged] = useState<ModelChoice | null>(null);
  // What was picked here wins over what was known. Null means that no choice is there yet and
  // holds the connect button back, while an empty object counts as a choice.
  const choice = changed ?? known;
  const [error, setError] = useState<string | null>(null);
  /** What the last look found, while the step still tells how to install it. */
  const [isInstalled, setInstalled] = useState(false);
  // Stays off during the install step, when there is no program yet whose models could be asked
  // for.
  const freeModel = useFreeModel(free && step !== 'install');
  const { name } = entry;

  const go = (next: Step) => {
    setError(null);
    setStep(next);
  };
  /** What the computer says now, not what was known when the dialog opened. */
  const look = async () => {
    setError(null);
    const all = await quarnApi()
      ?.detectAgents()
      .catch(() => undefined);
    return all ? all.find(({ id }) => id === entry.id) : null;
  };
  // Returns the agent only if it is installed. The other ways out set an error and return
  // undefined, so callers need no message of their own.
  const findInstalled = async () => {
    setInstalled(false);
    const now = await look();
    // Null has to be caught before the next test, which would otherwise treat a failed look as a
    // missing program and explain the wrong thing.
    if (now === null) {
      setError('The agents of this computer couldn’t be looked for. Check again.');
    } else if (!now?.installed) {
      setError(await whyNotFound(entry.id));
    } else return now;
  };
  // Stays on the install step and only turns the success line on, whereas afterInstall moves on.
  const recheck = async () => setInstalled(Boolean(await findInstalled()));
  const afterInstall = async () => {
    const now = await findInstalled();
    // Stricter than firstStep: straight after an install, an unknown sign-in state leads to the
    // login too. An agent without a login command skips that step, as there would be nothing to
    // run.
    if (now) go(now.authed === true || !entry.loginCmd ? 'connect' : 'login');
  };
  const connect = async () => {
    // Looks again, since the sign-in happened in the terminal after the last detection. Only a
    // definite false stops here; a failed look or an unknown state goes through, so that a tool
    // which can't report its sign-in can still be connected.
    if (step === 'login' && (await look())?.authed === false) {
      return setError(`${name} says that it isn’t signed in yet. Finish the sign-in above, then try again.`);
    }
    const chosen = free ? { model: freeModel.value } : (choice ?? {});
    const reply = await connectToAccount(agent, chosen);
    // The order matters: the agent must be connected before it can become the default, and its
    // models are asked for only if that is wanted. If one of the later steps returns false, the
    // connection still counts and onConnected reports isDefault as false.
    const isDefault =
      reply.ok && asDefault && (await hasModels(agent)) && (await makeDefaultAgent(agent, chosen));
    if (reply.ok) onConnected({ isDefault, choice: chosen });
    else setError(reply.reason || `${name} couldn’t be connected. Try again.`);
  };

  // The free model has precedence over the picker. With neither free nor asDefault nothing is
  // shown, and the choice already known goes along unseen.
  const how = free ? (
    <FreeModelNotice {...freeModel} />
  ) : asDefault ? (
    <ModelEffortPicker agent={agent} choice={choice ?? {}} onChange={setChanged} />
  ) : null;
  // An unread model list, status "unknown", doesn't block: the notice names the model and says
  // that the check is still open. "none" and "loading" do, as there is no confirmed model to
  // connect with.
  const hasChoice = free ? freeModel.status !== 'none' && freeModel.status !== 'loading' : choice !== null;
  const stuck = busy !== null || !hasChoice;
  const back = onBack ? (
    <Button variant="ghost" disabled={busy !== null} onClick={onBack}>
      Other agents
    </Button>
  ) : null;

  // The version is cut down to its first number with a dot and what follows up to a space, so
  // "tool 1.2.3 (beta)" shows as "1.2.3". A text without such a number shows nothing.
  if (step === 'connect') {
    return (
      <div className="space-y-4">
        <div className="flex items-center gap-3 rounded-lg border bg-surface p-3.5">
          <AgentMark agent={agent} size={32} />
          <div className="min-w-0 flex-1">
            <p className="font-medium">
              {/* Some print their name with it, which stands here already. */}
              {name}{' '}
              <span className="font-normal text-faint text-xs">{found?.version?.match(/\d+\.\S+/)?.[0]}</span>
            </p>
            <p className="text-muted-foreground">
              {found?.authed === true
                ? 'Installed and signed in on this computer.'
                : 'Installed. We could not confirm the sign-in automatically — connect anyway if you completed it.'}
            </p>
          </div>
          {entry.loginCmd && found?.authed !== true ? (
            <Button size="sm" variant="outline" disabled={busy !== null} onClick={() => go('login')}>
              Sign in
            </Button>
          ) : null}
        </div>
        {how}
        {error ? <ErrorNote reason={error} /> : null}
        <div className="flex items-center gap-2">
          <Button disabled={stuck} loading={busy === 'connect'} onClick={() => during('connect', connect())}>
            {free ? 'Start using the free model' : `Connect ${name} to Brimlet`}
          </Button>
          {back}
        </div>
        <p className="text-muted-foreground text-xs">
          Saves this agent to your Brimlet account{asDefault ? ' and makes it your default' : null}. No
          credentials are stored — only which agent you use.
        </p>
      </div>
    );
  }
  // The key mounts the commands anew when the step changes, so the login gets its own terminal
  // component instead of the one used for installing.
  return (
    <div className="space-y-4">
      <Commands key={step} step={step} entry={entry} free={free} />
      {step === 'login' ? how : null}
      {step === 'install' && isInstalled ? (
        <InlineStatus live status="success" label={`${name} is installed on this computer.`} />
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
      <div className="flex items-center gap-2">
        {step === 'install' ? (
          <>
            <Button
              disabled={busy !== null}
              loading={busy === 'go on'}
              onClick={() => during('go on', afterInstall())}
            >
              I've installed it
            </Button>
            <Button
              variant="outline"
              disabled={busy !== null}
              loading={busy === 'look'}
              onClick={() => during('look', recheck())}
            >
              Re-check
            </Button>
          </>
        ) : (
          <Button disabled={stuck} loading={busy === 'connect'} onClick={() => during('connect', connect())}>
            I've signed in — connect
          </Button>
        )}
        {back}
      </div>
    </div>
  );
}

/** The commands of one step, with a terminal to run them in. */
function Commands({ step, entry, free }: { step: 'install' | 'login'; entry: AgentTool; free: boolean }) {
  const terminal = useRef<SetupTerminalHandle>(null);
  // The terminal is mounted below the commands, so its handle is read at the click; while there is
  // none, a click does nothing.
  const run = (command: string) => terminal.current?.run(command);
  const { name, requiredPlan, loginCmd, preLoginCommand } = entry;
  // May be another catalogue entry, when this agent runs on that one's program. The install hint
  // and guide then come from there, while plan and login commands stay those of the agent itself.
  const installed = installedWith(entry.id);
  // Only the title is lower-cased, so the name keeps its spelling: for an agent called Foo,
  // at('Install', 1) gives "Step 1 of 3 — install Foo" when free and "Install Foo" otherwise. Step
  // 3 is the connect card, which has no such title.
  const at = (title: string, number: number) =>
    free ? `Step ${number} of 3 — ${title.toLowerCase()} ${name}` : `${title} ${name}`;
  const plan = requiredPlan ? `You'll sign in with a ${requiredPlan} account.` : null;
  return (
    <>
      {step === 'install' ? (
        <Explained title={at('Install', 1)} plan={plan}>
          Run this in the terminal below, or follow the{' '}
          <button
            type="button"
            className="bm-focus rounded-sm text-link hover:underline"
            onClick={() => openExternalUrl(installed.installUrl)}
          >
            install guide
          </button>
          .{installed === entry ? null : ` ${name} works with the program of ${installed.name}.`}
        </Explained>
      ) : (
        <Explained title={at('Sign in to', 2)} plan={plan}>
          {free
            ? `Run this, then pick a provider that offers free models when ${name} asks, and finish the sign-in in your browser. Brimlet never sees those credentials.`
            : `This opens ${name}'s own login. Brimlet never sees the credentials.`}
        </Explained>
      )}
      {step === 'install' ? (
        <SetupCommand command={installed.installHint} onRun={run} />
      ) : (
        <>
          {preLoginCommand ? <SetupCommand {...preLoginCommand} onRun={run} /> : null}
          <SetupCommand command={loginCmd} onRun={run} />
        </>
      )}
      <SetupTerminal ref={terminal} className="h-48" />
    </>
  );
}

const Explained = ({
  title,
  plan,
  children,
}: {
  title: string;
  plan: string | null;
  children: ReactNode;
}) => (
  <div>
    <h3 className="font-medium text-base">{title}</h3>
    <p className="text-muted-foreground">
      {children} {plan}
    </p>
  </div>
);

/**
 * Idle looks the same as loading, so the notice doesn't name a model before the check has begun.
 * The re-check is offered for "none", the answer that a new sign-in with another provider can
 * change.
 */
function FreeModelNotice({ status, value, check }: ReturnType<typeof useFreeModel>) {
  return (
    <section aria-label="Free model" className="rounded-lg border bg-surface p-3.5">
      <h3 className="mb-1 flex items-center gap-2 font-medium">
        <Gift aria-hidden="true" className="size-4 text-success" />
        Free model
      </h3>
      {status === 'idle' || status === 'loading' ? (
        <Spinner label="Checking which free models OpenCode has…" />
      ) : status === 'none' ? (
        <>
          <p className="mb-2 text-muted-foreground">
            OpenCode answered, but none of its models are free ones. Sign in again and choose a provider that
            offers free models, then re-check.
          </p>
          <Button size="xs" variant="outline" onClick={check}>
            Re-check
          </Button>
        </>
      ) : (
        <p className="text-muted-foreground">
          Brimlet will use <strong className="text-foreground">{freeModelLabel(value)}</strong> for your
          tasks. Change it any time from the model picker.
          {status === 'unknown'
            ? " We couldn't read OpenCode's model list on this computer yet — finish the sign-in and it will confirm itself."
            : null}
        </p>
      )}
    </section>
  );
}

/**
 * A value that isn't among the options is shown as it is, so a stored effort that the list lacks
 * doesn't disappear from the summary.
 */
const labelIn = (options: readonly { value: string; label: string }[], value: string) =>
  options.find((option) => option.value === value)?.label ?? value;

/**
 * Shows the result that onConnected reported. Model and effort appear only for a new default,
 * since otherwise new tasks don't run on this agent by themselves.
 */
export function AgentConnectedSummary({
  agent,
  isDefault,
  choice: { model, effort },
  onClose,
}: {
  agent: RoleAgent;
  isDefault: boolean;
  choice: ModelChoice;
  onClose: () => void;
}) {
  const { name } = AGENTS[toDetectorId(agent)]!;
  const { models } = useAgentModels(agent);
  const listed = models.find(({ value }) => value === model);
  // The model may be absent from the list, for instance while that is still empty; its name is
  // then derived from the value. An empty label falls through to the default label below.
  const modelLabel = listed ? modelRow(listed.label, listed.description).label : prettyModelName(model ?? '');
  // Without an effort the second entry is empty and gets filtered out before the join, so no
  // separator is left dangling.
  const runs = [
    `Model: ${modelLabel || DEFAULT_MODEL_LABEL}`,
    effort && `Effort: ${labelIn(effortsFor(agent), effort)}`,
  ];
  return (
    <>
      <div role="status" className="flex items-start gap-3 rounded-lg border bg-surface p-4">
        <AgentMark agent={agent} size={32} />
        <div className="min-w-0 flex-1">
          <p className="font-medium text-base">
            {name} {isDefault ? 'is now your default agent' : 'is connected to your Brimlet account'}
          </p>
          <p className="text-muted-foreground">
            {isDefault
              ? 'New tasks run on it unless you pick another one.'
              : 'Your default agent is unchanged — switch any time from the model picker.'}
          </p>
          {isDefault ? (
            <p className="mt-1 text-muted-foreground text-xs">{runs.filter(Boolean).join(' · ')}</p>
          ) : null}
        </div>
        <Check aria-hidden="true" className="size-5 text-success" />
      </div>
      <div className="mt-4 flex justify-end">
        <Button autoFocus onClick={onClose}>
          Done
        </Button>
      </div>
    </>
  );
}
