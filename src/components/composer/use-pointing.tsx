'use client';

import { MousePointerClick } from 'lucide-react';
import { useCallback, useEffect, useId, useState } from 'react';
import { toast } from 'sonner';
import { isRecord } from '@/common/daemon/json.pure';
import type { CanvasMode, ToFrame } from '@/common/design/frame-messages';
import { readSelection } from '@/common/mentions/selection-context.pure';
import { IconButton, PathText } from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useCanPoint, useCanvasSelection } from './canvas-selection';

export interface Pointing {
  pointing: boolean;
  /** From now on a click means the element. Until then the page would take it for its own. */
  listens: boolean;
  toggle: () => void;
}

async function writtenAt(url: string, built: unknown): Promise<string | undefined> {
  if (typeof built !== 'string') return undefined;
  const found = await quarnApi()
    ?.findSource({ url, built })
    .catch(() => null);
  return found ?? undefined;
}

/** Lets the user point at one element of the page that a frame shows; the next message is about it. */
export function usePointing(url: string | undefined) {
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  const [loads, setLoads] = useState(0);
  const nonce = useId().replace(/\W/g, '');
  const { select } = useCanvasSelection();
  const [pointing, setPointing] = useState(false);
  const [listens, setListens] = useState(false);
  const toggle = useCallback(() => setPointing((now) => !now), []);

  useEffect(() => {
    const count = () => setLoads((before) => before + 1);
    setLoads(0);
    frame?.addEventListener('load', count);
    return () => frame?.removeEventListener('load', count);
  }, [frame]);

  // Each page that the frame goes on to needs the inspector anew.
  useEffect(() => {
    if (!pointing || !url || !frame) return;
    let over = false;
    const post = (message: ToFrame) => frame.contentWindow?.postMessage(message, '*');
    const tell = (mode: CanvasMode) => post({ type: 'bm-inspect:mode', mode, nonce });
    const begin = async () => {
      const ready = await quarnApi()?.inspectPreview({ url, nonce });
      if (over) return;
      if (ready) {
        tell('inspect');
        // Its answer comes once it has heard that.
        return post({ type: 'bm-inspect:collect', nonce });
      }
      if (loads === 0) return;
      setPointing(false);
      toast("This page can't be pointed at. Describe in words what you mean.");
    };
    const onMessage = async ({ source, data }: MessageEvent<unknown>) => {
      if (source !== frame.contentWindow || !isRecord(data) || data.nonce !== nonce) return;
      if (data.type === 'bm-inspect:edits') return setListens(true);
      const selection = readSelection(data);
      if (!selection) return;
      setPointing(false);
      const src = selection.src ?? (await writtenAt(url, data.built));
      select({ ...selection, src });
    };
    const onKeyDown = ({ key }: KeyboardEvent) => key === 'Escape' && setPointing(false);
    void begin();
    window.addEventListener('message', onMessage);
    window.addEventListener('keydown', onKeyDown);
    return () => {
      over = true;
      setListens(false);
      tell('use');
      window.removeEventListener('message', onMessage);
      window.removeEventListener('keydown', onKeyDown);
    };
  }, [pointing, url, frame, loads, nonce, select]);

  return { frame, setFrame, loads, pointing, listens, toggle };
}

/** A preview's address, or what to do while one points. */
export function PreviewAddress({ listens, address }: { listens: boolean; address?: string }) {
  return listens ? (
    <p className="min-w-0 flex-1 truncate text-link text-xs">Click what you mean. Esc stops.</p>
  ) : (
    <PathText className="flex-1 font-mono text-muted-foreground text-xs" title={address}>
      {address}
    </PathText>
  );
}

/** Beside a preview: says something about a part of it by pointing instead of describing. */
export function PointButton({ pointing, toggle }: Pointing) {
  if (!useCanPoint()) return null;
  return (
    <IconButton
      size="tool"
      className={pointing ? 'bg-primary-soft text-link' : undefined}
      label="Point at an element"
      aria-pressed={pointing}
      onClick={toggle}
    >
      <MousePointerClick />
    </IconButton>
  );
}
