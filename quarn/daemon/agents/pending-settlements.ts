import { isRecord } from '@/common/daemon/json.pure';
import { processAlive } from '@/system/child-registry';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * What turns on managed models owe. A turn stands in this file from the first money it spends until the backend has
 * taken its settlement, so that neither a lost connection nor a crash loses one. The backend knows a turn by its id:
 * delivering one twice charges it once.
 */
export interface PendingSettlement extends GatewayCallStats {
  model: string;
  costUsd: number;
  taskId?: string;
  /** Made once per turn. */
  turnId: string;
  /** Who ran the turn, and whose credit pays it: it is never sent while somebody else is signed in. */
  owner?: SettlementOwner;
  /** The process in which the turn goes on: it is settled from here only once that process is gone. */
  spendingIn?: number;
  /** Milliseconds since 1970. */
  at: number;
  attempts: number;
}

export interface SettlementOwner {
  userId: string;
  organizationId: string;
}

/** Measurements of a turn, for the usage record and never for the charge. What wasn't measured is absent. */
interface GatewayCallStats {
  inputTokens?: number;
  outputTokens?: number;
  cachedInputTokens?: number;
  reasoningTokens?: number;
  modelCalls?: number;
  latencyMs?: number;
  /** Time to the first token. */
  ttftMs?: number;
  finishReason?: string;
}

/** Answers true when the backend has taken it. */
export type SendSettlement = (item: PendingSettlement) => Promise<boolean>;

const MAX_PENDING = 500;

const pendingSettlementsPath = () => brimletFile('pending-settlements.json');

export const readPendingSettlements = async (): Promise<PendingSettlement[]> =>
  validItems(await readJsonFile(pendingSettlementsPath()));

function validItems(list: unknown): PendingSettlement[] {
  return (Array.isArray(list) ? list : []).filter(
    (item): item is PendingSettlement =>
      isRecord(item) &&
      typeof item.model === 'string' &&
      typeof item.costUsd === 'number' &&
      item.costUsd > 0 &&
      typeof item.turnId === 'string' &&
      item.turnId !== '',
  );
}

/** Adds a settlement or replaces the one of the same turn. Rejects when the file can't be written. */
export async function enqueuePendingSettlement(
  item: Omit<PendingSettlement, 'at' | 'attempts'> & Partial<PendingSettlement>,
): Promise<void> {
  if (!(item.costUsd > 0)) return;
  const entry: PendingSettlement = { ...item, at: item.at ?? Date.now(), attempts: item.attempts ?? 0 };
  await updateJsonFile(pendingSettlementsPath(), (list) =>
    [...validItems(list).filter(({ turnId }) => turnId !== item.turnId), entry].slice(-MAX_PENDING),
  );
}

export async function removePendingSettlement(turnId: string): Promise<void> {
  await updateJsonFile(pendingSettlementsPath(), (list) =>
    validItems(list).filter((item) => item.turnId !== turnId),
  );
}

/** A number is used again: an entry from before this process began is not of its own turns. */
const isOver = ({ spendingIn, at }: PendingSettlement): boolean =>
  spendingIn === undefined ||
  (spendingIn === process.pid ? at < performance.timeOrigin : !processAlive(spendingIn));

let draining: Promise<{ sent: number; kept: number }> | undefined;

/** Delivers what is waiting, the oldest first. Whoever asks while that goes on gets the same answer. */
export function drainPendingSettlements(send: SendSettlement): Promise<{ sent: number; kept: number }> {
  draining ??= drain(send).finally(() => {
    draining = undefined;
  });
  return draining;
}

async function drain(send: SendSettlement): Promise<{ sent: number; kept: number }> {
  const waiting = (await readPendingSettlements()).filter(isOver);
  if (waiting.length === 0) return { sent: 0, kept: 0 };
  const delivered = new Map<string, boolean>();
  for (const item of waiting) delivered.set(item.turnId, await send(item).catch(() => false));
  // The file is read again: a turn may have ended, and added its own, while these were on their way.
  await updateJsonFile(pendingSettlementsPath(), (list) =>
    validItems(list)
      .filter(({ turnId }) => delivered.get(turnId) !== true)
      .map((item) => (delivered.has(item.turnId) ? { ...item, attempts: item.attempts + 1 } : item)),
  );
  const sent = [...delivered.values()].filter(Boolean).length;
  return { sent, kept: waiting.length - sent };
}
