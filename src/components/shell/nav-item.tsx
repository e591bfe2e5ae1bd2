import Link from 'next/link';
import type { ReactNode } from 'react';
import { cn, FADES_OUT } from '@/src/components/kit';
import { Tooltip } from '@/src/components/kit/popover';
import { hasPage } from '@/src/constants/pages';

/** The part of a sidebar that scrolls. */
export const FADING_LIST = cn(FADES_OUT, 'flex min-h-0 flex-1 flex-col overflow-x-hidden px-3 pt-4');

/** Where one is stays in sight, however long the list is. */
export const showHere = (row: HTMLElement | null) => row?.scrollIntoView?.({ block: 'nearest' });

/** One row of a sidebar: with its words when it is open, as an icon with a tooltip when not. */
export function NavItem({
  href,
  icon,
  label,
  active = false,
  collapsed = false,
  trailing,
  tooltip,
  onClick,
}: {
  href: string;
  icon: ReactNode;
  label: string;
  active?: boolean;
  collapsed?: boolean;
  trailing?: ReactNode;
  /** Shown on hover also when the words are there. */
  tooltip?: string;
  onClick?: () => void;
}) {
  if (!hasPage(href)) return null;
  const link = (
    <Link
      ref={active ? showHere : undefined}
      href={href}
      // Also pages of one project or channel, which wouldn't be fetched before the press.
      prefetch
      onClick={onClick}
      aria-current={active ? 'page' : undefined}
      aria-label={collapsed ? label : undefined}
      className={cn(
        'bm-focus flex h-7.5 min-w-0 shrink-0 items-center gap-2.5 rounded-md px-2 text-muted-foreground transition-colors hover:bg-accent hover:text-foreground',
        active && 'bg-secondary text-foreground hover:bg-secondary',
        collapsed && 'w-9 justify-center px-0',
      )}
    >
      {icon}
      {collapsed ? null : <span className="min-w-0 flex-1 truncate font-medium">{label}</span>}
      {collapsed ? null : trailing}
    </Link>
  );
  const words = tooltip ?? (collapsed ? label : null);
  return words ? (
    <Tooltip label={words} side="right">
      {link}
    </Tooltip>
  ) : (
    link
  );
}

export function NavHeading({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="flex h-7 shrink-0 items-center justify-between pr-0.5 pl-2">
      <h2 className="font-medium text-faint text-xs">{children}</h2>
      {action}
    </div>
  );
}
