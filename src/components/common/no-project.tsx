import type { ReactNode } from 'react';
import { EmptyState } from '@/src/components/kit';

/** What the page of a project shows while none is open. */
export const NoProject = ({ children = 'Choose one at the top left.' }: { children?: ReactNode }) => (
  <EmptyState isPage title="No project is open">
    {children}
  </EmptyState>
);
