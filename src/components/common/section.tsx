/*
 * Draws a titled part of a page: a header with links and an optional control, and the content
 * below. The title is both the visible heading and the section's accessible name, and each link is
 * drawn by `SectionLink`, which can also be used alone.
 */
import { ArrowRight } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';

/** A part of the project's home page, with the ways to more about it. */
export function ProjectSection({
  title,
  links = [],
  action,
  children,
}: {
  title: string;
  /**
   * Each `href` is also the React key, so two links of one section need different addresses.
   */
  links?: readonly { href: string; label: string }[];
  /** A control of the whole part. */
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section aria-label={title}>
      <header className="mb-2 flex h-6 items-center justify-between">
        <h2 className="font-medium text-faint text-xs">{title}</h2>
        <span className="flex gap-4">
          {links.map((link) => (
            <SectionLink key={link.href} {...link} />
          ))}
          {action}
        </span>
      </header>
      {children}
    </section>
  );
}

export function SectionLink({ href, label }: { href: string; label: string }) {
  return (
    <Link
      href={href}
      className="bm-focus inline-flex shrink-0 items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
    >
      {label}
      <ArrowRight aria-hidden="true" className="size-3" />
    </Link>
  );
}
