'use client';

import Link from 'next/link';
import { usePathname } from 'next/navigation';
import { type ReactNode, useState } from 'react';
import { searchText } from '@/common/text/search-text.pure';
import { projectHref } from '@/src/components/common/page-links.pure';
import { cn, FADES_OUT, PageHeading, SearchField } from '@/src/components/kit';
import { hasPage } from '@/src/constants/pages';
import { useProjectStore } from '@/src/stores/project';
import { activeEntry, settingsSections } from './settings-navigation.pure';

/** The pages of the settings, beside their navigation. */
export function SettingsFrame({ children }: { children: ReactNode }) {
  const path = usePathname();
  const projectId = useProjectStore(({ id }) => id);
  const [query, setQuery] = useState('');
  const sections = settingsSections(projectId ? projectHref(projectId, 'team') : null);
  const active = activeEntry(sections, path);
  const wanted = searchText(query.trim());

  return (
    <div className="flex h-full">
      <aside className="w-56 shrink-0 border-r max-[1000px]:w-50">
        <div className={cn(FADES_OUT, 'flex h-full flex-col px-3 pt-2')}>
          <h2 className="px-2 font-semibold text-lg">Settings</h2>
          <SearchField
            lens
            label="Search settings"
            placeholder="Search..."
            value={query}
            onChange={setQuery}
            className="my-2 [&_input]:h-7.5 [&_svg]:size-3.5"
          />
          <nav aria-label="Settings" className="flex-1 space-y-3">
            {sections.map(({ title, entries }) => {
              const shown = entries.filter(
                ({ label, href }) => searchText(label).includes(wanted) && hasPage(href),
              );
              if (shown.length === 0) return null;
              return (
                <section key={title} className="space-y-px">
                  <h2 className="px-2 pb-1 font-medium text-faint text-xs">{title}</h2>
                  {shown.map((entry) => (
                    <Link
                      key={entry.href}
                      href={entry.href}
                      aria-current={entry === active ? 'page' : undefined}
                      onClick={() => setQuery('')}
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
              );
            })}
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
      <div className="min-w-0 flex-1 overflow-y-auto">{children}</div>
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
  return (
    <div className="mx-auto w-full max-w-3xl space-y-8 px-8 pb-16 max-[1000px]:px-4">
      <PageHeading title={title} description={description} />
      {children}
    </div>
  );
}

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
  hint?: ReactNode;
  htmlFor?: string;
  children?: ReactNode;
}) {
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
