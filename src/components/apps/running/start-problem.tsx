'use client';

import { Undo2 } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import { listedLabel } from '@/common/apps/restore-point';
import { messageOf } from '@/common/text/error-message.pure';
import ModelPicker from '@/src/components/agents/local-agent-models';
import { AskToFix } from '@/src/components/apps/ask-to-fix';
import { useRestorePoints } from '@/src/components/apps/restore-points';
import { useLogEnd } from '@/src/components/common/use-log-end';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { Button, Card, ErrorNote, FoldSummary, LEAVING, useTry } from '@/src/components/kit';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { explainPreviewError } from './preview-error.pure';
import type { DevServerHandle, MissingRuntime } from './use-dev-server';

/** Why an app doesn't start on this computer, and what can be done about it. */
export function StartProblem({
  projectId,
  failure,
  cwd,
  onAsk,
  onRestored,
}: {
  projectId: string;
  failure: DevServerHandle['failure'];
  /** The app's folder. */
  cwd: string | null;
  /** Asks the agent that works on the app. */
  onAsk: (text: string) => void;
  /** The app is as it was before. */
  onRestored: () => void;
}) {
  // Without a failure the empty text yields a stock message and no remedies. That is never drawn,
  // as the component returns null below, but the hooks in between need values on each render.
  const { message, remedies, detail } = explainPreviewError(failure?.message ?? '');
  // The reason comes last, below all that went well.
  const end = useLogEnd<HTMLPreElement>(detail);
  // “undo” is among the remedies only where the detail looks like a broken build; a network
  // failure isn't helped by older files.
  const canUndo = remedies.includes('undo');
  // Passing null keeps restore points from being looked up where undoing wouldn't help, while the
  // hook itself is still called on each render, as React requires.
  const { last, returning, goTo } = useRestorePoints(canUndo ? cwd : null, onRestored);
  // This must stay below the hooks: returning earlier would change how many of them run once a
  // failure comes or goes.
  if (!failure) return null;
  if (failure.missingRuntime) {
    return (
      <>
        <ErrorNote className="w-full" reason={message} />
        <RuntimeInstallCard
          projectId={projectId}
          runtime={failure.missingRuntime}
          tool={failure.missingTool}
        />
      </>
    );
  }
  // The undo button needs both a broken build and a point to return to. Without such a point, only
  // asking the agent is left.
  const before = canUndo ? last : undefined;
  // Made once and placed in one of two spots below. Their conditions on `remedies` exclude each
  // other, so the ref in `end` belongs to a single element at a time.
  const log = (
    <pre
      {...end}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its end is reached by keyboard, too
      tabIndex={0}
      className="max-h-64 overflow-auto whitespace-pre-wrap break-words rounded-md bg-muted px-3 py-2 text-muted-foreground text-xs"
    >
      {detail}
    </pre>
  );
  // “Module not found” in the detail gives the build message, the log in the open, and the
  // buttons. A detail with `EAI_AGAIN` gives the advice to check the connection, the log folded
  // away and no buttons. A folded log has no height to scroll in, so it is scrolled to its end
  // when it is opened.
  return (
    <div className="flex w-full flex-col gap-2">
      <ErrorNote reason={message} />
      {detail && remedies.length > 0 ? log : null}
      {detail && remedies.length === 0 ? (
        // What helps is said above; the log is for those who want to know more.
        <details
          className="group"
          onToggle={() => end.ref.current?.scrollTo(0, end.ref.current.scrollHeight)}
        >
          <FoldSummary className="text-muted-foreground text-xs">What it printed</FoldSummary>
          <div className="mt-2">{log}</div>
        </details>
      ) : null}
      {remedies.length > 0 ? (
        <div className="flex justify-center gap-2">
          {before ? (
            <Button
              size="sm"
              variant="outline"
              title={`Back to before ${listedLabel(before.label)}`}
              onClick={() => void goTo(before.ref)}
              loading={returning !== null}
              icon={<Undo2 aria-hidden="true" />}
            >
              Undo the last change
            </Button>
          ) : null}
          <AskToFix problem="This app doesn’t start on this computer." said={detail} onAsk={onAsk} />
        </div>
      ) : null}
    </div>
  );
}

