'use client';

import { type RefObject, useEffect, useEffectEvent, useMemo, useRef } from 'react';
import type { ToFrame } from '@/common/design/frame-messages';
import { type FrameNews, readFrameNews } from './inspector.pure';
import type { Artboards } from './use-artboards';

type Unaddressed<M> = M extends unknown ? Omit<M, 'nonce'> : never;

export interface PageFrames {
  /**
   * False when the page isn't there to hear it. One that has just loaded hears nothing before the board has heard of it: its
   * elements may have other addresses than the board knows.
   */
  post: (pageId: string, message: Unaddressed<ToFrame>) => boolean;
  /** Loads the page from its file, as that is now. */
  reload: (pageId: string) => void;
}

/** Lets the board speak with the pages in its frames, each of which is heard only from its own window. */
export function usePageFrames(
  board: RefObject<HTMLElement | null>,
  { nonceOf, pageOf }: Pick<Artboards, 'nonceOf' | 'pageOf'>,
  onNews: (pageId: string, news: FrameNews) => void,
): PageFrames {
  const hear = useEffectEvent(onNews);
  /** The pages that the board knows as they are. */
  const known = useRef(new Set<string>());

  useEffect(() => {
    const onMessage = ({ data, source }: MessageEvent) => {
      const news = readFrameNews(data);
      const pageId = news && pageOf(news.nonce);
      // The nonce says which page it is about; that it speaks for itself, only its window can show.
      if (!pageId || !source || frameOf(board, news.nonce)?.contentWindow !== source) return;
      if (news.type === 'ready') known.current.add(news.nonce);
      hear(pageId, news);
    };
    window.addEventListener('message', onMessage);
    return () => window.removeEventListener('message', onMessage);
  }, [board, pageOf]);

  return useMemo(
    () => ({
      post(pageId, message) {
        const nonce = nonceOf(pageId);
        const isKnown = nonce && (known.current.has(nonce) || message.type === 'bm-flow:unhandled');
        const target = isKnown && frameOf(board, nonce)?.contentWindow;
        // The frame has an origin that nobody can name.
        if (target) target.postMessage({ ...message, nonce }, '*');
        return Boolean(target);
      },
      reload(pageId) {
        const nonce = nonceOf(pageId) ?? '';
        const frame = frameOf(board, nonce);
        known.current.delete(nonce);
        if (frame) frame.src = `${frame.src}`;
      },
    }),
    [board, nonceOf],
  );
}

const frameOf = ({ current }: RefObject<HTMLElement | null>, nonce: string) =>
  current?.querySelector<HTMLIFrameElement>(`iframe[data-bm-artboard="${CSS.escape(nonce)}"]`);
