/*
 * Draws the top line of the chat window: the title, cut to fit with its full text on hover, then
 * the caller's controls, then a button that asks the desktop to minimize. Where there is no
 * desktop API, pressing it does nothing.
 */
import { Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** The window has no frame: it is moved by this line. */
export function ChatHeader({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header className="flex h-10 drag shrink-0 items-center gap-1.5 border-b pr-2 pl-4">
      <h1 title={title} className="min-w-0 flex-1 truncate font-medium text-sm">
        {title}
      </h1>
      {children}
      <IconButton
        size="xs"
        label="Put away into the tray menu"
        onClick={() => void desktopApi()?.minimizeChatWindow()}
      >
        <Minus aria-hidden="true" />
      </IconButton>
    </header>
  );
}
