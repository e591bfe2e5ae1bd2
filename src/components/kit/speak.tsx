'use client';

import { useEffect, useState } from 'react';

const speakers = new Set<(text: string) => void>();

/**
 * Tells those who hear the page what others see happen somewhere on it: once, in words, and only what nothing else tells them,
 * such as a toast or a status that they are at.
 */
export function speak(text: string): void {
  for (const speaker of speakers) speaker(text);
}

/** What came last may still be read aloud when more comes. */
const KEPT = 4;
/** Whoever reads through the page later must not find old news there, such as a question that is long answered. */
const KEPT_MS = 10_000;

/** Where it is told. The main window's frame has one, and so has the command center's own window. */
export function SpeakRegion() {
  const [told, setTold] = useState<{ number: number; text: string }[]>([]);
  useEffect(() => {
    let count = 0;
    const speaker = (text: string) => {
      const number = ++count;
      setTold((before) => [...before.slice(1 - KEPT), { number, text }]);
      setTimeout(() => setTold((before) => before.filter((one) => one.number !== number)), KEPT_MS);
    };
    speakers.add(speaker);
    return () => void speakers.delete(speaker);
  }, []);
  return (
    // An open dialog hides all from screen readers that doesn't say by itself that it is live.
    <div role="status" aria-live="polite" aria-atomic="false" aria-label="News" className="sr-only">
      {told.map(({ number, text }) => (
        <p key={number}>{text}</p>
      ))}
    </div>
  );
}
