'use client';

import { useEffect, useMemo } from 'react';
import type { TaskStep } from '@/common/records/ai-agent-task';
import { isSaid } from '@/common/tasks/ai-task-talk.pure';
import { AiAgentTaskChatStep } from '@/src/components/ai-tasks/cloud-step-row';
import { AgentWordsInBrief } from '@/src/components/conversation/thread/agent-words';
import type { HudRecord } from './hud-words.pure';

/** A step as the pages of tasks show it. */
export default function HudStep({
  record,
  onShown,
}: {
  record: Extract<HudRecord, { type: 'step_result' }>;
  onShown: () => void;
}) {
  // Runs after the first drawing, and so only once the lazy chunk has come and the step is in the
  // page.
  useEffect(onShown, [onShown]);
  // The parts that draw tasks take a stored step, so one is made up from the record, with null or
  // empty values for what it lacks. Memoised because the id and the times come from the clock and
  // would differ at each render.
  const step = useMemo((): TaskStep => {
    const { stepName, description, resultText, status, stepType = '', stepResults, errorMessage } = record;
    const now = new Date().toISOString();
    return {
      id: `hud-${stepName}-${Date.now()}`,
      ai_agent_task_id: '',
      agent_id: null,
      name: stepName,
      // What it gave back is one press away.
      description: description || (stepResults ? null : resultText) || null,
      status,
      type: stepType,
      results: stepResults ?? null,
      errors: errorMessage ?? null,
      error_message: errorMessage ?? null,
      metadata: record.metadata ?? null,
      category: null,
      duration_ms: null,
      step_order: 0,
      created_at: now,
      updated_at: now,
    };
  }, [record]);
  // A step that counts as said is shown as words, cut at six lines; any other becomes a row as in
  // a task.
  if (isSaid(step)) {
    return (
      <div className="line-clamp-6">
        <AgentWordsInBrief content={step.description ?? ''} />
      </div>
    );
  }
  return (
    <ol>
      <AiAgentTaskChatStep step={step} />
    </ol>
  );
}
