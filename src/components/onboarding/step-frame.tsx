/*
 * Draws what the onboarding steps have in common: the row of step names with the progress so far,
 * and the frame of heading, text, content and buttons around a single step. Neither component
 * keeps state. The caller says which step is reached, whether the user may go on and what the
 * buttons do.
 */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, cn } from '@/src/components/kit';

/**
 * The order carries meaning, since `at` is a position in this list counted from 0. The names are
 * the React keys too and must differ.
 */
const STEPS = ['Choose', 'Authorize', 'Configure', 'Connect', 'Sign in', 'Done'] as const;

/** How far the user has come. */
export function OnboardingStepIndicator({ at }: { at: number }) {
  // With `at` 2, “Choose” and “Authorize” get a check mark, “Configure” is the current step with
  // the number 3, and the rest show 4 to 6 in muted text. From 6 on, all are checked and none is
  // current.
  return (
    <ol aria-label="Steps" className="flex flex-wrap items-center gap-x-2 gap-y-1">
      {STEPS.map((label, index) => (
        <li
          key={label}
          aria-current={index === at ? 'step' : undefined}
          className={cn('flex items-center gap-2', index === at ? 'font-medium' : 'text-muted-foreground')}
        >
          {index > 0 ? (
            <span aria-hidden="true" className="text-faint">
              ›
            </span>
          ) : null}
          <span
            className={cn(
              'grid size-5 place-items-center rounded-full border text-2xs',
              index < at && 'border-transparent bg-(--bm-success-dot) text-white',
              index === at && 'border-transparent bg-primary text-primary-foreground',
            )}
          >
            {index < at ? <Check aria-label="Done" className="size-3" strokeWidth={3} /> : index + 1}
          </span>
          {label}
        </li>
      ))}
    </ol>
  );
}

/** One step: what it is about, its content, and the ways on and back. */
export function StepFrame({
  icon,
  title,
  text,
  next = 'Continue',
  ready = true,
  onBack,
  onNext,
  children,
}: {
  icon?: ReactNode;
  title: ReactNode;
  text: ReactNode;
  next?: string;
  /**
   * Closes only the button that goes on; Back can be used even when this is false.
   */
  ready?: boolean;
  onBack?: () => void;
  /**
   * Without it there is no button that goes on, and without `onBack` as well the whole row is left
   * out.
   */
  onNext?: () => void;
  children: ReactNode;
}) {
  // The id “step” is fixed and names the section, so only one frame may be on a page at a time.
  // The empty span in place of Back keeps the other button at the right edge, because
  // `justify-between` would put a lone child at the left.
  return (
    <section aria-labelledby="step">
      <h1 id="step" className="flex items-center gap-3 font-semibold text-2xl">
        {icon}
        {title}
      </h1>
      <p className="mt-1.5 mb-6 max-w-2xl text-base text-muted-foreground">{text}</p>
      {children}
      {onBack || onNext ? (
        <div className="mt-8 flex justify-between">
          {onBack ? (
            <Button variant="ghost" onClick={onBack}>
              ← Back
            </Button>
          ) : (
            <span />
          )}
          {onNext ? (
            <Button disabled={!ready} onClick={onNext}>
              {next}
            </Button>
          ) : null}
        </div>
      ) : null}
    </section>
  );
}
