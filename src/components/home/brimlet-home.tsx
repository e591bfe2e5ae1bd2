'use client';

import { useState } from 'react';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import { Button, cn } from '@/src/components/kit';
import { useRecentWork } from '@/src/components/shell/recent-work';
import { useBrimletUserStore } from '@/src/stores/user';
import { AgentsOnThisComputer } from './agents-on-this-computer';
import { HomeComposer } from './home-composer';
import { HOME_MODES, isOffered, modeFor } from './home-modes';
import {
  ActiveGoalsSection,
  ContinueList,
  HomeAppsPanel,
  ProjectsSection,
  WaitingForYou,
} from './home-sections';
import type { WorkDestination } from './work-intent';

/** Where every day begins: what one wants next, then what is already under way. */
export function BrimletHome({ initialDestination = 'computer' }: { initialDestination?: WorkDestination }) {
  const firstName = useBrimletUserStore(({ full_name }) => full_name?.trim().split(/\s+/)[0]);
  const [mode, setMode] = useState(modeFor(initialDestination));
  const builds = mode.destination === 'quarn';
  return (
    <div className="mx-auto w-full max-w-[48rem] space-y-7 px-8 pt-[clamp(2rem,9vh,6rem)] pb-16">
      <div>
        <h1 className="mb-5 text-center font-semibold text-3xl">
          {firstName ? `Welcome, ${firstName}` : 'Welcome to Brimlet'}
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
      </div>
      {builds ? <HomeAppsPanel always heading={mode.heading} /> : null}
      <WaitingForYou />
      <ContinueList />
      {builds ? null : <HomeAppsPanel heading="Your apps" />}
      <ActiveGoalsSection />
      <ProjectsSection />
      <FirstSteps />
    </div>
  );
}

/** Until work has begun, and while nobody can do any, it matters which agents there are. */
function FirstSteps() {
  const { items, loading } = useRecentWork();
  const { connected, resolved } = useLocalAgents();
  const isNew = !loading && items.length === 0;
  return isNew || (resolved && connected.length === 0) ? <AgentsOnThisComputer /> : null;
}
