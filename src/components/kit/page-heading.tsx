import { ChevronLeft } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import { Skeleton } from './card';
import { cn } from './cn';
import { Spinner } from './spinner';

/**
 * What a page is called, with what belongs to all of it. Its distance from the frame is part of it, so that titles stand still
 * as one goes from page to page: nothing stands above it.
 */
export function PageHeading({
  title,
  description,
  back,
  beside,
  className,
  children,
}: {
  title: ReactNode;
  description?: ReactNode;
  /** The page that this one belongs to. */
  back?: { href: string; label: string };
  /** Which part of the page is shown. */
  beside?: ReactNode;
  className?: string;
  /** What can be done here, at the right end. */
  children?: ReactNode;
}) {
  return (
    <header className={cn('@container shrink-0 pt-6', back && 'relative', className)}>
      {back ? (
        <Link
          href={back.href}
          className="bm-focus absolute top-1 -left-1 inline-flex items-center gap-0.5 rounded-sm text-muted-foreground text-xs hover:text-foreground"
        >
          <ChevronLeft aria-hidden="true" className="size-3.5" />
          {back.label}
        </Link>
      ) : null}
      {/* With large text, or beside a conversation, the title would have to make way for what stands beside it. */}
      <div className="flex min-h-8 items-center gap-x-4 gap-y-2 @max-md:flex-wrap max-[700px]:flex-wrap">
        <h1 className="min-w-0 truncate font-semibold text-2xl">{title}</h1>
        {beside}
        {children ? <div className="ml-auto flex shrink-0 items-center gap-2">{children}</div> : null}
      </div>
      {description ? <p className="mt-1 text-muted-foreground">{description}</p> : null}
    </header>
  );
}

/** Holds the place of a page of which nothing is known yet, so that no window is empty between two pages. */
export function PageSkeleton({ label }: { label?: string }) {
  return (
    <div className="mx-auto w-full max-w-5xl px-8 pt-6">
      <div className="flex items-center gap-4">
        <Skeleton className="h-8 w-56" />
        <Spinner label={label} />
      </div>
      <Skeleton className="mt-6 h-44 rounded-lg" />
      <Skeleton className="mt-4 h-24 rounded-lg" />
    </div>
  );
}
