/*
 * Lets the user set the way of working, the model and an optional folder before the agent is
 * connected. It holds no state: each control reports its change to the page, which stores the
 * choices and passes them back as props. The model travels apart from the other choices because it
 * has a default that is still being looked up when the step opens. The step isn't ready until that
 * default or a pick of the user's is there; the folder never holds it back.
 */
import { FolderOpen } from 'lucide-react';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { ModelEffortPicker } from '@/src/components/agents/agent-model-picker';
import type { ModelChoice } from '@/src/components/agents/own-team.pure';
import { Button, Mono } from '@/src/components/kit';
import type { WorkType } from '@/src/components/onboarding/onboarding-prefs';
import { StepFrame } from '@/src/components/onboarding/step-frame';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * Shown in this order. `type` is the value that is stored and compared, so the labels can change
 * freely, but a type left out here couldn't be chosen.
 */
const WORK_TYPES: { type: WorkType; label: string; text: string }[] = [
  {
    type: 'app-builder',
    label: 'App Builder',
    text: 'Build & deploy full-stack apps — database, auth, storage, domains.',
  },
  {
    type: 'general',
    label: 'General',
    text: 'General coding assistance with Brimlet infra available on demand.',
  },
];

export interface Choices {
  workType: WorkType;
  /**
   * Null means that no folder is chosen, which is a valid end state for this step.
   */
  folder: string | null;
}

export function ConfigureStep({
  agent,
  choices: { workType, folder },
  model,
  onModel,
  onChange,
  onBack,
  onNext,
}: {
  /**
   * An id of the catalogue. The picker wants the role's form of it, so it goes through
   * `toRoleAgent`, as it does in the page when the agent's own model is looked up.
   */
  agent: string;
  choices: Choices;
  /** Null until it is known how the agent runs. */
  model: ModelChoice | null;
  /**
   * Gets the complete choice from the picker. The page keeps it as the user's own and from then on
   * prefers it to the default.
   */
  onModel: (model: ModelChoice) => void;
  /**
   * Names only what changed. The page merges it into the rest, so a key left out keeps its value,
   * while `folder: null` takes the folder away.
   */
  onChange: (changes: Partial<Choices>) => void;
  onBack: () => void;
  onNext: () => void;
}) {
  // A missing desktop API or a failing dialog ends without a path, just like a dialog that gives
  // none back.
  const chooseFolder = async () => {
    const chosen = await desktopApi()
      ?.selectFolder()
      .catch(() => null);
    // Without a path the earlier folder stays: closing the dialog must not clear it. Only the
    // "clear" button does that.
    if (chosen?.path) onChange({ folder: chosen.path });
  };
  // While `model` is null the picker below gets an empty choice to show, and `ready` keeps that
  // placeholder from being taken for the user's answer.
  return (
    <StepFrame
      title="Configure"
      text="Pick how you want to work. It decides where you begin."
      ready={model !== null}
      onBack={onBack}
      onNext={onNext}
    >
      <div className="space-y-6">
        <div role="radiogroup" aria-label="How you want to work" className="grid gap-3 sm:grid-cols-2">
          {WORK_TYPES.map(({ type, label, text }) => (
            <label
              key={type}
              className="relative rounded-lg border bg-raised p-4 transition-colors hover:border-input has-checked:border-primary has-focus-visible:outline-2 has-focus-visible:outline-ring has-checked:ring-1 has-checked:ring-primary"
            >
              <input
                type="radio"
                name="work-type"
                checked={workType === type}
                onChange={() => onChange({ workType: type })}
                className="sr-only"
              />
              <span className="block font-medium text-base">{label}</span>
              <span className="mt-0.5 block text-muted-foreground">{text}</span>
            </label>
          ))}
        </div>
        <ModelEffortPicker agent={toRoleAgent(agent)} choice={model ?? {}} onChange={onModel} />
        <section aria-label="Project directory">
          <h2 className="font-medium">Project directory (optional)</h2>
          <p className="mb-2 text-muted-foreground">
            Where your agent works. The teaching files are dropped here too. You can set this later in
            Workspace.
          </p>
          <div className="flex items-center gap-2">
            <Button size="sm" variant="outline" onClick={chooseFolder}>
              <FolderOpen aria-hidden="true" />
              Choose folder…
            </Button>
            {folder ? (
              <>
                <Mono className="truncate">{folder}</Mono>
                <Button size="xs" variant="link" onClick={() => onChange({ folder: null })}>
                  clear
                </Button>
              </>
            ) : null}
          </div>
        </section>
      </div>
    </StepFrame>
  );
}
