import { setTimeout as sleep } from 'node:timers/promises';
import { recordOf } from '@/common/daemon/json.pure';
import { TaskStep } from '@/common/records/ai-agent-task';
import { maybe, optionalText, readAs, record } from '@/common/records/schema';
import { messageOf, thrownInWords } from '@/common/text/error-message.pure';
import type { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from './core-api';
import { coreApiUrl } from './core-api-url';

/** Where an agent of the cloud waits for the answer to its card, and what opens that place. */
export interface WaitpointToken {
  token_url: string;
  public_access_token?: string;
}

type Fields = Record<string, unknown>;

/** Some steps name the waitpoint themselves, others beside their card. */
const Waiting = record({
  waitpoint_token_url: optionalText(),
  waitpoint_public_access_token: optionalText(),
});

export type SubmitGenUIActionResult =
  | {
      success: true;
      /** Missing where the backend only took the answer. */
      updatedStep?: TaskStep;
      /** The answer is recorded, but the agent that waits here hasn't heard of it. */
      unheard?: WaitpointToken;
    }
  | { success: false; isConflict?: boolean; error: string; updatedStep?: TaskStep };

const NOBODY = 'No agent waits for this any more, so nothing was sent. Ask it again in the conversation.';

/**
 * Records the answer to a card, then hands it to the agent that waits for it. `recorded` is the answer without its
 * secrets: these go to the agent alone.
 */
export async function submitGenUIAction(
  taskId: string,
  stepId: string,
  actionType: string,
  actionData: Fields,
  waitpoint?: WaitpointToken,
  recorded: Fields = actionData,
): Promise<SubmitGenUIActionResult> {
  const secret = JSON.stringify(recorded) !== JSON.stringify(actionData);
  if (secret && !waitpoint?.public_access_token) return { success: false, error: NOBODY };
  let updatedStep: TaskStep | undefined;
  try {
    const path = `/v1/ai-agent-tasks/${pathSegment(taskId)}/steps/${pathSegment(stepId)}/genui-action`;
    const body = { action_type: actionType, action_data: recorded };
    updatedStep = (await cloudRequest(path, { reads: maybe(TaskStep), method: 'POST', body })) ?? undefined;
  } catch (error) {
    const { message, status, reply } = error as CloudError;
    if (status !== 409) return { success: false, error: thrownInWords(error) || 'Network error' };
    const step = readAs(TaskStep, recordOf(reply).step);
    return { success: false, isConflict: true, error: message, updatedStep: step };
  }
  const own = readAs(Waiting, { ...updatedStep?.metadata, ...updatedStep });
  const token_url = waitpoint?.token_url || own?.waitpoint_token_url;
  const public_access_token = waitpoint?.public_access_token || own?.waitpoint_public_access_token;
  if (!token_url || !public_access_token) return { success: true, updatedStep };
  const token = { token_url, public_access_token };
  const heard = await completeWaitpoint(token, actionType, actionData);
  return { success: true, updatedStep, ...(!heard && { unheard: token }) };
}

const WAITS_MS = [0, 400, 1500];

/** Lets a waiting agent go on with an answer. It may be told twice: only the first time counts. */
export async function completeWaitpoint(
  { token_url, public_access_token }: WaitpointToken,
  actionType: string,
  actionData: Fields,
): Promise<boolean> {
  if (!mayHear(token_url)) {
    console.error('[GenUI] Failed to complete waitpoint token: its address is not allowed');
    return false;
  }
  for (const wait of WAITS_MS) {
    await sleep(wait);
    try {
      const answer = await fetch(token_url, {
        method: 'POST',
        headers: { Authorization: `Bearer ${public_access_token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({
          action_type: actionType,
          action_data: actionData,
          acted_at: new Date().toISOString(),
        }),
        redirect: 'error',
        signal: AbortSignal.timeout(15_000),
      });
      if (answer.ok) return true;
      console.error('[GenUI] Failed to complete waitpoint token:', answer.status);
      if (answer.status < 500) return false;
    } catch (error) {
      console.error('[GenUI] Waitpoint token completion error:', messageOf(error));
    }
  }
  return false;
}

/** Answers leave this computer encrypted, and reach no service on it but the account's own. */
function mayHear(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' || url?.origin === new URL(coreApiUrl()).origin;
}
