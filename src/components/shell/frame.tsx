'use client';

import dynamic from 'next/dynamic';
import { usePathname } from 'next/navigation';
import type { ReactNode } from 'react';
import { useShellLookStore } from '@/src/stores/shell';

/**
 * A file of its own: the first page and the small windows do without it. Written out here, because then the pages
 * that need it ask the browser for it ahead of their scripts.
 */
const AuthenticatedLayout = dynamic(() =>
  import('./authenticated-layout').then((module) => module.AuthenticatedLayout),
);

/** The first page, and pages that fill a window of their own. */
const FRAMELESS = ['', 'approval-hud', 'command-deck', 'floating-chat', 'kit', 'notification', 'voice-hud'];

/** Fetches the frame while the user is still on the way to it. */
export const prepareFrame = () => void import('./authenticated-layout');

const areaOf = (path: string) => path.split('/')[1] ?? '';

// A window that opens on a page of the frame needn't wait until React asks for it.
if (typeof window !== 'undefined' && !FRAMELESS.includes(areaOf(location.pathname))) prepareFrame();

/** Puts the signed-in frame around every page but those. */
export function PageFrame({ children }: { children: ReactNode }) {
  const area = areaOf(usePathname());
  const { hideHeader, hideBloom } = useShellLookStore();
  if (FRAMELESS.includes(area)) return children;
  return (
    <AuthenticatedLayout hideShellHeader={hideHeader} hideShellBloom={hideBloom}>
      {children}
    </AuthenticatedLayout>
  );
}
