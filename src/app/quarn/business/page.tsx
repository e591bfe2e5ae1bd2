/*
 * Wraps the business page in a Suspense boundary that shows nothing while it waits.
 */
import { Suspense } from 'react';
import { BusinessPage } from '@/src/components/business/business-page';

export default function Page() {
  return (
    <Suspense>
      <BusinessPage />
    </Suspense>
  );
}
