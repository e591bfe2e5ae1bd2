'use client';

import { SquarePen } from 'lucide-react';
import Link from 'next/link';
import { usePathname, useSearchParams } from 'next/navigation';
import { Suspense } from 'react';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import {
  activeDestination,
  BOTTOM_ITEMS,
  BUSINESS_SECTIONS,
  DESTINATIONS,
  type Destination,
} from '@/src/components/common/navigation.pure';
import { beginNewWork } from '@/src/components/common/new-work';
import { projectHref } from '@/src/components/common/page-links.pure';
import { type RecentItem, useRecentWork } from '@/src/components/common/recent-work';
import { useTick } from '@/src/components/common/use-tick';
import { sessionsOf } from '@/src/components/console/guidance.pure';
import { cn, FADES_OUT, Skeleton, StatusDot } from '@/src/components/kit';
import { Tooltip } from '@/src/components/kit/popover';
import { shortcutLabel } from '@/src/components/kit/shortcut';
import { OrganizationSwitcher } from '@/src/components/organization/organization-switcher';
import { isQuarnVisible, isWorkflowsEnabled } from '@/src/constants/features';
import { hasPage } from '@/src/constants/pages';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { AccountMenu } from './account-menu';
import { type ItemActivity, itemActivity } from './item-activity.pure';
import { FADING_LIST, NavHeading, NavItem, showHere } from './nav-item';
import { ShellIcon } from './shell-icon';
import { useNumberKeys } from './use-number-keys';

/** The left column while no project's own pages are open. */
export function GlobalSidebar({ collapsed }: { collapsed: boolean }) {
  const path = usePathname();
  const active = activeDestination(path);
  const recent = useRecentWork();
  // Filtered here, before the list numbers its rows, so that an entry without a page doesn't use
  // up a digit.
  const items = recent.items.filter(({ href }) => hasPage(href));
  const projectId = useProjectStore(({ id }) => id);
  // Settings is left out because it has its row at the foot. The place to build appears only while
  // `isQuarnVisible` says so, and a destination without a page is dropped.
  const main = DESTINATIONS.filter(
    ({ id, href }) => id !== 'settings' && (id !== 'build' || isQuarnVisible()) && hasPage(href),
  );
  const bottom = BOTTOM_ITEMS.filter(({ id }) => id !== 'automations' || isWorkflowsEnabled());
  // `DESTINATIONS` has to keep an entry with this id: the row at the foot reads its fields without
  // a check, so the sidebar would fail to render without it.
  const settings = DESTINATIONS.find(({ id }) => id === 'settings')!;

  // A row is marked by the destination that the path belongs to, not by its `href`. That is why
  // Work can point to another address without losing its mark.
  const row = (item: Destination, href = item.href) => (
    <NavItem
      key={item.id}
      href={href}
      icon={<ShellIcon name={item.icon} />}
      label={item.label}
      active={active === item.id}
      collapsed={collapsed}
    />
  );

  return (
    <>
      <OrganizationSwitcher collapsed={collapsed} />
      <nav aria-label="Main" className="flex min-h-0 flex-col px-3 pt-2">
        <NewWork collapsed={collapsed} href={projectId ? projectHref(projectId) : '/projects'} />
        {/* Work leads back to what somebody asked for last, and from there to where the next one begins. */}
        {/* In a low window with the sections of Business it scrolls, so that the foot stays in reach. */}
        <div className={cn(FADES_OUT, '-mx-3 flex min-h-0 flex-col gap-px px-3')}>
          {main.map((item) => (
            <div key={item.id} className="flex flex-col gap-px">
              {row(item, item.id === 'work' && active !== 'work' ? recent.latestAskedHref : item.href)}
              {item.id === 'business' && active === 'business' && !collapsed ? (
                <Suspense>
                  <BusinessSections />
                </Suspense>
              ) : null}
            </div>
          ))}
        </div>
      </nav>
      <div className="min-h-0 flex-1 [container-type:size]">
        <RecentList
          items={items}
          loading={recent.loading}
          incomplete={recent.incomplete}
          collapsed={collapsed}
          projectId={projectId}
        />
      </div>
      <nav aria-label="More" className="flex flex-col gap-px px-3 pb-1">
        {bottom.map((item) => row(item))}
        {row(settings)}
      </nav>
      <AccountMenu collapsed={collapsed} />
    </>
  );
}

/**
 * Collapsed, the link has no text, so `aria-label` names it for screen readers and a tooltip shows
 * the name and the shortcut. `beginNewWork` runs on the click as well as the navigation, not in
 * its place.
 */
export function NewWork({ collapsed, href }: { collapsed: boolean; href: string }) {
  const link = (
    <Link
      href={href}
      onClick={beginNewWork}
      aria-label={collapsed ? 'Start new work' : undefined}
      className={cn(
        'bm-focus mb-2 flex h-8 shrink-0 items-center gap-2 rounded-md border border-input bg-raised px-2 font-medium shadow-sm transition-colors hover:border-(--bm-text-tertiary)/60',
        collapsed && 'w-9 justify-center px-0',
      )}
    >
      <SquarePen aria-hidden="true" size={15} strokeWidth={1.75} />
      {collapsed ? null : (
        <>
          <span className="flex-1">New work</span>
          <span className="text-faint text-xs">{shortcutLabel('N')}</span>
        </>
      )}
    </Link>
  );
  return collapsed ? (
    <Tooltip label={`Start new work  ${shortcutLabel('N')}`} side="right">
      {link}
    </Tooltip>
  ) : (
    link
  );
}

