'use client';

import { useSearchParams } from 'next/navigation';
import { BUSINESS_SECTIONS } from '@/src/components/common/navigation.pure';
import { NoProject } from '@/src/components/common/no-project';
import { useProjectStore } from '@/src/stores/project';
import { BusinessHub } from './business-hub';

/** The open project's business. The address names the tab, so that links and the sidebar lead to each. */
export function BusinessPage() {
  const tab = useSearchParams().get('tab') ?? 'overview';
  const projectId = useProjectStore(({ id }) => id);
  if (!projectId) return <NoProject />;
  return (
    <BusinessHub
      key={projectId}
      projectId={projectId}
      tab={tab}
      onTabChange={(next) => {
        const section = BUSINESS_SECTIONS.find(({ id }) => id === next);
        // The page is the same one: it needs nothing from the page server.
        if (section) window.history.pushState(null, '', section.href);
      }}
    />
  );
}
