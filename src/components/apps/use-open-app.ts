'use client';

import { useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { quarnAppHref } from '@/src/components/common/page-links.pure';

/** Leads to the page of one of the project's apps. */
export function useOpenApp(projectId: string): (appId: string) => void {
  const router = useRouter();
  return useCallback((appId) => router.push(quarnAppHref(appId, { projectId })), [router, projectId]);
}
