'use client';

import { useEffect, useEffectEvent, useRef } from 'react';
import type { TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { isRecent } from '@/common/time-limit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { keepInBrowser, recall, rememberedText } from '@/src/quarn-client/remembered';

/** Notices of this computer for work that waits for its owner. Outside the desktop app there are none. */

const ASKING = ['bridge:requestHumanInput', 'bridge:showInputDialog', 'bridge:showAlert'];
const SHOWN = ['in_progress', 'completed'];
/** What an agent on this computer asked is announced by the command center, and what Auto approved asked nobody. */
const TOLD_ELSEWHERE = ['local_ask', 'auto_approval'];
const QUIET_MS = 2_000;
const LONGEST = 100;

const ignore = () => {};

function openDialog(title: string, message: string, type: string, onOpen = ignore): void {
  desktopApi()
    ?.showAiRequestDialog(title, message, type)
    .then((answer) => 'action' in answer && answer.action === 'open' && onOpen())
    .catch(ignore);
}

/** Calls the owner once for each step of an AI task that wants something of them. */
export function useTaskNotifications(taskId: string, steps: readonly TaskStep[]): void {
  const told = useRef({ taskId, ids: new Set<string>() });
  useEffect(() => {
    if (told.current.taskId !== taskId) told.current = { taskId, ids: new Set() };
    const { ids } = told.current;
    for (const step of steps) {
      if (ids.has(step.id) || !SHOWN.includes(step.status) || !ASKING.includes(step.type)) continue;
      ids.add(step.id);
      if (TOLD_ELSEWHERE.includes(String(step.metadata?.ref_type))) continue;
      desktopApi()?.playNotificationSound().catch(ignore);
      openDialog('Your Input Needed', step.description || step.name, step.type);
    }
  }, [taskId, steps]);
}

const KEY = 'brimlet-told-requests';
const MOST_KEPT = 500;

/** Whether nobody was told of a request yet, in any window or before a restart. From then on somebody was. */
function isNews(id: string): boolean {
  const told = recall(KEY, rememberedText).split(' ');
  if (told.includes(id)) return false;
  keepInBrowser(KEY, [...told, id].slice(-MOST_KEPT).join(' '));
  return true;
}

const isUrgent = ({ priority }: AiRequest) => priority === 'urgent';

/** Tells of new requests, of several at once only of the most urgent; an urgent one also opens a dialog. */
export function useAiRequestNotifications(
  requests: readonly AiRequest[],
  /** Leads to what a request belongs to. */
  onOpen: (request: AiRequest) => void = ignore,
): void {
  const open = useEffectEvent(onOpen);
  const toldAt = useRef(Number.NEGATIVE_INFINITY);
  useEffect(() => {
    const fresh = requests.filter(({ id, status }) => status === 'pending' && isNews(id));
    const request = fresh.find(isUrgent) ?? fresh[0];
    if (!request || isRecent(toldAt.current, QUIET_MS)) return;
    toldAt.current = Date.now();
    const { title, message, type } = request;
    const words = wordsOnly(message);
    const short = words.length > LONGEST ? `${beginningOf(words, LONGEST)}...` : words;
    // The banner brings the sound.
    desktopApi()?.sendNotification(`AI Request: ${title}`, short).catch(ignore);
    if (isUrgent(request)) openDialog(title, message, type, () => open(request));
  }, [requests]);
}
