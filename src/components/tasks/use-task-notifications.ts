'use client';

import { useEffect, useEffectEvent, useRef } from 'react';
import type { AiRequest } from '@/common/cards/ai-request';
import type { TaskStep } from '@/src/actions/task-records';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Notices of this computer for work that waits for its owner. Outside the desktop app there are none. */

const ASKING = ['bridge:requestHumanInput', 'bridge:showInputDialog', 'bridge:showAlert'];
const SHOWN = ['in_progress', 'completed'];
const QUIET_MS = 2_000;
const LONGEST = 100;

const ignore = () => {};

function callForAttention(title: string, message: string, type: string, onOpen = ignore): void {
  const desktop = desktopApi();
  desktop?.playNotificationSound().catch(ignore);
  desktop
    ?.showAiRequestDialog(title, message, type)
    .then((answer) => 'action' in answer && answer.action === 'open' && onOpen())
    .catch(ignore);
}

/** Calls the owner once for each step of a cloud task that wants something of them. */
export function useTaskNotifications(
  taskId: string,
  steps: readonly TaskStep[],
  followUps: readonly { steps: readonly TaskStep[] }[] = [],
): void {
  const told = useRef({ taskId, ids: new Set<string>() });
  useEffect(() => {
    if (told.current.taskId !== taskId) told.current = { taskId, ids: new Set() };
    const { ids } = told.current;
    for (const step of [...steps, ...followUps.flatMap((task) => task.steps)]) {
      if (ids.has(step.id) || !SHOWN.includes(step.status) || !ASKING.includes(step.type)) continue;
      ids.add(step.id);
      callForAttention('Your Input Needed', step.description || step.name, step.type);
    }
  }, [taskId, steps, followUps]);
}

/** Tells of new requests, of several at once only of the first; an urgent one also opens a dialog. */
export function useAiRequestNotifications(
  requests: readonly AiRequest[],
  /** Leads to what a request belongs to. */
  onOpen: (request: AiRequest) => void = ignore,
): void {
  const open = useEffectEvent(onOpen);
  const seen = useRef(new Set<string>());
  const toldAt = useRef(Number.NEGATIVE_INFINITY);
  useEffect(() => {
    for (const request of requests) {
      const { id, status, title, message, priority, type } = request;
      if (status !== 'pending' || seen.current.has(id)) continue;
      seen.current.add(id);
      if (Date.now() - toldAt.current < QUIET_MS) continue;
      toldAt.current = Date.now();
      const short = message.length > LONGEST ? `${message.slice(0, LONGEST)}...` : message;
      desktopApi()?.sendNotification(`AI Request: ${title}`, short).catch(ignore);
      if (priority === 'urgent') callForAttention(title, message, type, () => open(request));
    }
  }, [requests]);
}
