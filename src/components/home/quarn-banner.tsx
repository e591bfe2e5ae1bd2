'use client';

import { AppWindow, ArrowRight, Database, Globe, X, Zap } from 'lucide-react';
import Link from 'next/link';
import { Button, IconButton } from '@/src/components/kit';
import { isQuarnVisible } from '@/src/constants/features';
import { useRemembered, yesOrNo } from '@/src/quarn-client/remembered';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';

const DISMISSED = 'brimlet.home.quarnBanner.dismissed';

/**
 * The text of a point is also its key in the list, so no two points may read the same.
 */
const POINTS = [
  { icon: Globe, text: 'A real web address customers can visit' },
  { icon: Database, text: 'Your data, stored and backed up' },
  { icon: Zap, text: 'Work that runs on its own' },
];

/** Tells whoever has the pages open in a plain browser what the app on their computer can do. */
export function QuarnBanner() {
  // The banner is for places where this is falsy. Where it is truthy, there is nothing to
  // advertise.
  const available = useQuarnAvailable();
  // Only the Dismiss button sets this. Following the link to `/quarn` leaves it as it is, so that
  // alone doesn't put the banner away for good.
  const [dismissed, setDismissed] = useRemembered(DISMISSED, yesOrNo, true);
  // The return has to stay below both hooks: React needs the same hooks in the same order at each
  // render, also when nothing is shown.
  if (available || dismissed || !isQuarnVisible()) return null;
  // `fixed` does two things here. It keeps the banner at the bottom of the window, over the page,
  // and it makes the `aside` the box that the absolutely placed Dismiss button is measured from.
  // The heading's right padding keeps its words clear of that button.
  return (
    <aside
      aria-label="Brimlet Code"
      className="fixed inset-x-4 bottom-5 z-30 mx-auto flex max-w-[620px] gap-4 rounded-xl border bg-raised p-5 shadow-lg"
    >
      <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-primary-soft text-link">
        <AppWindow aria-hidden="true" className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        <h2 className="pr-6 font-semibold text-base">
          Brimlet Code — software for your business, built by describing it
        </h2>
        <p className="mt-1 text-muted-foreground">
          Say what you need in plain words. Brimlet Code builds it, runs it, and keeps it working — no
          developer, no hosting to set up.
        </p>
        <ul className="mt-3 space-y-1.5">
          {POINTS.map(({ icon: Icon, text }) => (
            <li key={text} className="flex items-center gap-2">
              <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />
              {text}
            </li>
          ))}
        </ul>
        <Button asChild size="sm" className="mt-4">
          <Link href="/quarn">
            Explore Brimlet Code
            <ArrowRight aria-hidden="true" />
          </Link>
        </Button>
      </div>
      <IconButton label="Dismiss" onClick={() => setDismissed(true)} className="absolute top-3 right-3">
        <X />
      </IconButton>
    </aside>
  );
}