function BusinessSections() {
  // Reading the query is why the caller wraps this in `Suspense`: while prerendering, Next.js
  // leaves out only what is inside that boundary. Without a `tab` in the address, the overview is
  // marked.
  const tab = useSearchParams().get('tab') ?? 'overview';
  return (
    <div className="mb-1 ml-4 flex flex-col gap-px border-l pl-2">
      {BUSINESS_SECTIONS.map(({ id, label, href }) => (
        <Link
          key={id}
          ref={tab === id ? showHere : undefined}
          href={href}
          aria-current={tab === id ? 'page' : undefined}
          className={cn(
            'bm-focus flex h-6.5 items-center rounded-sm px-2 text-muted-foreground hover:bg-accent hover:text-foreground',
            tab === id && 'font-medium text-foreground',
          )}
        >
          {label}
        </Link>
      ))}
    </div>
  );
}

function RecentList({
  items,
  loading,
  incomplete,
  collapsed,
  projectId,
}: {
  items: RecentItem[];
  /**
   * The placeholder shows only while there are no items yet. Rows that are already there stay in
   * view during a later load.
   */
  loading: boolean;
  /**
   * Matters only when loading is over and the list is empty: it then decides between "can't be
   * read" and "nothing here yet", so that a failed read doesn't pass for an empty history.
   */
  incomplete: boolean;
  collapsed: boolean;
  projectId: string;
}) {
  // One feed serves the whole list; each row picks its own activity from it with `itemActivity`.
  const { data } = useConsoleFeed(projectId);
  // The time is passed on to each row's activity. The flag is false when the feed has no sessions,
  // as nothing is running then whose time would need to move on.
  const now = useTick(sessionsOf(data).length > 0);
  // Takes the same array that the rows are drawn from, so a digit and its row agree. The row at
  // index 0 shows 1 and the one at index 8 shows 9; later rows show no digit.
  useNumberKeys(items);
  return (
    // Less than its first rows is no list.
    <section
      aria-label="Recent"
      className={cn(FADING_LIST, 'h-full gap-px pt-0 [@container(height<5rem)]:hidden')}
    >
      {collapsed ? null : <NavHeading>Recent</NavHeading>}
      {items.map((item, index) => (
        <RecentRow
          key={item.id}
          item={item}
          activity={itemActivity(item, data, now)}
          shortcut={index < 9 ? index + 1 : undefined}
          collapsed={collapsed}
        />
      ))}
      {loading && items.length === 0 && !collapsed ? (
        <div className="space-y-2 px-2 pt-1">
          <Skeleton className="h-3.5 w-32" />
          <Skeleton className="h-3.5 w-24" />
        </div>
      ) : null}
      {!loading && items.length === 0 && !collapsed ? (
        <p className="px-2 text-faint text-xs">
          {incomplete
            ? 'Your recent work can’t be read at the moment.'
            : 'Your apps and the work on this computer show up here.'}
        </p>
      ) : null}
    </section>
  );
}

interface RecentRowProps {
  /**
   * Only what a row draws is asked for, so a caller can pass an object that isn't a complete
   * `RecentItem`.
   */
  item: Pick<RecentItem, 'title' | 'href' | 'status' | 'appType' | 'subtitle' | 'detail'>;
  /**
   * Null when the live feed says nothing about the item; the row then falls back on what the item
   * itself holds.
   */
  activity: ItemActivity | null;
  /** The digit that opens it with Cmd or Ctrl. */
  shortcut?: number;
  collapsed?: boolean;
}

/** A task or an app; marked while its page is open. */
export function RecentRow(props: RecentRowProps) {
  // The fallback is the same row without its mark, so it keeps its place and its link until the
  // query can be read.
  return (
    <Suspense fallback={<Row {...props} active={false} />}>
      <RowOfPage {...props} />
    </Suspense>
  );
}

/** These pages differ by their query alone. */
function RowOfPage(props: RecentRowProps) {
  // The whole text is compared: `/dashboard` with `taskId=own` gives `/dashboard?taskId=own`. The
  // question mark is there even when the query is empty, so an `href` without one doesn't match.
  // Parameters in another order don't match either.
  const here = `${usePathname()}?${useSearchParams()}`;
  return <Row {...props} active={here === props.item.href} />;
}

function Row({ item, activity, shortcut, active, collapsed }: RecentRowProps & { active: boolean }) {
  // Live words come first, then the item's own subtitle, then its detail. They appear in the
  // tooltip, not in the label.
  const words = activity?.subtitle ?? item.subtitle ?? item.detail;
  // An app without activity has no status, whatever its record says, and shows the icon of its
  // type. Once an agent works on it, the live status puts a dot there instead. A task without
  // activity shows the dot of its own status.
  const status = activity?.status ?? (item.appType ? null : item.status);
  return (
    <NavItem
      href={item.href}
      active={active}
      collapsed={collapsed}
      label={item.title}
      tooltip={`${item.title} — ${words}${shortcut ? `  ·  ${shortcutLabel(String(shortcut))}` : ''}`}
      icon={
        <span className="grid size-4 shrink-0 place-items-center">
          {status ? <StatusDot status={status} size={7} /> : <AppTypeIcon type={item.appType} size={15} />}
        </span>
      }
    />
  );
}
