import { useEffect, useRef } from 'react';
import type { ConversationArtifact } from '@/common/records/conversation';
import { refreshLocalMedia } from './local-media';

/** An agent that makes a file anew writes it to the same place: what was read there before is out of date. */
export function useFreshMedia(
  artifacts: readonly Pick<ConversationArtifact, 'id' | 'local_path'>[],
  loading: boolean,
  /** Who is at work: another text once one of them is done, none once all are. */
  workers: string,
): void {
  const seen = useRef<ReadonlySet<string> | null>(null);
  const unfinished = useRef(new Set<string>());
  useEffect(() => {
    if (loading) return;
    const { current: known } = seen;
    for (const { id, local_path } of artifacts) {
      if (!local_path || known?.has(id)) continue;
      if (known) refreshLocalMedia(local_path);
      if (workers) unfinished.current.add(local_path);
    }
    seen.current = new Set(artifacts.map(({ id }) => id));
  }, [artifacts, loading, workers]);
  // A file is handed over when it is first written, and may look different once the work is done.
  useEffect(() => {
    for (const path of unfinished.current) refreshLocalMedia(path);
    if (!workers) unfinished.current.clear();
  }, [workers]);
}
