'use client';

import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { type ApprovalDecision, toApprovalDecision } from './approval-decision.pure';

interface ApprovalCenter {
  /** In the order they arrived; what ran out is gone within a second. */
  decisions: ApprovalDecision[];
  /** A surface that shows a decision in its own place takes it out of the frame's stack. */
  claim: (id: string) => () => void;
  claimed: ReadonlySet<string>;
  respond: (id: string, allow: boolean) => Promise<unknown>;
  available: boolean;
}

const INERT: ApprovalCenter = {
  decisions: [],
  claim: () => () => {},
  claimed: new Set(),
  respond: async () => {},
  available: false,
};

const ApprovalContext = createContext<ApprovalCenter | null>(null);

/** The frame's home of everything that the daemon asks the owner. */
export function ApprovalCenterProvider({ children }: { children: ReactNode }) {
  const { requests, respond } = useApprovalRequests();
  const available = useQuarnAvailable();
  const [claimed, setClaimed] = useState<ReadonlySet<string>>(INERT.claimed);
  const now = useClock(requests.length > 0);

  const claim = useCallback((id: string) => {
    const without = (known: ReadonlySet<string>) => new Set([...known].filter((other) => other !== id));
    setClaimed((known) => (known.has(id) ? known : new Set([...known, id])));
    return () => setClaimed((known) => (known.has(id) ? without(known) : known));
  }, []);

  const center = useMemo(
    () => ({
      decisions: requests.filter(({ expiresAt }) => expiresAt > now).map(toApprovalDecision),
      claim,
      claimed,
      respond: (id: string, allow: boolean) => respond(id, allow ? 'allow' : 'deny'),
      available,
    }),
    [requests, now, claim, claimed, respond, available],
  );
  return <ApprovalContext value={center}>{children}</ApprovalContext>;
}

function useClock(running: boolean): number {
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (!running) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}

export function useApprovalCenter(): ApprovalCenter {
  return useContext(ApprovalContext) ?? INERT;
}

/** Whether the owner is asked just now about an action in a project that begins so, such as with "db.". */
export function useIsAsked(projectId: string, action: string): boolean {
  const { decisions } = useApprovalCenter();
  return decisions.some((decision) => decision.projectId === projectId && decision.action.startsWith(action));
}

export function useApprovalCenterMounted(): boolean {
  return useContext(ApprovalContext) !== null;
}

/** Claims a decision for as long as the calling surface shows it. */
export function useClaimDecision(id: string | null | undefined): void {
  const { claim } = useApprovalCenter();
  // Before anything is painted: nobody is asked twice, not even for a moment.
  useLayoutEffect(() => (id ? claim(id) : undefined), [id, claim]);
}
