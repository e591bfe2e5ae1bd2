'use client';

import { useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { projectHref } from '@/src/components/common/page-links.pure';

/** The parts of a project that agents point to, as far as they are pages. */
const PAGES: Readonly<Record<string, string>> = { console: 'console', team: 'team', work: 'boards' };

export const hasProjectTab = (kind: string) => Object.hasOwn(PAGES, kind);

export function useProjectTabs(projectId: string): (kind: string) => void {
  const router = useRouter();
  return useCallback(
    (kind) => {
      if (hasProjectTab(kind)) router.push(projectHref(projectId, PAGES[kind]));
    },
    [router, projectId],
  );
}
