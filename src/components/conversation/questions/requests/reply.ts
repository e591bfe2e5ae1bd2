'use client';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AiRequest } from '@/common/records/ai-request';

/** Delivers an answer and tells whether that is settled; a failure is reported on the way. */
export type Respond = (id: string, answer: { response: unknown }) => Promise<boolean>;

export interface RequestReply {
  /** The control whose answer is on its way, or has arrived and isn't shown yet. */
  pressed: string | null;
  send: (response: Record<string, unknown>, control?: string) => Promise<boolean>;
}

/** Takes one answer for a request: its controls rest until that has failed, or the next read shows what became of it. */
export function useReply({ id }: Pick<AiRequest, 'id'>, onRespond: Respond): RequestReply {
  const [pressed, setPressed] = useState<string | null>(null);
  const taken = useRef(false);
  const send = async (response: Record<string, unknown>, control = '') => {
    if (taken.current) return false;
    taken.current = true;
    setPressed(control);
    const settled = await onRespond(id, { response }).catch(() => false);
    if (settled) return true;
    taken.current = false;
    setPressed(null);
    return false;
  };
  return { pressed, send };
}

const AGAIN_MS = 15_000;

/** Gives an answer that asks nothing of anybody, and again after a while if it didn't arrive: its agent waits. */
export function useOwnReply(due: boolean, response: Record<string, unknown>, { send }: RequestReply): void {
  const answer = useEffectEvent(() => void send(response));
  useEffect(() => {
    if (!due) return;
    answer();
    const timer = setInterval(answer, AGAIN_MS);
    return () => clearInterval(timer);
  }, [due]);
}

/** Whether an answer was given without anybody pressing anything. */
export const isOwnReply = (response: unknown) => {
  const { acknowledged, action } = (response ?? {}) as { acknowledged?: unknown; action?: unknown };
  return acknowledged === true || action === 'auto_dismiss';
};
