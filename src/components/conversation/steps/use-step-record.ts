import { useEffect } from 'react';
import type { ConversationStep } from '@/common/records/conversation';
import { useKeptState } from '@/src/components/common/kept-state';
import type { LoadStepDetail } from './step-reading.pure';

/** Something that lists leave out of a step, from its full record. It is read once: the step never changes any more. */
export function useStepRecord<T>(
  what: string,
  step: ConversationStep | undefined,
  load: LoadStepDetail | undefined,
  read: (step: ConversationStep) => T | null,
): T | null {
  const id = step?.id;
  const [found, setFound] = useKeptState<T | null>(`${what}:${id}`, null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same step says the same
  useEffect(() => {
    if (!step || found) return;
    let gone = false;
    load?.(step).then(
      (whole) => gone || (whole && setFound(read(whole))),
      () => {}, // Opened in the work log, it says why.
    );
    return () => {
      gone = true;
    };
  }, [id, load]);
  return found;
}
