'use client';

import dynamic from 'next/dynamic';
import { useState } from 'react';
import { firstName } from '@/common/text/title-case.pure';
import { Button, cn, Skeleton } from '@/src/components/kit';
import { useBrimletUserStore } from '@/src/stores/user';
import { HOME_MODES, isOffered, modeFor } from './home-modes';
import type { WorkDestination } from './work-intent';

// The app opens on this page: the frame around it doesn't wait for what stands in it.
const HomeComposer = dynamic(() => import('./home-composer').then((module) => module.HomeComposer), {
  ssr: false,
  // Holds the place of the composer while its code loads, so that the buttons below don't jump
  // when it appears.
  loading: () => <Skeleton className="mb-8 h-39 rounded-xl" />,
});
/**
 * Has no placeholder: it stands last on the page, so nothing below it can be pushed down.
 */
const HomeSections = dynamic(() => import('./home-sections').then((module) => module.HomeSections), {
  ssr: false,
});

/** Where every day begins: what one wants next, then what is already under way. */
export function BrimletHome({ initialDestination = 'computer' }: { initialDestination?: WorkDestination }) {
  // A missing full name is passed on as an empty string. If no first name comes of it, the title
  // falls back to the heading of the computer mode, whichever mode is chosen.
  const name = useBrimletUserStore(({ full_name }) => firstName(full_name ?? ''));
  // The composer and the sections share this state. The prop counts for the first render only; a
  // later change of it doesn't move the mode. What is held is the very object from HOME_MODES,
  // which is why the buttons can compare with ===.
  const [mode, setMode] = useState(modeFor(initialDestination));
  return (
    <div className="mx-auto w-full max-w-[48rem] px-8 pt-[clamp(2rem,9vh,6rem)] pb-16">
      <h1 className="mb-5 text-center font-semibold text-3xl">
        {name ? `Welcome, ${name}` : modeFor('computer').heading}
      </h1>
      <HomeComposer mode={mode} onModeChange={setMode} />
      <fieldset className="mt-1 flex flex-wrap justify-center gap-1.5" aria-label="What it is about">
        {HOME_MODES.filter(({ destination }) => isOffered(destination)).map((own) => (
          <Button
            key={own.id}
            size="sm"
            variant="ghost"
            aria-pressed={own === mode}
            onClick={() => setMode(own)}
            className={cn('rounded-full border-border', own === mode && 'bg-accent text-foreground')}
          >
            <own.icon aria-hidden="true" />
            {own.label}
          </Button>
        ))}
      </fieldset>
      <HomeSections mode={mode} />
    </div>
  );
}
