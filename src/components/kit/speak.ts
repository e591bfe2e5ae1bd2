/** Those who tell it. The frame of the main window has one. */
const speakers = new Set<(text: string) => void>();

/**
 * Tells those who hear the page what others see happen somewhere on it: once, in words, and only what nothing else tells them,
 * such as a toast or a status that they are at.
 */
export function speak(text: string): void {
  for (const speaker of speakers) speaker(text);
}

/** Answers the function that ends it. */
export function onSpeak(speaker: (text: string) => void): () => void {
  speakers.add(speaker);
  return () => void speakers.delete(speaker);
}
