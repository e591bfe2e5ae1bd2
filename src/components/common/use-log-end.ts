import { type UIEvent, useLayoutEffect, useRef } from 'react';

/** Nearer to the end than this, one reads along. */
const NEAR_END = 40;

/** Keeps the newest lines of a log in view, unless somebody has scrolled up to read. */
export function useLogEnd<E extends HTMLElement>(content: unknown) {
  const ref = useRef<E>(null);
  const readsAlong = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: more content makes the log longer
  useLayoutEffect(() => {
    if (ref.current && readsAlong.current) ref.current.scrollTop = ref.current.scrollHeight;
  }, [content]);
  const onScroll = ({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) => {
    readsAlong.current = scrollHeight - scrollTop - clientHeight < NEAR_END;
  };
  return { ref, onScroll };
}
