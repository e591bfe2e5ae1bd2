'use client';

import { usePathname } from 'next/navigation';
import type { ReactNode } from 'react';
import { useShellLookStore } from '@/src/stores/shell';
import { AuthenticatedLayout } from './authenticated-layout';

/** The first page, and pages that fill a window of their own. */
const FRAMELESS = ['', 'approval-hud', 'command-deck', 'floating-chat', 'kit', 'notification', 'voice-hud'];

/** Puts the signed-in frame around every page but those. */
export function Frame({ children }: { children: ReactNode }) {
  const area = usePathname().split('/')[1] ?? '';
  const { hideHeader, hideBloom } = useShellLookStore();
  if (FRAMELESS.includes(area)) return children;
  return (
    <AuthenticatedLayout hideShellHeader={hideHeader} hideShellBloom={hideBloom}>
      {children}
    </AuthenticatedLayout>
  );
}
