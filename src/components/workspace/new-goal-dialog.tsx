/*
 * Collects what a new goal needs and creates it for one project. What is entered lives in a draft
 * kept under a name with the project's id, laid over blank values, and the fields write single
 * changes into it. On submitting, the draft and the model in effect go to the function made by
 * newGoal; only after that succeeds are the lists refreshed and the draft cleared.
 */
import { useState } from 'react';
import { useDefaultModel } from '@/src/components/agents/use-default-model';
import { useRecentWork } from '@/src/components/common/recent-work';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { Field, Input, OptionalNumberInput, Textarea } from '@/src/components/kit';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { ModelField } from './model-field';
import { type GoalDraft, newGoal, SHORTEST_HEARTBEAT } from './standing-work';
import { WorkDialog } from './work-dialog';

/**
 * Each row is a field of the draft, its label and its placeholder. The first part serves as the
 * key for reading and writing the draft, so it must be a text field of GoalDraft. Of these three,
 * only the instructions are needed before the goal can be created.
 */
const TEXTS = [
  ['agentMessage', 'Instructions', 'What the agent should do first, and how'],
  ['description', 'Objective', 'What it is about'],
  ['successCriteria', 'Success criteria', 'How to tell that the goal is reached'],
] as const;

/**
 * Has no model, so that the dialog can tell "nothing chosen" from a choice.
 */
const BLANK: GoalDraft = {
  name: '',
  description: '',
  successCriteria: '',
  agentMessage: '',
  heartbeatIntervalMinutes: SHORTEST_HEARTBEAT,
};

export function NewGoalDialog({
  projectId,
  onCreated,
  onClose,
}: {
  projectId: string;
  onCreated: () => Promise<void>;
  onClose: () => void;
}) {
  const { status } = useBridgeStatus();
  // The initializer runs once, so the same function serves every attempt of this dialog. Calling
  // newGoal while rendering would make a new one each time.
  const [createGoal] = useState(() => newGoal(projectId));
  const usual = useDefaultModel();
  const { reloadTasks } = useRecentWork();
  const { shown: draft, set, clear } = useDialogChanges(`new goal ${projectId}`, BLANK);
  // The user's choice wins, then the usual default. The default isn't written into the draft, so
  // it may still arrive or change while nothing is chosen. With neither, the goal can't be
  // created.
  const model = draft.model ?? usual ?? undefined;
  // An emptied number field is stored as 0 and shown as empty again, and fractions are rounded:
  // 44.6 becomes 45.
  return (
    <WorkDialog
      title="New goal"
      description="An agent begins at once and goes on until the goal is reached."
      action="Create goal"
      ready={Boolean(draft.name.trim() && draft.agentMessage.trim() && model)}
      onClose={onClose}
      onCancel={clear}
      onSubmit={async () => {
        // The model is added here because the draft may lack it. When this rejects, the steps
        // below don't run, so the entered text is still there for another try.
        await createGoal({ ...draft, model }, status?.deviceId);
        reloadTasks();
        await onCreated();
        // Comes last, so the text is kept until the new goal has been created and the caller has
        // refreshed.
        clear?.();
      }}
    >
      <Field label="Name">
        {(control) => (
          <Input
            {...control}
            placeholder="More readers"
            value={draft.name}
            onChange={(event) => set({ name: event.target.value })}
          />
        )}
      </Field>
      {TEXTS.map(([field, label, placeholder]) => (
        <Field key={field} label={label}>
          {(control) => (
            <Textarea
              {...control}
              placeholder={placeholder}
              value={draft[field]}
              onChange={(event) => set({ [field]: event.target.value })}
            />
          )}
        </Field>
      ))}
      <ModelField model={model} onChange={(next) => set({ model: next })} />
      <Field
        label="Remind it every … minutes"
        hint="Each reminder is a task of its own. 30 minutes at least."
      >
        {(control) => (
          <OptionalNumberInput
            {...control}
            min={SHORTEST_HEARTBEAT}
            step={1}
            className="w-28"
            value={draft.heartbeatIntervalMinutes || undefined}
            onChange={(minutes = 0) => set({ heartbeatIntervalMinutes: Math.round(minutes) })}
          />
        )}
      </Field>
    </WorkDialog>
  );
}
