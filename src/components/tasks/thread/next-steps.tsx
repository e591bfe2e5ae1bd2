'use client';

import {
  ArrowRight,
  Bell,
  Bug,
  ChartColumn,
  CircleCheck,
  Database,
  Download,
  type LucideIcon,
  Palette,
  Plug,
  Plus,
  Rocket,
  Search,
  Shield,
  Users,
  Zap,
} from 'lucide-react';
import { useState } from 'react';
import { type NextStepLabel, nextStepLabels } from '@/common/cards/next-steps.pure';
import { NextStepDialog } from './next-step-dialog';

/**
 * Keys are the icon names a step label may carry. A new name needs an entry here, or its chip gets
 * the arrow.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  rocket: Rocket,
  shield: Shield,
  download: Download,
  database: Database,
  search: Search,
  chart: ChartColumn,
  palette: Palette,
  plug: Plug,
  bell: Bell,
  users: Users,
  bug: Bug,
  zap: Zap,
  check: CircleCheck,
  plus: Plus,
};

/**
 * A missing name is looked up as an empty string, which has no entry, so it ends at the same arrow
 * as an unknown name.
 */
export function NextStepIcon({ icon }: { icon?: string }) {
  const Icon = ICONS[icon ?? ''] ?? ArrowRight;
  return <Icon aria-hidden="true" className="size-3.5 shrink-0 text-faint" />;
}

/** What the agent would do next, as chips; a press lets the person edit and send it. */
export function NextStepChips({
  steps,
  onNextStep,
}: {
  steps: readonly string[];
  /**
   * Without it the chips are plain text that can't be pressed, so the dialog never opens.
   */
  onNextStep?: (text: string) => unknown;
}) {
  // One value says both whether the dialog is open and what it shows. Closing sets it to null,
  // which also empties the title and detail passed on.
  const [chosen, setChosen] = useState<NextStepLabel | null>(null);
  if (steps.length === 0) return null;
  const look = 'inline-flex h-7 items-center gap-1.5 rounded-full border bg-surface px-3 text-sm';
  return (
    <div className="mt-3 flex flex-wrap gap-1.5">
      {nextStepLabels(steps).map((step) => {
        // Built once, so that the pressable and the plain chip look alike inside.
        const content = (
          <>
            <NextStepIcon icon={step.icon} />
            {step.title}
          </>
        );
        return onNextStep ? (
          <button
            key={step.detail}
            type="button"
            title={step.detail}
            onClick={() => setChosen(step)}
            className={`bm-focus ${look} hover:border-input hover:bg-raised`}
          >
            {content}
          </button>
        ) : (
          <span key={step.detail} title={step.detail} className={`${look} text-muted-foreground`}>
            {content}
          </span>
        );
      })}
      <NextStepDialog
        open={chosen !== null}
        onOpenChange={() => setChosen(null)}
        title={chosen?.title ?? ''}
        detail={chosen?.detail ?? ''}
        onSend={(text) => onNextStep?.(text)}
      />
    </div>
  );
}
