/*
 * Stands in for an address that has no page and leads back to `/home`. The way back is a real link
 * that borrows only the button's classes, so it needs no click handler.
 */
import Link from 'next/link';
import { buttonVariants } from '@/src/components/kit/button';
import { EmptyState } from '@/src/components/kit/card';

export default function NotFound() {
  return (
    <div className="grid h-full place-items-center">
      <EmptyState
        isPage
        title="There is nothing at this address"
        action={
          <Link href="/home" className={buttonVariants({ size: 'sm', variant: 'outline' })}>
            Go to your work
          </Link>
        }
      >
        It may have been deleted or moved, or this version of Brimlet doesn’t have it yet.
      </EmptyState>
    </div>
  );
}
