import type { ReactNode } from 'react';

/** What a view of the deck is, with what can be done for all of it. */
export function ViewHeading({
  title,
  detail,
  children,
}: {
  title: string;
  detail: string;
  children?: ReactNode;
}) {
  return (
    <header className="flex items-start justify-between gap-3">
      <div className="min-w-0">
        <h2 className="font-semibold text-lg">{title}</h2>
        <p className="text-muted-foreground">{detail}</p>
      </div>
      {children}
    </header>
  );
}
