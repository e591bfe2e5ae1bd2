'use client';

import { ChevronRight, FileText } from 'lucide-react';
import Link from 'next/link';
import { trackContinueOpened } from '@/src/analytics/analytics';
import { type RecentItem, useRecentWork } from '@/src/components/common/recent-work';
import { ProjectSection } from '@/src/components/common/section';
import { Skeleton, StatusDot } from '@/src/components/kit';

export const LIST = 'rounded-lg border bg-raised';
/**
 * The "group" class lets the arrow of Onward change colour when the pointer is anywhere on the
 * row, so a row without it loses that effect.
 */
export const ROW = 'bm-focus group flex h-11 items-center gap-3 rounded-lg px-3.5 hover:bg-accent';
export const Onward = () => (
  <ChevronRight aria-hidden="true" className="size-4 shrink-0 text-faint group-hover:text-foreground" />
);

const MOST_WORK = 6;

/** The latest tasks that single agents do in the open project. */
export function ContinueList() {
  const { items, loading } = useRecentWork();
  // Filtering comes before cutting, so items of other kinds don't use up the six places. The order
  // is the one in which the hook gives them.
  const work = items.filter(({ kind }) => kind === 'work').slice(0, MOST_WORK);
  // The section vanishes when there is nothing to go on with. While loading it stays, with two
  // placeholders if no work is known yet; known items remain visible during a reload.
  if (work.length === 0 && !loading) return null;
  return (
    <ProjectSection title="Continue">
      {work.length === 0 ? (
        <div className="space-y-1.5">
          <Skeleton className="h-11" />
          <Skeleton className="h-11" />
        </div>
      ) : (
        <ul className={`${LIST} divide-y`}>
          {work.map((item) => (
            <li key={item.id}>
              <ContinueRow item={item} />
            </li>
          ))}
        </ul>
      )}
    </ProjectSection>
  );
}

/**
 * The dot belongs to the detail text, so it is left out for an idle item and for one without
 * detail.
 */
function ContinueRow({ item }: { item: RecentItem }) {
  return (
    <Link href={item.href} onClick={() => trackContinueOpened({ kind: item.kind })} className={ROW}>
      <span className="grid size-7 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground">
        <FileText aria-hidden="true" className="size-4" strokeWidth={1.75} />
      </span>
      <span className="min-w-0 flex-1 truncate font-medium">{item.title}</span>
      <span className="flex shrink-0 items-center gap-1.5 text-muted-foreground text-xs">
        {item.status === 'idle' || !item.detail ? null : <StatusDot status={item.status} size={6} />}
        {item.detail}
      </span>
      <Onward />
    </Link>
  );
}
