'use client';

import Link from 'next/link';
import { usePathname } from 'next/navigation';
import { type ReactNode, useState } from 'react';
import { projectHref } from '@/src/components/common/page-links.pure';
import { Button, cn, FADES_OUT, FoldMark, PageHeading, SearchField, SkipLink } from '@/src/components/kit';
import { hasPage } from '@/src/constants/pages';
import { useProjectStore } from '@/src/stores/project';
import { activeEntry, findEntries, settingsSections } from './settings-navigation.pure';

/** The pages of the settings, beside their navigation; below it where there is no room, as with large text. */
export function SettingsFrame({ children }: { children: ReactNode }) {
  const path = usePathname();
  const projectId = useProjectStore(({ id }) => id);
  // What is typed in the search. It narrows the list of links and leaves the page beside it as it
  // is.
  const [query, setQuery] = useState('');
  /** Only asked where the navigation is folded. */
  const [isOpen, setIsOpen] = useState(false);
  // Sections are built for the chosen project, whose team page is passed as a link. With no
  // project, null stands in for that link.
  const all = settingsSections(projectId ? projectHref(projectId, 'team') : null);
  // Looked up in the full list, not in the search results. The skip link can therefore name the
  // current page even while a search hides its entry.
  const active = activeEntry(all, path);
  // Entries are first narrowed by the search and then by whether their page exists. Sections left
  // with no entries are dropped, so no title stands alone, and an empty result means that there is
  // nothing to show but the message below.
  const sections = all
    .map(({ title, entries }) => ({
      title,
      entries: findEntries(entries, query).filter(({ href }) => hasPage(href)),
    }))
    .filter(({ entries }) => entries.length > 0);

  // The layout follows the width of this container, not that of the window. `isOpen` only has an
  // effect when it is narrow: the class that hides the navigation applies there alone, so in a
  // wide frame the links show even while `isOpen` is false. The page area has a tabIndex of -1 so
  // that the skip link can move focus to it. The current link is found by comparing objects, so
  // findEntries has to hand back the same entries that it was given.
  return (
    <div className="@container h-full">
      <div className="flex h-full @max-xl:flex-col">
        <aside className="relative w-56 shrink-0 border-r @max-xl:max-h-2/3 max-[1000px]:w-50 @max-xl:w-full @max-xl:overflow-y-auto @max-xl:border-r-0 @max-xl:border-b">
          <SkipLink to="settings-page">Skip to {active.label}</SkipLink>
          <div className="hidden items-center px-3 py-1 @max-xl:flex">
            <Button
              variant="ghost"
              size="sm"
              aria-expanded={isOpen}
              aria-controls="settings-navigation"
              onClick={() => setIsOpen(!isOpen)}
            >
              <FoldMark open={isOpen} />
              All settings
            </Button>
          </div>
          <div
            id="settings-navigation"
            className={cn(FADES_OUT, 'flex h-full flex-col px-3 pt-2', !isOpen && '@max-xl:hidden')}
          >
            <h2 className="px-2 font-semibold text-lg @max-xl:sr-only">Settings</h2>
            <SearchField
              lens
              label="Search settings"
              placeholder="Search..."
              value={query}
              onChange={setQuery}
              className="my-2 [&_input]:h-7.5 [&_svg]:size-3.5"
            />
            <nav aria-label="Settings" className="flex-1 space-y-3">
              {sections.map(({ title, entries }) => (
                <section key={title} className="space-y-px">
                  <h2 className="px-2 pb-1 font-medium text-faint text-xs">{title}</h2>
                  {entries.map((entry) => (
                    <Link
                      key={entry.href}
                      href={entry.href}
                      aria-current={entry === active ? 'page' : undefined}
                      onClick={() => {
                        // Choosing a page ends the search, so the full list is back afterwards.
                        setQuery('');
                        // Folds the navigation again, which in a narrow frame gives its room to
                        // the page just chosen.
                        setIsOpen(false);
                      }}
                      className={cn(
                        'bm-focus flex h-7.5 items-center rounded-md px-2 text-muted-foreground transition-colors hover:bg-accent hover:text-foreground',
                        entry === active &&
                          'bg-primary-soft font-medium text-link hover:bg-primary-soft hover:text-link',
                      )}
                    >
                      {entry.label}
                    </Link>
                  ))}
                </section>
              ))}
              {sections.length === 0 ? (
                <p role="status" className="px-2 text-muted-foreground [overflow-wrap:anywhere]">
                  No setting matches “{query.trim()}”.
                </p>
              ) : null}
            </nav>
            <div className="flex flex-wrap gap-x-3 px-2 pt-2 text-faint text-xs">
              {hasPage('/contact') ? (
                <Link href="/contact" className="bm-focus rounded-sm hover:text-foreground">
                  Contact us
                </Link>
              ) : null}
              <Link href="/legal" className="bm-focus rounded-sm hover:text-foreground">
                Legal &amp; privacy
              </Link>
            </div>
          </div>
        </aside>
        <div id="settings-page" tabIndex={-1} className="min-h-0 min-w-0 flex-1 overflow-y-auto outline-none">
          {children}
        </div>
      </div>
    </div>
  );
}

/** A settings page's heading over its groups of rows. */
export function SettingsPage({
  title,
  description,
  children,
}: {
  title: string;
  description?: ReactNode;
  children: ReactNode;
}) {
  // Sets the width and the spacing between groups for the settings pages. The heading comes first
  // and the children follow as given, so a page can mix groups with other content.
  return (
    <div className="mx-auto w-full max-w-3xl space-y-8 px-8 pb-16 max-[1000px]:px-4">
      <PageHeading title={title} description={description} />
      {children}
    </div>
  );
}

/**
 * A box of rows with lines between them. The title is optional; without one there is no heading
 * element, as on a page whose own heading says enough.
 */
export function SettingsGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section>
      {title ? <h2 className="mb-2 font-medium">{title}</h2> : null}
      <div className="divide-y rounded-lg border bg-raised">{children}</div>
    </section>
  );
}

/** One setting: what it is and does on the left, its control on the right, or below where there is no room. */
export function SettingsRow({
  label,
  hint,
  htmlFor,
  children,
}: {
  label: ReactNode;
  /**
   * Left out of the page when empty, so a caller may pass null or '' for a row that has nothing
   * more to say.
   */
  hint?: ReactNode;
  /**
   * The id of the control in `children`. Rows that only show a value, or hold buttons or links,
   * can do without it; the label then names no control.
   */
  htmlFor?: string;
  children?: ReactNode;
}) {
  // The text has a base width and grows, while the control keeps its own size and wraps below when
  // both don't fit. Children that are null get no box, so a row whose value isn't known yet shows
  // its label alone.
  return (
    <div className="flex min-h-14 flex-wrap items-center gap-x-6 gap-y-2 px-4 py-2.5">
      <div className="min-w-0 grow basis-40">
        <label htmlFor={htmlFor} className="font-medium">
          {label}
        </label>
        {hint ? <p className="text-muted-foreground text-xs">{hint}</p> : null}
      </div>
      {children ? (
        <div className="flex max-w-full items-center gap-2 [&>[role]]:flex-wrap [&_input]:min-w-0">
          {children}
        </div>
      ) : null}
    </div>
  );
}
