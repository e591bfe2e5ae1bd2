/*
 * Draws a bordered section with a title, a line about it and its content; the title also names it
 * to screen readers.
 */
import type { ReactNode } from 'react';

export const FormSection = ({
  title,
  about,
  children,
}: {
  title: string;
  about: string;
  children: ReactNode;
}) => (
  <section aria-label={title} className="space-y-3 rounded-lg border bg-surface p-3">
    <header>
      <h4 className="font-medium text-sm">{title}</h4>
      <p className="text-faint text-xs">{about}</p>
    </header>
    {children}
  </section>
);
