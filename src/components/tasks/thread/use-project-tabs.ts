'use client';

import { useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { projectHref } from '@/src/components/common/page-links.pure';
import { PROJECT_TABS } from './project-tabs.pure';

/** Leads to a part of the project that an agent points to. */
export function useProjectTabs(projectId: string): (kind: string) => void {
  const router = useRouter();
  return useCallback(
    (kind) => {
      const page = PROJECT_TABS.get(kind);
      if (page) router.push(projectHref(projectId, page));
    },
    [router, projectId],
  );
}
