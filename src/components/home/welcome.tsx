'use client';

import { ArrowRight, Hammer, type LucideIcon, MessageSquareText, Plug } from 'lucide-react';
import Link from 'next/link';
import { projectHref } from '@/src/components/common/page-links.pure';
import { hasPage } from '@/src/constants/pages';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { AgentsOnThisComputer } from './agents-on-this-computer';

/** The first look at a new project: who can work on it, and where to begin. */
export function Welcome() {
  // Without an open project the id is falsy. The text then asks for a project first, and “Ask your
  // team” leads to the list of projects.
  const { id, name } = useProjectStore();
  // The first word of the name: “  Ada Tart” gives “Ada”. A missing name gives undefined and a
  // blank one an empty string, and both lead to the greeting without a name.
  const firstName = useBrimletUserStore(({ full_name }) => full_name?.trim().split(/\s+/)[0]);

  // From the `sm` width up, the cards share the row in equal columns, however many there are. That
  // matters because `Start` can leave one out.
  return (
    <div className="mx-auto w-full max-w-3xl px-8 pt-14 pb-16">
      <h1 className="font-semibold text-3xl">{firstName ? `Welcome, ${firstName}` : 'Welcome to Brimlet'}</h1>
      <p className="mt-2 max-w-xl text-lg text-muted-foreground">
        {id ? (
          <>
            <span className="text-foreground">{name}</span> is ready. Say what you need, and your team of
            agents builds it on this computer.
          </>
        ) : (
          'Choose a project above, or create one, and your team of agents goes to work on it.'
        )}
      </p>
      <div className="mt-8 mb-10 grid gap-3 sm:auto-cols-fr sm:grid-flow-col">
        <Start
          icon={MessageSquareText}
          title="Ask your team"
          text="Describe a task in your own words"
          href={id ? projectHref(id) : '/projects'}
        />
        <Start icon={Hammer} title="Build an app" text="For the web, phones or computers" href="/quarn" />
        <Start
          icon={Plug}
          title="Connect apps"
          text="Mail, documents and chat for your agents"
          href="/configurations/connections"
        />
      </div>
      <AgentsOnThisComputer />
    </div>
  );
}

/**
 * One card, the whole of which is a link. The arrow only shows on hover and is hidden from screen
 * readers, so title and text have to say enough without it.
 */
function Start({
  icon: Icon,
  title,
  text,
  href,
}: {
  icon: LucideIcon;
  title: string;
  text: string;
  href: string;
}) {
  // A card whose page isn't there renders nothing, so it leaves no dead link and no gap in the
  // row. The check sees the final address, so for “Ask your team” it depends on whether a project
  // is open.
  if (!hasPage(href)) return null;
  return (
    <Link
      href={href}
      className="bm-focus group rounded-lg border bg-raised p-4 shadow-sm transition-colors hover:border-input"
    >
      <Icon aria-hidden="true" size={20} strokeWidth={1.6} className="text-link" />
      <p className="mt-6 flex items-center gap-1.5 font-medium text-base">
        {title}
        <ArrowRight
          aria-hidden="true"
          className="size-3.5 -translate-x-1 text-faint opacity-0 transition group-hover:translate-x-0 group-hover:opacity-100"
        />
      </p>
      <p className="mt-0.5 text-muted-foreground">{text}</p>
    </Link>
  );
}
