'use client';

import type { GivenBy } from '@/common/daemon/routes';
import { askDaemon, dataOf } from './ask-daemon';
import { readOnce, type SharedReadOptions, useReload, useSharedRead, watchRead } from './shared-read';
import { type TalkPlace, turnPathOf } from './talk-place.pure';
import { useQuarnAvailable } from './use-quarn';

/**
 * Whether an agent answers in a talk now, on any of the owner's computers. The process knows of its own, and tells when that
 * begins and ends; one read serves whoever shows it, and the messages that wait for the end.
 */
type Turn = GivenBy<'GET /conversations/:conversationId/turn'>;

/** What another of the owner's computers does in a talk. */
export type WorkElsewhere = 'working' | 'stopping' | null;

/** While something goes on, it is also looked for: no news comes of what ended with the process. */
const LOOK_MS = 2_000;
/** Nobody tells when another computer begins. */
const RESTING_MS = 5_000;

const keyOf = (place: TalkPlace) => `turn ${turnPathOf(place)}`;
const load = (place: TalkPlace): Promise<Turn> => dataOf(askDaemon({ path: turnPathOf(place) }));
const about = (place: TalkPlace): SharedReadOptions<Turn>['about'] => ({
  kind: 'runs',
  of: 'channelId' in place ? { channelId: place.channelId } : { conversationId: place.conversationId },
});

export function useTurn(place: TalkPlace | null) {
  const key = useQuarnAvailable() && place ? keyOf(place) : null;
  const { data } = useSharedRead<Turn>(key, () => load(place!), {
    about: place && about(place),
    refreshMs: (turn) => (turn?.active ? LOOK_MS : RESTING_MS),
  });
  return {
    isActive: data?.active ?? false,
    isAnswering: data?.isAnswering ?? false,
    isElsewhere: data?.isElsewhere ?? false,
    /** The steps that agents do for it; null before the first answer. */
    activeSubtaskIds: data?.activeSubtaskIds ?? null,
    reload: useReload(key),
  };
}

export const readTurn = (place: TalkPlace): Promise<Turn> =>
  readOnce(keyOf(place), () => load(place), about(place));

/** Hears how it stands there, whichever page is open and also while nobody sees it. */
export const watchTurn = (place: TalkPlace, onAnswer: (turn: Turn) => void): (() => void) =>
  watchRead(
    keyOf(place),
    () => load(place),
    { about: about(place), refreshMs: LOOK_MS, refetchIntervalInBackground: true },
    onAnswer,
  );
