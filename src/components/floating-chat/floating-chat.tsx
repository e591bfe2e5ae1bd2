'use client';

import { lazy, Suspense, useState } from 'react';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { ChatHeader } from './chat-header';

const Chat = lazy(() => import('./chat'));

/** A small window that stays on top: it takes one task and shows what becomes of it. */
export function FloatingChat({ taskId }: { taskId?: string }) {
  const [card, setCard] = useState<HTMLDivElement | null>(null);
  return (
    <FloatingCard fill hasMaterial>
      <div ref={setCard} className="relative flex h-full flex-col overflow-hidden">
        <Suspense fallback={<ChatHeader title="Task" />}>
          <Chat openedTaskId={taskId} card={card} />
        </Suspense>
      </div>
    </FloatingCard>
  );
}
