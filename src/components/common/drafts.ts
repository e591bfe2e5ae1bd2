import { keepInBrowser, recall, rememberedKeys, rememberedText } from '@/src/quarn-client/remembered';
import { keepDraftFiles } from './draft-files';

/** What was written and not sent yet, by the place it was written in. It outlives the page, and the app. */
const PREFIX = 'brimlet-draft:';

export const readDraft = (place: string | undefined) => (place ? recall(PREFIX + place, rememberedText) : '');

/** Of all places whose names begin so. */
export function forgetDrafts(places: string): void {
  for (const key of rememberedKeys(PREFIX + places)) keepInBrowser(key, null);
}

export function keepDraft(place: string | undefined, text: string): void {
  if (place) keepInBrowser(PREFIX + place, text.trim() ? text : null);
}

/** Empties a field once its text has arrived: whatever was typed there since stays. */
export const withoutSent = (sent: string) => (written: string) => (written === sent ? '' : written);

type Change = (change: (written: string) => string) => void;

/** Fields on screen, by the place whose text they show. */
const fields = new Map<string, Change>();

/** For a field that keeps its text for a place: what comes back there is shown in it. The answer ends that. */
export function showDraft(place: string | undefined, change: Change): () => void {
  if (!place) return () => {};
  fields.set(place, change);
  return () => {
    if (fields.get(place) === change) fields.delete(place);
  };
}

/** What couldn't be sent is there again where it was written, above what was written there since. */
export function returnToDraft(place: string | undefined, text: string): void {
  const above = (written: string) =>
    written === text ? text : [text, written].filter((part) => part.trim()).join('\n');
  if (!place) return;
  // The page may go away before its fields are drawn.
  keepDraft(place, above(readDraft(place)));
  fields.get(place)?.(above);
}

/** What was written for a place that turned out to be another one goes along. Its files are in the field that moves. */
export function moveDraft(from: string, to: string): void {
  keepDraftFiles(from, []);
  const text = readDraft(from);
  if (!text) return;
  keepDraft(from, '');
  returnToDraft(to, text);
}
