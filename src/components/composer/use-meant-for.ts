import { useRef } from 'react';

/**
 * Which of an agent's questions the words in a field answer: the one that was open as they were begun. A question that comes
 * while somebody writes is none of theirs. What was left here earlier answers the one that is found.
 */
export function useMeantFor(text: string, question: { id: string } | null | undefined) {
  const { current: words } = useRef<{ text: string; meantFor?: string | null }>({ text });
  const isBegun = text !== words.text && words.meantFor === undefined;
  if (!text.trim()) words.meantFor = undefined;
  // Whoever is quicker than the question is read has come to answer it.
  else if (isBegun && question !== null) words.meantFor = question?.id ?? null;
  words.text = text;
  return {
    answers: (words.meantFor === undefined ? question?.id : words.meantFor) ?? undefined,
    /** For words that couldn't be sent and are put back. */
    stay: (answers: string | undefined) => {
      words.meantFor = answers ?? null;
    },
  };
}
