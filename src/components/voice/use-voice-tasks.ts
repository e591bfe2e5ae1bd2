'use client';

import {
  getAiAgentTaskArtifacts,
  getAiAgentTaskById,
  getAiAgentTaskSteps,
} from '@/src/actions/ai-agent-tasks';
import type { CloudError } from '@/src/actions/cloud-error';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { isNote } from '@/src/components/ai-tasks/ai-task-steps';
import { isWorking } from '@/src/components/conversation/use-ai-task';
import type { VoiceTask } from './task-card';

const LIVE_MS = 2_500;
const MOST_STEPS = 300;
const NONE: readonly VoiceTask[] = [];

/** Nothing for a task that was deleted, or is another account's. Any other failure leaves what was read before. */
export async function readVoiceTask(id: string): Promise<VoiceTask | null> {
  try {
    // First whether it is over: then its last words are there, too, and nobody looks again.
    const task = await getAiAgentTaskById(id);
    const [steps, artifacts] = await Promise.all([
      getAiAgentTaskSteps(id, { limit: MOST_STEPS }),
      getAiAgentTaskArtifacts(id),
    ]);
    return { task, steps: steps.filter((step) => !isNote(step)), artifacts };
  } catch (error) {
    if ([403, 404].includes((error as CloudError).status ?? 0)) return null;
    throw error;
  }
}

/**
 * The tasks of a conversation with all that came of them, kept fresh while one of them is worked on: also behind other
 * applications, over which the floating bar tells of them.
 */
export function useVoiceTasks(ids: readonly string[]): readonly VoiceTask[] {
  const key = ids.length > 0 ? `ai-agent-tasks/voice ${ids.join(' ')}` : null;
  const read = async () => {
    const tasks = await Promise.all(ids.map(readVoiceTask));
    return tasks.filter((task) => task !== null);
  };
  const refreshMs = (tasks: readonly VoiceTask[] | null) =>
    !tasks || tasks.some(({ task }) => isWorking(task)) ? LIVE_MS : undefined;
  const { data } = useCloudRead(key, read, {
    about: { kind: 'ai-tasks' },
    refreshMs,
    refetchIntervalInBackground: true,
    keepsLast: true,
  });
  return data ?? NONE;
}
