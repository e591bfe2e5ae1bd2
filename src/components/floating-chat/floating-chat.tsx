'use client';

import { ListTodo, Minus } from 'lucide-react';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { Button } from '@/src/components/kit/button';
import { EmptyState } from '@/src/components/kit/card';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** One task in a small window that stays on top. */
export function FloatingChat() {
  return (
    <FloatingCard fill className="flex flex-col">
      <header className="flex h-10 drag shrink-0 items-center gap-2 border-b pr-2 pl-4">
        <h1 className="min-w-0 flex-1 truncate font-medium text-sm">Task</h1>
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label="Put away into the tray menu"
          onClick={() => void desktopApi()?.minimizeChatWindow()}
        >
          <Minus aria-hidden="true" />
        </Button>
      </header>
      <div className="grid min-h-0 flex-1 place-items-center">
        <EmptyState icon={<ListTodo />} title="No task in this window">
          Tasks run in the main window. Open it from the Brimlet icon in the menu bar.
        </EmptyState>
      </div>
    </FloatingCard>
  );
}
