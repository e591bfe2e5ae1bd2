/*
 * Draws two titled lists of pills, one from the agent catalogue in its set order and one from a
 * fixed list of icons and labels.
 */
import { AppWindow, BarChart3, Bot, Clock, Monitor, Server, Smartphone } from 'lucide-react';
import type { ReactNode } from 'react';
import { AGENT_ORDER, AGENTS } from '@/common/agents/agent-catalogue';
import { AgentMark } from '@/src/components/agents/agent-mark';

/**
 * As const keeps each pair a tuple, so that Icon is typed as a component and label as a string
 * when they are taken apart below. The labels also serve as React keys and must differ.
 */
const SHIPS = [
  [AppWindow, 'Web apps'],
  [Smartphone, 'Mobile apps'],
  [Server, 'Backend services'],
  [Bot, 'AI agents'],
  [Clock, 'Scheduled jobs'],
  [BarChart3, 'Analysis'],
  [Monitor, 'Desktop apps'],
] as const;

/** Beside the sign-in card: what the product works with, and what comes out of it. */
export function SideSections() {
  return (
    <div className="flex flex-col gap-9">
      <Section title="Bring the AI you already pay for">
        {AGENT_ORDER.map((id) => {
          // An id without an entry in AGENTS leaves the name blank instead of throwing.
          return (
            <Entry key={id}>
              <AgentMark agent={id} />
              {AGENTS[id]?.name}
            </Entry>
          );
        })}
      </Section>
      <Section title="One team, everything it ships">
        {SHIPS.map(([Icon, label]) => (
          <Entry key={label}>
            <Icon aria-hidden="true" className="size-4 text-muted-foreground" />
            {label}
          </Entry>
        ))}
      </Section>
    </div>
  );
}

/**
 * Puts its children straight into a ul, so they have to be list items, as Entry is.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="font-semibold text-2xl">{title}</h2>
      <ul className="mt-4 flex flex-wrap gap-2">{children}</ul>
    </section>
  );
}

function Entry({ children }: { children: ReactNode }) {
  return (
    <li className="flex h-8 items-center gap-2 rounded-full bg-raised px-3 font-medium shadow-sm">
      {children}
    </li>
  );
}
