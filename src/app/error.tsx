'use client';

import type { ErrorInfo } from 'next/error';
import { Button, EmptyState } from '@/src/components/kit';

/** In the place of a page that failed while it was drawn. The frame around it stays. */
export default function PageStopped({ retry }: ErrorInfo) {
  return (
    <div role="alert" className="grid h-full place-items-center">
      <EmptyState
        isPage
        title="This page has stopped working"
        action={
          <Button size="sm" onClick={retry}>
            Try again
          </Button>
        }
      >
        Your agents go on, and so does the rest of Brimlet.
      </EmptyState>
    </div>
  );
}
