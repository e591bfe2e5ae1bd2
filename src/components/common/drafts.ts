import { plainText, recall, remember, rememberedKeys } from '@/src/quarn-client/remembered';

/** What was written and not sent yet, by the place it was written in. It outlives the page, and the app. */
const PREFIX = 'brimlet-draft:';

export const readDraft = (place: string | undefined) => (place ? recall(PREFIX + place, plainText) : '');

/** Of all places whose names begin so. */
export function forgetDrafts(places: string): void {
  for (const key of rememberedKeys(PREFIX + places)) remember(key, null);
}

export function keepDraft(place: string | undefined, text: string): void {
  if (place) remember(PREFIX + place, text.trim() ? text : null);
}
