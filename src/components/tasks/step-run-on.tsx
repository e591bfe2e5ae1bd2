'use client';

import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import type { TaskRunner } from '@/common/records/project-task';
import ModelPicker, {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/src/components/agents/local-agent-models';
import { RunnerLine } from '@/src/components/conversation/thread/runner-line';

/** What a step runs on; a choice of it for as long as that can still be changed. */
export function StepRunOn({
  step,
  runsOn,
  onChange,
}: {
  /** What it is called. */
  step: string;
  runsOn: TaskRunner & { planned?: boolean };
  /**
   * Leaving this out is what makes the line read-only.
   */
  onChange?: (runner: Partial<TaskRunner>) => unknown;
}) {
  if (!onChange) return <RunnerLine {...runsOn} />;
  // The picker knows one string, while a runner has three fields, so they are packed into a value
  // here and taken apart again on a change. All three are sent each time, with null for what the
  // choice does not name, so that picking a model without an effort clears the earlier effort.
  return (
    <ModelPicker
      compact
      byStep
      withCloud={false}
      label={`What “${step}” runs on`}
      className="-ml-2"
      selectedModel={
        runsOn.agentType ? localAgentModelValue(runsOn.agentType, runsOn.model, runsOn.effort) : ''
      }
      onModelChange={(id) =>
        onChange({
          agentType: localAgentIdFromModel(id) ?? null,
          model: localModelFromModel(id) ?? null,
          effort: localEffortFromModel(id) ?? null,
        })
      }
    />
  );
}
