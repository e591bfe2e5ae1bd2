/** What was written and not sent yet, by the place it was written in. It outlives the page, and the app. */
const PREFIX = 'brimlet-draft:';

export function readDraft(place: string | undefined): string {
  if (!place || typeof localStorage === 'undefined') return '';
  return localStorage.getItem(PREFIX + place) ?? '';
}

/** Of all places whose names begin so. */
export function forgetDrafts(places: string): void {
  for (const key of Object.keys(localStorage))
    if (key.startsWith(PREFIX + places)) localStorage.removeItem(key);
}

export function keepDraft(place: string | undefined, text: string): void {
  if (!place) return;
  try {
    if (text.trim()) localStorage.setItem(PREFIX + place, text);
    else localStorage.removeItem(PREFIX + place);
  } catch {
    // The browser's storage is full: the text still stands in its field.
  }
}
