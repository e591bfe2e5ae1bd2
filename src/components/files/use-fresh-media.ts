import { useEffect, useRef } from 'react';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { refreshLocalMedia } from '@/src/components/common/local-media';

/** An agent that makes a file anew writes it to the same place: what was read there before is out of date. */
export function useFreshMedia(
  artifacts: readonly Pick<ConversationArtifact, 'id' | 'local_path'>[],
  loading: boolean,
  /** Who is at work: another text once one of them is done, none once all are. */
  workers: string,
  /** Where files lie that are named by their place in it. */
  cwd?: string | null,
): void {
  const seen = useRef<ReadonlySet<string> | null>(null);
  const unfinished = useRef(new Set<string>());
  const worked = useRef(workers);
  useEffect(() => {
    if (loading) return;
    const { current: known } = seen;
    const found = new Set<string>();
    for (const { id, local_path } of artifacts) {
      const path = localArtifactPath(local_path, cwd);
      if (!path) continue;
      found.add(id);
      if (known?.has(id)) continue;
      if (known) refreshLocalMedia(path);
      if (workers) unfinished.current.add(path);
    }
    seen.current = found;
  }, [artifacts, loading, workers, cwd]);
  // A file is handed over when it is first written, and may look different once the work is done.
  useEffect(() => {
    if (worked.current === workers) return;
    worked.current = workers;
    for (const path of unfinished.current) refreshLocalMedia(path);
    if (!workers) unfinished.current.clear();
  }, [workers]);
}
