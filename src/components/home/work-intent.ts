import type { ContextTag } from '@/common/mentions/context-block.pure';
import type { AppWish } from '@/common/records/app';
import { anyRecord, texts } from '@/common/records/schema';
import type { CloudAttachment } from '@/common/tasks/ai-task-record.pure';
import { jsonOf, keepInBrowser, recall } from '@/src/quarn-client/remembered';

/**
 * A request on its way from the home screen to the page that carries it out. It lies in the storage of the window, so
 * it survives a reload and never reaches another window.
 */

export type WorkDestination = 'computer' | 'quarn' | 'automation';

export const DESTINATION_LABEL: Readonly<Record<WorkDestination, string>> = {
  computer: 'Computer',
  quarn: 'Brimlet Code',
  automation: 'Automations',
};

export const DESTINATION_EXPLANATION: Readonly<Record<WorkDestination, string>> = {
  computer: 'Brimlet uses the apps and files on this computer.',
  quarn: 'Brimlet builds and runs your software — apps, backends and jobs, deployed for you.',
  automation: 'Sets up work that runs on a schedule or a trigger.',
};

export interface IntentFile extends CloudAttachment {
  name: string;
}

export interface WorkIntent {
  id: string;
  destination: WorkDestination;
  prompt: string;
  /** Empty while no project was chosen. */
  projectId: string;
  contextIds: readonly string[];
  files?: readonly IntentFile[];
  contextTags?: readonly ContextTag[];
  model?: string;
  appId?: string;
  createApp?: AppWish;
  /** The page begins at once, without being asked. */
  autoStart?: boolean;
  /** In milliseconds since the epoch. */
  createdAt: number;
}

const HANDOFF = 'brimlet.workIntent.handoff';
const HANDLED = 'brimlet.workIntent.handled';

const EXPIRES_MS = 300_000;
const REPEAT_MS = 500;
const MOST_HANDLED = 20;

/** A page that is mounted twice in a row asks twice and gets the same answer. */
let latest: { destination: WorkDestination; intent: WorkIntent; at: number } | null = null;

/** False when there was no room for it. */
export function stageWorkIntent(intent: Omit<WorkIntent, 'id'> & { id?: string }): boolean {
  latest = null;
  return keepInBrowser(HANDOFF, { ...intent, id: intent.id || crypto.randomUUID() }, 'sessionStorage');
}

/** Takes the request that waits for this destination. One for another stays where it is. */
export function consumeWorkIntent(destination: WorkDestination): WorkIntent | null {
  const now = Date.now();
  if (latest?.destination === destination && now - latest.at < REPEAT_MS) return latest.intent;
  const staged = recall(HANDOFF, jsonOf(anyRecord()), 'sessionStorage');
  if (!staged) return null;
  const intent = staged as unknown as WorkIntent;
  const expired = !(now - intent.createdAt <= EXPIRES_MS);
  if (expired || intent.destination === destination) keepInBrowser(HANDOFF, null, 'sessionStorage');
  if (expired || intent.destination !== destination) return null;
  latest = { destination, intent, at: now };
  return intent;
}

const keyOf = ({ id, createdAt }: Pick<WorkIntent, 'id' | 'createdAt'>) => id || `t${createdAt}`;

const handledKeys = () => recall(HANDLED, jsonOf(texts()), 'sessionStorage');

export function markWorkIntentHandled(intent: Pick<WorkIntent, 'id' | 'createdAt'>): void {
  const keys = handledKeys();
  const key = keyOf(intent);
  if (!keys.includes(key)) keepInBrowser(HANDLED, [...keys, key].slice(-MOST_HANDLED), 'sessionStorage');
}

export const wasWorkIntentHandled = (intent: Pick<WorkIntent, 'id' | 'createdAt'>) =>
  handledKeys().includes(keyOf(intent));

/** Where the text that wasn't sent from the home screen is kept. Nobody else who signs in here sees it. */
export const homeDraft = (userId: string) => `home:${userId}`;
