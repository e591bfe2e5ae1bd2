import { useEffect, useRef, useState } from 'react';
import { keepDraft, readDraft } from '@/src/components/common/drafts';

interface Words {
  text: string;
  /** The question that they answer; null for none, undefined until that is known. */
  meantFor?: string | null;
}

/**
 * Which of an agent's questions the words in a field answer: the one that was open as they were begun. A question that comes
 * while somebody writes is none of theirs, also when they look at another page before they go on. Other words that were left
 * here earlier answer the one that is found.
 */
export function useMeantFor(text: string, question: { id: string } | null | undefined, draft?: string) {
  const place = draft && `${draft} answers`;
  const [words] = useState((): Words => ({ text, meantFor: readDraft(place) ? null : undefined }));
  const isBegun = text !== words.text && words.meantFor === undefined;
  if (!text.trim()) words.meantFor = undefined;
  // Whoever is quicker than the question is read has come to answer it.
  else if (isBegun && question !== null) words.meantFor = question?.id ?? null;
  words.text = text;
  const isMessage = words.meantFor === null;
  useEffect(() => keepDraft(place, isMessage ? 'nothing' : ''), [place, isMessage]);
  return {
    answers: (words.meantFor === undefined ? question?.id : words.meantFor) ?? undefined,
    /** For words that couldn't be sent and are put back. */
    stay: (answers: string | undefined) => {
      words.meantFor = answers ?? null;
    },
  };
}

/** Finds the question that words were begun for: it still waits for them when another one has come since. */
export function useQuestionFor<Q extends { id: string }>(question: Q | null | undefined) {
  const last = useRef(question);
  if (question) last.current = question;
  return (answers: string | undefined) => (last.current?.id === answers ? last.current : undefined);
}
