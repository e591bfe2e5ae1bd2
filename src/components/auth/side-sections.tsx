import { AppWindow, BarChart3, Bot, Clock, Monitor, Server, Smartphone } from 'lucide-react';
import type { ReactNode } from 'react';
import { AGENT_ORDER, AGENTS } from '@/common/agents/agent-catalogue';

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
          const { name, icon, iconDark } = AGENTS[id]!;
          return (
            <Entry key={id}>
              {/* biome-ignore-start lint/performance/noImgElement: small files of this page server */}
              <img src={icon} alt="" className={`size-4 rounded-[4px] ${iconDark ? 'dark:hidden' : ''}`} />
              {iconDark ? <img src={iconDark} alt="" className="hidden size-4 dark:block" /> : null}
              {/* biome-ignore-end lint/performance/noImgElement: small files of this page server */}
              {name}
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
