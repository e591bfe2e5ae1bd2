'use client';

import { X } from 'lucide-react';
import { useRef } from 'react';
import { Button, IconButton } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { DeckSheet } from './deck-sheet';

/** The panel of a computer on which nobody is signed in. */
export function DeckSignedOut({
  fill,
  onSignIn,
  onHide,
  onHeight,
}: {
  fill: boolean;
  onSignIn: () => void;
  /**
   * Serves both the button in the header and Escape, so hiding has to work without a click event
   * to read from.
   */
  onHide: () => void;
  /**
   * Gets the height the window needs, never under 560, so this short notice doesn't shrink the
   * window below that.
   */
  onHeight: (height: number) => void;
}) {
  // DeckSheet puts this on its scrolling section and focuses it on mount, so keyboard focus starts
  // on the section and not on the sign-in button.
  const list = useRef<HTMLDivElement>(null);
  return (
    <DeckSheet
      label="Command center"
      fill={fill}
      list={list}
      onHeight={onHeight}
      onEscape={onHide}
      header={
        <div className="drag flex h-12 shrink-0 items-center justify-end pr-2">
          <IconButton size="sm" label="Hide" onClick={onHide}>
            <X />
          </IconButton>
        </div>
      }
    >
      <div className="m-auto flex max-w-xs flex-col items-center gap-3 px-6 pb-12 text-center">
        <BrimletMark size={40} />
        <h1 className="mt-1 font-semibold text-lg">You’re signed out</h1>
        <p className="text-muted-foreground">Sign in to see what your team does and what waits for you.</p>
        <Button className="mt-1" onClick={onSignIn}>
          Sign in
        </Button>
      </div>
    </DeckSheet>
  );
}
