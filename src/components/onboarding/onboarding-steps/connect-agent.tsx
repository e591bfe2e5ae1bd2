/*
 * Connects the chosen agent as one step of the onboarding and shows what came of it. The
 * connection starts by itself on mount; its answer goes into `result`, and the step is drawn from
 * that answer: a checklist on success, a note when the agent isn't installed, or an error with a
 * retry. A good answer is also told to the account through `register`, unless the agent was found
 * to be missing. The retry buttons run the same `connect` again, so `result` holds the latest
 * answer and the way on depends on it.
 */
import { useEffectEvent, useLayoutEffect, useState } from 'react';
import { AGENTS, installedWith } from '@/common/agents/agent-catalogue';
import type { ConnectResult } from '@/common/agents/detection';
import { messageOf } from '@/common/text/error-message.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { Button, cn, ErrorNote, Mono, Spinner, useBusy } from '@/src/components/kit';
import { StepFrame } from '@/src/components/onboarding/step-frame';
import { quarnApi } from '@/src/quarn-client/desktop-api';

/**
 * Gives a failure that arises here the same shape as an answer from `connectAgent`, so the step
 * has one kind of result to draw. The code matters: 'not_connected' brings up the daemon notice,
 * any other code the plain error note.
 */
const failed = (code: string, message: string): ConnectResult => ({ ok: false, error: { code, message } });

/**
 * One line of the checklist. The label also serves as the React key, so no two rows may share one.
 */
interface Row {
  label: string;
  /**
   * False turns the ✓ into a warning mark but doesn't hold the user back: `ready` looks at the
   * answer as a whole, not at the rows.
   */
  fine: boolean;
  detail?: string;
}

/** What was put on this computer, and whether each of it is as it should be. */
function checklist({ cli, teaching, sessionFile }: ConnectResult & { ok: true }): Row[] {
  // The CLI row is fine only when `inAppPathReady` is exactly true, so a missing value counts as
  // not ready. A known version wins over the error and the note: a CLI with version 1.2 whose path
  // isn't ready shows the warning mark beside “brimlet 1.2 at …”. Without a version the text falls
  // back to the error, then the note, then the bare path.
  return [
    {
      label: 'Install the brimlet CLI on PATH',
      fine: cli.installed && cli.inAppPathReady === true,
      detail: cli.version
        ? `brimlet ${cli.version} at ${cli.binPath}`
        : (cli.error ?? cli.note ?? cli.binPath),
    },
    {
      label:
        teaching.kind === 'skill'
          ? 'Install the Brimlet Skill (teaching layer)'
          : 'Install the Brimlet AGENTS.md teaching layer',
      fine: !teaching.error,
      detail: teaching.error ?? teaching.to,
    },
    {
      label: 'Write the Brimlet session handshake',
      fine: sessionFile !== '',
      detail: sessionFile,
    },
  ];
}

/**
 * Mounting is enough to start the connection; there is no button for the first try. Continue opens
 * once the run has ended with a good answer for an agent that isn't known to be missing, while
 * Back stays open throughout.
 */
export function ConnectAgentStep({
  agent,
  folder,
  register,
  onBack,
  onNext,
}: {
  /**
   * Must be a key of `AGENTS`. The `!` below only quiets the type checker, so an unknown id would
   * throw while rendering.
   */
  agent: string;
  /**
   * Null means that no folder was chosen and is handed to `connectAgent` as undefined.
   */
  folder: string | null;
  /** Tells the account. */
  register: () => Promise<void>;
  onBack: () => void;
  onNext: () => void;
}) {
  // Null until the first answer. A retry doesn't clear it, so an earlier checklist stays in view
  // under the spinner, while the error notes are hidden by their own `!connecting` checks.
  const [result, setResult] = useState<ConnectResult | null>(null);
  const { name } = AGENTS[agent]!;
  // Only an explicit false counts as missing; an answer without `detected` passes as installed.
  // The checklist and the note about the missing agent can stand together, because the answer
  // itself is still ok.
  const isMissing = result?.ok === true && result.detected?.installed === false;

  const [connecting, connect] = useBusy(async () => {
    const api = quarnApi();
    // A rejected call is turned into an answer here, so `setResult` runs in that case too. The
    // catch covers `connectAgent` alone, not the later `register`.
    const answer = api
      ? await api
          .connectAgent(agent, folder ?? undefined)
          .catch((error) => failed('internal', messageOf(error)))
      : failed('not_connected', "Brimlet Code isn't available.");
    // Stored before the account is told, so the checklist can appear while `register` is still
    // under way.
    setResult(answer);
    // The agent works without the account knowing of it. What is wrong there is told after the sign-in.
    if (answer.ok && answer.detected?.installed !== false) await register();
  });
  // Lets the effect below call the latest `connect` without naming it as a dependency. As a
  // dependency, a new function from a later render would start the connection again.
  const begin = useEffectEvent(connect);
  // Runs once for each mount. Another `agent` or `folder` given to a mounted step doesn't connect
  // by itself; it is used at the next retry.
  useLayoutEffect(() => void begin(), []);

  return (
    <StepFrame
      icon={<AgentMark agent={agent} size={24} />}
      title={`Connect ${name} to Brimlet`}
      text={
        <>
          Installing the <Mono>brimlet</Mono> CLI, dropping the teaching files, and writing the session so
          your agent can run <Mono>brimlet</Mono> commands.
        </>
      }
      ready={!connecting && result?.ok === true && !isMissing}
      onBack={onBack}
      onNext={onNext}
    >
      {connecting ? <Spinner label="Connecting…" className="mb-3" /> : null}
      {result?.ok ? (
        <ul className="divide-y rounded-lg border bg-raised">
          {checklist(result).map(({ label, fine, detail }) => (
            <li key={label} className="flex gap-3 px-4 py-3">
              <span className={cn('w-4 text-center font-semibold', fine ? 'text-success' : 'text-warning')}>
                {fine ? '✓' : '!'}
              </span>
              <div className="min-w-0">
                <p>{label}</p>
                {detail ? (
                  <p className="truncate text-muted-foreground text-xs" title={detail}>
                    {detail}
                  </p>
                ) : null}
              </div>
            </li>
          ))}
        </ul>
      ) : null}
      {isMissing && !connecting ? (
        <ErrorNote
          className="mt-3"
          reason={`${name} isn’t installed on this computer, so nothing can run on it yet. Install it with “${installedWith(agent).installHint}”, or go back and choose another agent.`}
          onRetry={() => void connect()}
        />
      ) : null}
      {result && !result.ok && !connecting ? (
        result.error.code === 'not_connected' ? (
          <div
            role="alert"
            className="flex items-center gap-3 rounded-md border border-warning/35 bg-warning/7 px-3 py-2.5"
          >
            <p className="flex-1">
              The Brimlet Code daemon isn't running yet, so the session can't be written. It starts with the
              desktop app — try again in a moment.
            </p>
            <Button size="xs" variant="outline" onClick={() => void connect()}>
              Retry
            </Button>
          </div>
        ) : (
          <ErrorNote reason={result.error.message || 'Connect failed.'} onRetry={() => void connect()} />
        )
      ) : null}
    </StepFrame>
  );
}
