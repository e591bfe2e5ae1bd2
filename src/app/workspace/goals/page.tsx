/*
 * Wraps the goals page in a Suspense boundary that shows nothing while it waits.
 */
import { Suspense } from 'react';
import { GoalsPage } from '@/src/components/workspace/goals-page';

export default function Page() {
  return (
    <Suspense>
      <GoalsPage />
    </Suspense>
  );
}
