import type { ReactNode } from 'react';

/** Leads a keyboard past the navigation, to the part of the page with this id. It shows only while it has the focus. */
export const SkipLink = ({ to, children }: { to: string; children: ReactNode }) => (
  <a
    href={`#${to}`}
    className="bm-focus sr-only z-50 rounded-md bg-raised font-medium shadow-lg focus:not-sr-only focus:absolute focus:top-2 focus:left-2 focus:px-3 focus:py-1.5"
  >
    {children}
  </a>
);
