/*
 * Draws a bordered card for one kind of project resource: a head with icon, name, hint and count,
 * over a body that the caller provides. The kind decides the icon and the label, and the same head
 * goes into a link or, for a disabled card, into a plain block. `LibraryRow` is a list item meant
 * for such a body, so it needs a list element around it. Nothing here keeps state or loads data.
 */
import { ChevronRight, Database, FolderClosed, Workflow } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import { cn } from '@/src/components/kit';
import { resourceLabel } from '@/src/constants/project-resources';

/**
 * The keys are also the type of `resource`, so a new kind of card starts with an icon here.
 */
const ICONS = { database: Database, storage: FolderClosed, workflow: Workflow };

/** What a part of the project holds, in a few lines, and the way to all of it. */
export function LibrarySectionCard({
  resource,
  hint,
  count,
  href,
  disabled,
  children,
}: {
  resource: keyof typeof ICONS;
  hint: string;
  /**
   * Left out of the head when undefined or empty.
   */
  count?: string;
  href: string;
  /**
   * Makes the card recede and drops the link, so `href` goes unused; the body is still shown.
   */
  disabled: boolean;
  children: ReactNode;
}) {
  const Icon = ICONS[resource];
  const label = resourceLabel(resource);
  const head = (
    <>
      <span
        aria-hidden="true"
        className="grid size-8 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground"
      >
        <Icon className="size-4" />
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="flex-1 font-medium">{label}</span>
          {count ? <span className="text-muted-foreground text-xs tabular-nums">{count}</span> : null}
        </span>
        <span className="line-clamp-2 text-muted-foreground text-xs" title={hint}>
          {hint}
        </span>
      </span>
      <ChevronRight aria-hidden="true" className="size-4 shrink-0 text-faint" />
    </>
  );
  // As high as with two lines, so that those beside each other agree.
  const look = 'flex min-h-19 w-full items-center gap-3 rounded-t-lg px-3.5 py-3 text-left';
  // The body stays outside the link, so the link is named by the head alone and a body may hold
  // controls of its own.
  return (
    <section aria-label={label} className={cn('rounded-lg border bg-raised', disabled && 'bm-recedes')}>
      {disabled ? (
        <div className={look}>{head}</div>
      ) : (
        <Link href={href} className={cn(look, 'bm-focus hover:bg-accent')}>
          {head}
        </Link>
      )}
      <div className="border-t px-3.5 py-2.5 text-muted-foreground">{children}</div>
    </section>
  );
}

/**
 * A long `primary` is cut off and can be read in full from its `title`, while `secondary` keeps
 * its width.
 */
export function LibraryRow({ primary, secondary }: { primary: string; secondary?: string }) {
  return (
    <li className="flex items-baseline gap-3 py-1">
      <span className="min-w-0 flex-1 truncate text-foreground" title={primary}>
        {primary}
      </span>
      {secondary ? <span className="shrink-0 text-xs tabular-nums">{secondary}</span> : null}
    </li>
  );
}
