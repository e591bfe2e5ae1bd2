import { ArrowRight } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';

/** A part of the project's home page, with the way to all of it where there is more. */
export function Section({
  title,
  link,
  children,
}: {
  title: string;
  link?: { href: string; label: string };
  children: ReactNode;
}) {
  return (
    <section aria-label={title}>
      <header className="mb-2 flex h-6 items-center justify-between">
        <h2 className="font-medium text-faint text-xs">{title}</h2>
        {link ? <SectionLink {...link} /> : null}
      </header>
      {children}
    </section>
  );
}

export function SectionLink({ href, label }: { href: string; label: string }) {
  return (
    <Link
      href={href}
      className="bm-focus inline-flex items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
    >
      {label}
      <ArrowRight aria-hidden="true" className="size-3" />
    </Link>
  );
}
