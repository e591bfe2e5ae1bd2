'use client';

import { useRef, useState } from 'react';
import { useSteady } from '@/src/components/common/use-steady';
import type { VoiceTranscriptEntry } from './transcript.pure';

const SHORT_LINES = 5;
const SHORT_SHOWN_MS = 5_000;

/** The lines of a conversation. When it is `short`, only the newest ones show, and those for a moment. */
export function useTranscript(short = false) {
  const [lines, setLines] = useState<readonly VoiceTranscriptEntry[]>([]);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const actions = useSteady({
    add(source: VoiceTranscriptEntry['source'], text: string) {
      const timestamp = Date.now();
      const entry = { id: `${timestamp}-${Math.random()}`, text, source, timestamp };
      setLines((known) => [...(short ? known.slice(1 - SHORT_LINES) : known), entry]);
      if (!short) return;
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setLines([]), SHORT_SHOWN_MS);
    },
    clear: () => setLines([]),
    /** What the app itself had to say about the line. */
    forgetNotices: () => setLines((known) => known.filter(({ source }) => source !== 'system')),
  });
  return { ...actions, lines };
}
