'use client';

import { ListTodo, Minus } from 'lucide-react';
import { lazy, Suspense, useCallback, useState } from 'react';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { Button } from '@/src/components/kit/button';
import { EmptyState } from '@/src/components/kit/card';
import { desktopApi } from '@/src/quarn-client/desktop-api';

const ChatSteps = lazy(() => import('./chat-steps'));

/** One task in a small window that stays on top. */
export function FloatingChat({ taskId }: { taskId?: string }) {
  const [title, setTitle] = useState('Task');
  const rename = useCallback((name: string) => {
    setTitle(name);
    void desktopApi()?.setChatTitle(name);
  }, []);
  return (
    <FloatingCard fill className="flex flex-col">
      <header className="flex h-10 drag shrink-0 items-center gap-2 border-b pr-2 pl-4">
        <h1 className="min-w-0 flex-1 truncate font-medium text-sm">{title}</h1>
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label="Put away into the tray menu"
          onClick={() => void desktopApi()?.minimizeChatWindow()}
        >
          <Minus aria-hidden="true" />
        </Button>
      </header>
      {taskId ? (
        <Suspense>
          <ChatSteps taskId={taskId} onTitle={rename} />
        </Suspense>
      ) : (
        <div className="grid min-h-0 flex-1 place-items-center">
          <EmptyState icon={<ListTodo />} title="No task in this window">
            Tasks run in the main window. Open it from the Brimlet icon in the menu bar.
          </EmptyState>
        </div>
      )}
    </FloatingCard>
  );
}
