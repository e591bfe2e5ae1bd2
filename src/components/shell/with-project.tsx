'use client';

import { useRouter } from 'next/navigation';
import { type ReactNode, useEffect } from 'react';
import { PageSkeleton } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';

/** A page about the open project. While there is none, one begins at home. */
export function WithProject({ children }: { children: ReactNode }) {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  useEffect(() => {
    if (!projectId) router.replace('/home');
  }, [projectId, router]);
  if (projectId) return children;
  return <PageSkeleton />;
}
