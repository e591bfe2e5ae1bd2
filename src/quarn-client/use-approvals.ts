'use client';

import { useCallback, useEffect, useState } from 'react';
import type { PendingApproval } from '@/common/channels/quarn';
import { quarnApi } from './desktop-api';

/** What the daemon asks the owner before it goes on. */
export function useApprovalRequests({ enabled = true }: { enabled?: boolean } = {}) {
  const [requests, setRequests] = useState<PendingApproval[]>([]);

  useEffect(() => {
    const api = quarnApi();
    if (!api || !enabled) {
      setRequests([]);
      return;
    }
    // Ids resolved while this subscription lasts. Each run of the effect starts with an empty set.
    const settled = new Set<string>();
    const add = (more: PendingApproval[]) =>
      setRequests((known) => {
        // The first list and a push can both carry the same question, so an id already shown is
        // skipped, and one already answered can't come back.
        const fresh = more.filter(({ id }) => !settled.has(id) && !known.some((other) => other.id === id));
        // Handing back the same array lets React skip the render when nothing was new.
        return fresh.length ? [...known, ...fresh] : known;
      });
    const offRequest = api.onApprovalRequest((request) => add([request]));
    const offResolved = api.onApprovalResolved(({ id }) => {
      // A question can be settled while the list of the open ones is still on its way.
      settled.add(id);
      setRequests((known) => known.filter((request) => request.id !== id));
    });
    // Asked for only after both listeners are in place, so nothing that happens during the request
    // is missed. If it fails, pushed requests still arrive.
    api.getPendingApprovals().then(add, () => {});
    return () => {
      offRequest();
      offResolved();
    };
  }, [enabled]);

  const respond = useCallback(async (id: string, decision: 'allow' | 'deny') => {
    setRequests((known) => known.filter((request) => request.id !== id));
    // Without the desktop API there is nobody to tell, and the answer is false.
    return quarnApi()?.respondApproval(id, decision === 'allow') ?? false;
  }, []);

  return { requests, respond };
}
