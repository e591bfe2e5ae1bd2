import { useEffect, useRef } from 'react';
import type { ConversationArtifact } from '@/common/records/conversation';
import { refreshLocalMedia } from './local-media';

/** An agent that makes a file anew writes it to the same place: what was read there before is out of date. */
export function useFreshMedia(
  artifacts: readonly Pick<ConversationArtifact, 'id' | 'local_path'>[],
  loading: boolean,
  live: boolean,
): void {
  const seen = useRef<ReadonlySet<string> | null>(null);
  const unfinished = useRef(new Set<string>());
  useEffect(() => {
    if (loading) return;
    const { current: known } = seen;
    for (const { id, local_path } of artifacts) {
      if (!local_path || known?.has(id)) continue;
      if (known) refreshLocalMedia(local_path);
      if (live) unfinished.current.add(local_path);
    }
    seen.current = new Set(artifacts.map(({ id }) => id));
  }, [artifacts, loading, live]);
  // A file is handed over when it is first written, and may look different once the work is done.
  useEffect(() => {
    if (live) return;
    for (const path of unfinished.current) refreshLocalMedia(path);
    unfinished.current.clear();
  }, [live]);
}
