'use client';

import { useEffect, useState } from 'react';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { isManagedAgent, type RoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentModelOption } from '@/common/agents/detection';
import {
  getProviderImageFromGatewayModelId,
  getProviderSlugFromGatewayModelId,
} from '@/common/agents/model-names.pure';
import type { ToolModel } from '@/common/agents/tools/agent-tool';
import { Button, Field, Input, Select, type SelectOption, StatusPill } from '@/src/components/kit';
import {
  CUSTOM_MODEL,
  effortsForModel,
  modelListNote,
  modelRow,
  requiresExplicitModel,
} from '@/src/constants/model-options';
import type { ModelChoice } from './own-team.pure';
import { ProviderAvatar } from './provider-avatar';
import { useAgentModels } from './use-local-agents';

/** A list has no row without a value. */
const DEFAULT = '__default__';
/**
 * Shown for the `DEFAULT` row, which stands for an empty model towards the caller.
 */
export const DEFAULT_MODEL_LABEL = 'Default — let the CLI choose';

/** The model that an agent runs: one that its tool reports here, or any that is written by hand. */
export function AgentModelPicker({
  agent,
  value = '',
  onChange,
  label = 'Model',
}: {
  agent: RoleAgent;
  /**
   * The caller owns the value and must pass back what `onChange` reports. Empty means that no
   * model is chosen.
   */
  value?: string;
  onChange: (model: string) => void;
  label?: string;
}) {
  const { models, loading } = useAgentModels(agent);
  // True while the user writes a name by hand. It is kept apart from the value because the value
  // alone can't tell: an empty one could mean the default or a name not yet begun.
  const [custom, setCustom] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another agent has another list
  useEffect(() => setCustom(false), [agent]);
  const chosen = value.trim();
  const listed = models.some((model) => model.value === chosen);
  // Holds once loading is over and nothing came. Until then an empty list means nothing yet.
  const noList = !loading && models.length === 0;
  // Waits for the list, so the warning doesn't flash up while the models are still being asked
  // for.
  const needsOne = requiresExplicitModel(agent) && !chosen && !loading;
  const hint = needsOne
    ? `${roleAgentName(agent)} can’t work until a model is chosen here.`
    : modelListNote(agent);
  // The text field appears when there is no list, when the user asked for it, or when the chosen
  // model isn't in a list that has arrived. The check on the length matters while loading: a saved
  // "gpt-5" would otherwise open the text field and jump to the list a moment later.
  const byHand = noList || custom || (Boolean(chosen) && !listed && models.length > 0);
  if (byHand) {
    return (
      <Field label={label} hint={hint}>
        {(control) => (
          <div className="flex gap-2">
            <Input
              {...control}
              autoFocus={custom}
              className="font-mono text-xs"
              placeholder={noList ? 'provider/model (optional)' : 'Exact model name'}
              value={value}
              onChange={({ target }) => {
                // On its way a name can be empty, or that of another model.
                setCustom(true);
                // Passed on as typed, spaces included; trimming is done for the comparison with
                // the list only.
                onChange(target.value);
              }}
            />
            {noList ? null : (
              <Button
                variant="ghost"
                size="sm"
                onClick={() => {
                  // Both steps are needed. With an unlisted name still in place, `byHand` would
                  // stay true and the text field would remain.
                  setCustom(false);
                  onChange('');
                }}
              >
                ← Back to the list
              </Button>
            )}
          </div>
        )}
      </Field>
    );
  }
  // The select needs a row for whatever value it holds, so an unlisted choice gets one of its own.
  // If it is in the list, it isn't added a second time.
  const options: SelectOption[] = [
    { value: DEFAULT, label: loading ? 'Asking the CLI for its models…' : DEFAULT_MODEL_LABEL },
    // What is chosen stays in sight while the list is on its way.
    ...(chosen && !listed ? [{ value: chosen, label: chosen }] : []),
    ...models.map((model) => modelOption(agent, model)),
    { value: CUSTOM_MODEL, label: 'Custom…' },
  ];
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <Select
          {...control}
          value={chosen || DEFAULT}
          options={options}
          onChange={(next) => {
            // "Custom…" opens the text field and clears the model, so writing starts from an empty
            // field. The two marker values are turned into an empty string here and don't reach
            // the caller as model names.
            setCustom(next === CUSTOM_MODEL);
            onChange(next === DEFAULT || next === CUSTOM_MODEL ? '' : next);
          }}
        />
      )}
    </Field>
  );
}

/**
 * Turns a reported model into a row of the list. The tool's own hint goes before the note that
 * `modelRow` takes from the description. The provider's picture is added for managed agents; for
 * others the spread adds nothing, so their rows have no `icon` at all.
 */
function modelOption(agent: RoleAgent, model: AgentModelOption & ToolModel): SelectOption {
  const { label, free, note } = modelRow(model.label, model.description);
  return {
    value: model.value,
    hint: model.hint ?? note,
    label: free ? (
      <>
        {label}
        <StatusPill tone="success" label="Free" />
      </>
    ) : (
      label
    ),
    ...(isManagedAgent(agent) && {
      icon: (
        <ProviderAvatar
          src={getProviderImageFromGatewayModelId(model.value)}
          providerSlug={getProviderSlugFromGatewayModelId(model.value)}
        />
      ),
    }),
  };
}

/** The model and how long it thinks, for an agent that becomes the default one. */
export function ModelEffortPicker({
  agent,
  choice,
  onChange,
}: {
  agent: RoleAgent;
  choice: ModelChoice;
  onChange: (choice: ModelChoice) => void;
}) {
  const { models, loading } = useAgentModels(agent);
  // Efforts depend on the model. While the model is left to the CLI there are none, and the effort
  // field isn't drawn.
  const effortsOf = (model: string | undefined) => (model ? effortsForModel(agent, model, models) : []);
  const efforts = effortsOf(choice.model);
  // There is nothing to choose from.
  if (!loading && models.length === 0 && !choice.model) return null;
  return (
    <section aria-label="Model & effort" className="space-y-3 rounded-lg border bg-surface p-3.5">
      <div>
        <h3 className="font-medium">Model & effort</h3>
        <p className="text-muted-foreground text-xs">
          How this agent should run as your default. You can change it any time from the model picker.
        </p>
      </div>
      <div className="grid gap-3 sm:grid-cols-2">
        <AgentModelPicker
          agent={agent}
          value={choice.model}
          onChange={(model) => {
            // An effort survives a change of model if the new one offers it too. Going from a
            // model with "high" to one without it clears the effort, which would otherwise stay in
            // the choice with no row to show it. Back at the default, the model is empty, no
            // efforts are found, and both fields become undefined.
            const kept = effortsOf(model).some(({ value }) => value === choice.effort);
            onChange({ model: model || undefined, effort: kept ? choice.effort : undefined });
          }}
        />
        {efforts.length > 0 ? (
          <Field label="Effort">
            {(control) => (
              <Select
                {...control}
                value={choice.effort ?? DEFAULT}
                onChange={(effort) =>
                  onChange({ ...choice, effort: effort === DEFAULT ? undefined : effort })
                }
                options={[{ value: DEFAULT, label: 'Default' }, ...efforts]}
              />
            )}
          </Field>
        ) : null}
      </div>
    </section>
  );
}
