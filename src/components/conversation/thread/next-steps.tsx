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
import { nextStepLabel, nextStepMessage } from '@/common/cards/next-steps.pure';
import { NextStepDialog } from './next-step-dialog';

/**
 * The icon names that a step may carry. Any other name ends up as the arrow, so a new icon needs
 * an entry here.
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

export function NextStepIcon({ icon }: { icon?: string }) {
  const Icon = ICONS[icon ?? ''] ?? ArrowRight;
  return <Icon aria-hidden="true" className="size-3.5 shrink-0 text-faint" />;
}

/** A suggestion on its way to become the person's next message. */
export function useNextStep(onNextStep?: (text: string) => unknown) {
  // The step as it was given, not its label. Null means closed; everything the dialog shows is
  // derived from this one value, so the two can't disagree.
  const [chosen, setChosen] = useState<string | null>(null);
  const dialog = (
    <NextStepDialog
      open={chosen !== null}
      onOpenChange={() => setChosen(null)}
      title={chosen === null ? '' : nextStepLabel(chosen).title}
      detail={chosen === null ? '' : nextStepMessage(chosen)}
      onSend={(text) => onNextStep?.(text)}
    />
  );
  // The caller has to render the dialog somewhere in its own output; choosing a step shows nothing
  // without it.
  return { choose: setChosen, dialog };
}

/** What the agent would do next, as chips; a press lets the person edit and send it. */
export function NextStepChips({
  steps,
  onNextStep,
}: {
  steps: readonly string[];
  onNextStep?: (text: string) => unknown;
}) {
  // Called before the return for an empty list, since hooks must run on every render.
  const { choose, dialog } = useNextStep(onNextStep);
  if (steps.length === 0) return null;
  const look = 'inline-flex h-7 items-center gap-1.5 rounded-full border bg-surface px-3 text-sm';
  return (
    <div className="mt-3 flex flex-wrap gap-1.5">
      {steps.map((step) => {
        // One string holds everything: its label gives the chip's title, tooltip and icon, while
        // the press passes on the whole string, from which the dialog takes its message.
        const { title, detail, icon } = nextStepLabel(step);
        const content = (
          <>
            <NextStepIcon icon={icon} />
            {title}
          </>
        );
        // Without a receiver the chips are mere text. Nothing can be chosen then, so the dialog
        // below stays closed.
        return onNextStep ? (
          <button
            key={step}
            type="button"
            title={detail}
            onClick={() => choose(step)}
            className={`bm-focus ${look} hover:border-input hover:bg-raised`}
          >
            {content}
          </button>
        ) : (
          <span key={step} title={detail} className={`${look} text-muted-foreground`}>
            {content}
          </span>
        );
      })}
      {dialog}
    </div>
  );
}