/**
 * The request is the whole task the agent receives, so it has to make sense without the page it
 * was sent from. The `Record` type demands an entry for each `MissingRuntime`, so a new runtime
 * can't be forgotten here.
 */
const RUNTIMES: Record<MissingRuntime, { label: string; request: string }> = {
  node: {
    label: 'Node.js',
    request:
      "This computer doesn't have Node.js (and npm) installed, so this app's dev server can't run yet. Detect the operating system and install Node.js using whatever is the right method for it — e.g. Homebrew on macOS, winget on Windows, apt on Linux — then confirm `node -v` and `npm -v` both work.",
  },
  python: {
    label: 'Python',
    request:
      "This computer doesn't have Python 3 installed, so this app's dev server can't run yet. Detect the operating system and install Python 3 using whatever is the right method for it — e.g. Homebrew on macOS, the official installer or winget on Windows, apt on Linux — then confirm `python3 -V` and `python3 -m pip --version` both work.",
  },
};

/**
 * For a tool called pnpm the label is “pnpm” and the suggested command `npm install -g pnpm`. The
 * text takes it for granted that Node.js is there, so it suits only a missing package manager.
 */
const managerRequest = (tool: string) => ({
  label: tool,
  request: `This computer has Node.js but not ${tool}, which this app's packages are installed with, so its dev server can't run yet. Install ${tool} the way that suits this computer — e.g. \`npm install -g ${tool}\` — then confirm \`${tool} --version\` works.`,
});

/** Has an agent install what an app needs to run, and goes where it tells how that went. */
export function RuntimeInstallCard({
  projectId,
  runtime,
  tool,
}: {
  projectId: string;
  /**
   * Still required when `tool` is given, although the wording then comes from the tool alone.
   */
  runtime: MissingRuntime;
  /** The package manager that is missing, where Node.js itself is there. */
  tool?: string;
}) {
  const router = useRouter();
  const { agentType, model, effort } = usePmRunOn(projectId);
  // Null means that nobody has picked yet, so the choice keeps following the project's own setting
  // when that arrives or changes.
  const [picked, pick] = useState<string | null>(null);
  // The tool goes first: asking for Node.js where only its package manager is missing would have
  // the agent install the wrong thing.
  const { label, request } = tool ? managerRequest(tool) : RUNTIMES[runtime];
  // A model picked here wins over the project's. As long as neither is known the value is an empty
  // string, which goes to both the picker and the new conversation.
  const runOn = picked ?? (agentType ? localAgentModelValue(agentType, model, effort) : '');

  // Failures are caught and returned as text, which the card shows under its buttons. The label
  // names what is being tried.
  const [sending, send, error] = useTry(`Installing ${label}`, async () => {
    try {
      // The conversation is started first and its result is where the router goes, so a failed
      // start leaves the user on this page with the button to try again.
      router.push(await startAppConversation({ projectId, task: request, model: runOn }));
      return LEAVING;
    } catch (reason) {
      return `Couldn't send that. ${messageOf(reason)}`;
    }
  });
  // The button and the picker share `sending`: the model can't be changed while the request that
  // carries it is on its way.
  return (
    <Card className="flex w-full flex-col items-start gap-3 p-4">
      <p>
        Want an AI agent to install {label} for you? It checks this computer's OS and uses the right command.
      </p>
      <div className="flex flex-wrap items-center gap-2">
        <Button size="sm" onClick={send} loading={sending}>
          {sending ? 'Sending…' : `Ask AI agent to install ${label}`}
        </Button>
        <ModelPicker
          compact
          withCloud={false}
          label="Who installs it"
          selectedModel={runOn}
          disabled={sending}
          onModelChange={pick}
        />
      </div>
      {error ? <ErrorNote compact reason={error} /> : null}
    </Card>
  );
}
