'use client';

import '@xterm/xterm/css/xterm.css';
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { useEffect, useRef } from 'react';
import { cn } from '@/src/components/kit';
import { isWindows, shortcutKey } from '@/src/components/kit/shortcut';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { watchTerminal } from './terminal-sessions';
import { useReadAloud } from './use-read-aloud';

const FONT_SIZE = 13;
const shown = new Set<string>();

export function Screen({
  id,
  active,
  takesFocus = true,
}: {
  id: string;
  active: boolean;
  /** False: the keyboard stays where it is until the user goes to the shell. */
  takesFocus?: boolean;
}) {
  const place = useRef<HTMLDivElement>(null);
  const terminal = useRef<Terminal>(undefined);
  const [readsAloud] = useReadAloud();

  useEffect(() => {
    const desktop = desktopApi();
    const screen = new Terminal({
      theme: THEME,
      fontFamily: 'monospace',
      fontSize: FONT_SIZE,
      lineHeight: 1.2,
      scrollback: 5_000,
      cursorBlink: true,
    });
    terminal.current = screen;
    const fit = new FitAddon();
    screen.loadAddon(fit);
    screen.open(place.current!);

    screen.attachCustomKeyEventHandler((event) => {
      if (!event.ctrlKey && !event.metaKey) return true;
      // Hides and shows the terminals, also from within.
      if (event.code === 'Backquote') return false;
      if (!event.ctrlKey || event.altKey) return true;
      const key = shortcutKey(event);
      // Ctrl + C interrupts; with Shift it copies, as in other terminals. On Windows it copies whatever is selected, and Ctrl + V
      // pastes.
      if (key === 'c' && (event.shiftKey || (isWindows() && screen.hasSelection()))) {
        if (event.type === 'keydown') void navigator.clipboard.writeText(screen.getSelection());
        if (isWindows()) screen.clearSelection();
        event.preventDefault();
        return false;
      }
      return !(isWindows() && key === 'v');
    });

    // Programs ask the screen questions. What is only shown again was answered the first time.
    let repeating = shown.has(id);
    shown.add(id);
    let ended = false;
    const typed = screen.onData((text) => {
      if (!ended && !repeating) desktop?.terminalWrite(id, text).catch(() => {});
    });
    const resized = screen.onResize(({ cols, rows }) => {
      if (!ended) desktop?.terminalResize(id, cols, rows).catch(() => {});
    });
    const stopWatching = watchTerminal(id, {
      onData: (text) => screen.write(text),
      onExit: (exitCode) => {
        ended = true;
        screen.options.cursorBlink = false;
        screen.write(`\r\n\x1b[2m[The shell has ended with code ${exitCode}]\x1b[0m\r\n`);
      },
    });

    screen.write('', () => {
      repeating = false;
    });

    // Out of sight it has no size.
    const observer = new ResizeObserver(() => {
      if (place.current?.clientHeight) fit.fit();
    });
    observer.observe(place.current!);

    // Signs are measured when their font is set: one that is still being loaded would have the size of another.
    const font = getComputedStyle(document.body).getPropertyValue('--bm-font-mono');
    let isGone = false;
    void document.fonts.load(`${FONT_SIZE}px ${font}`).finally(() => {
      if (isGone) return;
      screen.options.fontFamily = font;
      if (place.current?.clientHeight) fit.fit();
    });
    return () => {
      isGone = true;
      observer.disconnect();
      stopWatching();
      typed.dispose();
      resized.dispose();
      screen.dispose();
    };
  }, [id]);

  // With another id comes another screen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    terminal.current!.options.screenReaderMode = readsAloud;
  }, [readsAloud, id]);

  useEffect(() => {
    if (active && takesFocus) terminal.current?.focus();
  }, [active, takesFocus]);

  return (
    <div className={cn('size-full bg-[#0a0a0a] p-2 pr-0', !active && 'hidden')}>
      <div ref={place} className="size-full" />
    </div>
  );
}

const THEME = {
  background: '#0a0a0a',
  foreground: '#d4d4d4',
  cursor: '#e5e5e5',
  selectionBackground: '#264f78',
  scrollbarSliderBackground: '#ffffff1f',
  scrollbarSliderHoverBackground: '#ffffff33',
  scrollbarSliderActiveBackground: '#ffffff40',
  black: '#262626',
  red: '#f87171',
  green: '#4ade80',
  yellow: '#facc15',
  blue: '#60a5fa',
  magenta: '#c084fc',
  cyan: '#22d3ee',
  white: '#d4d4d4',
  brightBlack: '#737373',
  brightRed: '#fca5a5',
  brightGreen: '#86efac',
  brightYellow: '#fde047',
  brightBlue: '#93c5fd',
  brightMagenta: '#d8b4fe',
  brightCyan: '#67e8f9',
  brightWhite: '#fafafa',
};
